/*
 * Draws the used share of a context budget as a small ring with the percentage beside it, and puts
 * the token counts into its title and accessible label.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import type { ContextBudget } from '../../state/context-budget.ts';

const RADIUS = 5;
/**
 * The circumference, about 31.4. A share of 0.25 draws a dash of about 7.9, and the gap of a whole
 * turn keeps a second dash from showing.
 */
const LENGTH = 2 * Math.PI * RADIUS;

/** How full the model's context is, in a ring of the size of a letter. */
export function ContextRing({ usedTokens, contextBudget, contextOverflowPct, isTpmOverflow }: ContextBudget) {
  const { t, locale } = useI18n();
  // Not capped: a share of 1.2 reads 120%, while the ring stops at a full turn.
  const percent = Math.round(contextOverflowPct * 100);
  const number = new Intl.NumberFormat(locale);
  const label = t('chatView.contextUsage', {
    pct: percent,
    used: number.format(usedTokens),
    budget: number.format(contextBudget),
  });
  const isFull = contextOverflowPct >= 0.9 || isTpmOverflow;
  return (
    <span role="img" aria-label={label} title={label} className="flex h-6 shrink-0 items-center gap-1.5 px-1">
      <svg viewBox="0 0 12 12" className="size-3 -rotate-90" fill="none" strokeWidth="2" aria-hidden="true">
        <circle cx="6" cy="6" r={RADIUS} className="stroke-border-strong" />
        <circle
          cx="6"
          cy="6"
          r={RADIUS}
          className={isFull ? 'stroke-warning' : 'stroke-foreground'}
          strokeDasharray={`${Math.min(contextOverflowPct, 1) * LENGTH} ${LENGTH}`}
        />
      </svg>
      <span className={cn('tabular-nums', isFull ? 'text-foreground' : 'text-muted-foreground')}>{`${percent}%`}</span>
    </span>
  );
}
