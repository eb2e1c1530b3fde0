/*
 * Shows a model's reasoning as a single button line that unfolds to the text. The title follows
 * the entry from thinking to finished, and a search hit can hold the text open.
 */
import { memo, useState } from 'react';
import type { ReasoningEntry } from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { durationUnits, formatDuration } from '../../../kit/format-duration.ts';
import { Icon } from '../../../kit/icon.tsx';
import { Spinner } from '../../../kit/spinner.tsx';

interface ReasoningCardProps {
  entry: ReasoningEntry;
  /** A search stopped here, so its text must be seen. */
  isFound?: boolean;
}

export const ReasoningCard = memo(function ReasoningCard({ entry, isFound = false }: ReasoningCardProps) {
  const { t, locale } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  const { text, streaming, durationMs } = entry;
  // isFound opens the card without touching isOpen, so once the search moves on the card goes back
  // to how the user left it. Blank text leaves nothing to unfold, and aria-expanded then stays
  // false even after a click.
  const showsText = (isOpen || isFound) && text.trim() !== '';
  const title = () => {
    if (streaming) return t('reasoningCard.thinkingTitle');
    // Short or unmeasured thinking gets a title without a time: 999 ms shows the plain one, 1000
    // ms the one with a duration.
    if (durationMs === undefined || durationMs < 1000) return t('reasoningCard.thoughtCompleteTitle');
    return t('reasoningCard.thoughtForDuration', { duration: formatDuration(durationMs, durationUnits(locale)) });
  };
  // The paragraph is absent from the page while folded, not just hidden, so anything that looks
  // for data-search-text finds it only in an open card.
  return (
    <div className="min-w-0">
      <button
        type="button"
        aria-expanded={showsText}
        onClick={() => setIsOpen(!isOpen)}
        className="flex min-h-8 w-full items-center gap-2 rounded-control px-1 text-left text-ui text-muted-foreground hover:bg-accent/60"
      >
        {streaming ? <Spinner size={16} className="p-0.5" /> : <Icon name="sparkles" />}
        {title()}
      </button>
      {showsText && (
        <p
          data-selectable=""
          data-search-text=""
          className="pr-1 pb-2 pl-7 text-ui wrap-anywhere whitespace-pre-wrap text-muted-foreground"
        >
          {text}
        </p>
      )}
    </div>
  );
});
