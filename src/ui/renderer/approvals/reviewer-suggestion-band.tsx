/*
 * Draws the offer to switch on a reviewer, with one button to accept it and one to dismiss it.
 * What is shown and both handlers come from the suggestion object, so the band keeps no state and
 * changes when its owner passes a new object.
 */
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import type { ReviewerSuggestion } from './reviewer-suggestion.ts';

export function ReviewerSuggestionBand({ suggestion }: { suggestion: ReviewerSuggestion }) {
  const { t } = useI18n();
  // While busy, the enable button is blocked and its label changes. An error is shown inside the
  // offer, which stays in place so that the user can try again.
  const { reason, allowCount, windowMs, busy, error, onEnable, onDismiss } = suggestion;
  // Whole minutes, and at least one: 90,000 ms is 1.5 and rounds to 2, while 20,000 ms would round
  // to 0 and is lifted to 1.
  const minutes = Math.max(1, Math.round(windowMs / 60_000));
  return (
    <aside
      data-testid="reviewer-suggestion-band"
      data-reviewer-suggestion-reason={reason}
      className="flex flex-wrap items-center gap-x-3 gap-y-2 rounded-control border border-info/25 bg-info/8 px-3 py-2 text-ui"
    >
      <Icon name="shieldCheck" className="text-info" />
      <div className="min-w-48 flex-1">
        <p className="font-medium">{t('chatView.permissionReviewSuggestionTitle')}</p>
        <p>
          {reason === 'allow-always'
            ? t('chatView.permissionReviewSuggestionAllowAlways')
            : t('chatView.permissionReviewSuggestionRepeat', { count: allowCount, minutes })}
        </p>
        {error && (
          <p role="alert" data-testid="reviewer-suggestion-error" className="flex items-center gap-1">
            <Icon name="failed" className="text-destructive" />
            {error}
          </p>
        )}
      </div>
      <span className="ml-auto flex gap-2">
        <Button size="sm" variant="ghost" data-testid="reviewer-suggestion-dismiss" onClick={onDismiss}>
          {t('chatView.permissionReviewSuggestionDismiss')}
        </Button>
        <Button size="sm" variant="outline" data-testid="reviewer-suggestion-enable" disabled={busy} onClick={onEnable}>
          {busy ? t('chatView.permissionReviewSuggestionBusy') : t('chatView.permissionReviewSuggestionAction')}
        </Button>
      </span>
    </aside>
  );
}
