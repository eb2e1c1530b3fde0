/*
 * Offers a small button that copies a value and changes its icon and label while `copied` holds.
 */
import { useCopyToClipboard } from '../../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';

export function CopyValueButton({ value }: { value: string }) {
  const { t } = useI18n();
  const { copied, copy } = useCopyToClipboard();
  // Comes after the hooks, which React needs in the same order on each render.
  if (value === '') return null;
  return (
    <Button size="sm" variant="outline" className="self-start" onClick={() => void copy(value)}>
      <Icon name={copied ? 'check' : 'copy'} />
      {t(copied ? 'chatPreviewRail.copied' : 'chatPreviewRail.copy')}
    </Button>
  );
}
