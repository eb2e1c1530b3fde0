/*
 * Shows a band while an earlier checkpoint is viewed, with its number, the end of its message
 * range and a button to leave. The view itself is owned by the caller: the button just calls
 * onExit, and the band stays until it is no longer rendered.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import type { CheckpointView } from '../../transcript/transcript-props.ts';
import { Band } from './band.tsx';

/** Says that an earlier state of the conversation is shown, and leads back to today's. */
export function ViewModeBanner({ viewMode, onExit }: { viewMode: CheckpointView; onExit: () => void }) {
  const { t } = useI18n();
  const { compactNum, slicedRangeEnd } = viewMode;
  // The band brings its own width and centring through className, the same measures as the
  // composer's column, so the two line up.
  return (
    <Band
      tone="info"
      icon="history"
      data-testid="view-mode-banner"
      className="mx-auto mt-2 w-[min(48rem,100%-2rem)]"
      actions={
        <Button
          size="sm"
          variant="outline"
          data-testid="view-mode-exit-btn"
          aria-label={t('viewModeBanner.exitAriaLabel')}
          onClick={onExit}
        >
          {t('viewModeBanner.exitButton')}
        </Button>
      }
    >
      <span data-testid="view-mode-banner-title" className="font-medium">
        {t('viewModeBanner.title', { compactNum })}
      </span>{' '}
      <span className="text-muted-foreground">{t('viewModeBanner.messageRange', { slicedRangeEnd })}</span>
    </Band>
  );
}
