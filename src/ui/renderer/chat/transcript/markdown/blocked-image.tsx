import { useI18n } from '../../../i18n-provider.tsx';

const NOWHERE = 'http://relative.invalid/';

// Fetching a picture tells its server what is read here, and when. The reader sees where it would have come from.
export function BlockedImage({ alt, src }: { alt?: string | undefined; src?: unknown }) {
  const { t } = useI18n();
  const source = typeof src === 'string' && src !== '' ? src : undefined;
  const host = source && (URL.parse(source, NOWHERE)?.host ?? 'unparsable');
  return (
    <span
      data-testid="markdown-blocked-image"
      title={source ? t('assistantCard.blockedImageFrom', { source }) : t('assistantCard.blockedImage')}
      className="inline-block max-w-full truncate rounded-code border border-border px-1.5 align-bottom text-meta text-muted-foreground"
    >
      🚫 {alt?.trim() || t('assistantCard.image')}
      {host && ` · ${host}`}
    </span>
  );
}
