/*
 * Offers to open an image file in the system's own program, and shows a translated reason below
 * the button when that is refused or fails.
 */
import { useState } from 'react';
import { isOpenableFile } from '../../../../shared/openable-files.ts';
import { openRefusalKey } from '../../folder-view/use-open-in-default-app.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { openInDefaultApp } from './open-in-app.ts';

export function OpenImageButton({ path }: { path: string }) {
  const { t } = useI18n();
  const [error, setError] = useState<string>();
  // Stands after the hooks, since React needs them to run in the same order on each render.
  if (!isOpenableFile(path)) return null;
  const open = async () => {
    setError(undefined);
    // A rejected call becomes an ordinary refusal, so both kinds of failure reach the user through
    // the same message.
    const answer = await openInDefaultApp(path).catch(() => ({ ok: false, error: 'open-failed' }) as const);
    if (!answer.ok) setError(openRefusalKey(answer.error));
  };
  return (
    <>
      <Button
        size="sm"
        variant="outline"
        className="self-start"
        data-testid="preview-image-open"
        onClick={() => void open()}
      >
        <Icon name="external" />
        {t('chatPreviewRail.openFile')}
      </Button>
      {error && (
        <p role="alert" data-testid="preview-image-open-error" className="text-ui text-destructive">
          {t(error)}
        </p>
      )}
    </>
  );
}
