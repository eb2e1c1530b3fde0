/*
 * Shows a suggested reply over the empty field and describes it to screen readers. The hidden
 * sentence is rendered even when shown is false, so the id stays in the document, while the
 * visible copy is aria-hidden and lets clicks through.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Kbd } from '../../kit/kbd.tsx';

/** The reply on offer, in the place of the placeholder. */
export function SuggestedReplyHint({ id, text, shown }: { id: string; text: string; shown: boolean }) {
  const { t } = useI18n();
  return (
    <>
      <span id={id} className="sr-only">
        {t('composer.suggestedReplyHint', { text })}
      </span>
      {shown && (
        <div
          aria-hidden="true"
          data-testid="suggested-reply"
          className="pointer-events-none absolute inset-x-4 top-3 flex items-start gap-2 text-read text-muted-foreground"
        >
          <span className="line-clamp-2 min-w-0">{text}</span>
          <span className="flex h-[1lh] items-center">
            <Kbd>Tab</Kbd>
          </span>
        </div>
      )}
    </>
  );
}
