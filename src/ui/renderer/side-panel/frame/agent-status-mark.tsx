/*
 * Shows a small status icon: a spinner during work or the given mark otherwise, with an optional
 * coloured dot in the corner. `working` and `badge` are independent, so a spinner can carry a dot
 * too. The texts of both are translated here and joined into the tooltip of the outer element.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Spinner } from '../../kit/spinner.tsx';

export type AgentStatusBadge = 'waiting' | 'blocked' | 'error' | 'exited';

export interface AgentStatusMarkProps {
  /** What stands there while nobody works. */
  mark: ReactNode;
  working: boolean;
  badge: AgentStatusBadge | null;
  size?: 'sm' | 'md';
  testId?: string;
  workingTestId?: string;
  badgeTestId?: string;
  markClassName?: string;
  className?: string;
  /**
   * Hides the whole mark from assistive technology, including the labels of spinner and dot. When
   * false, the attribute is left out.
   */
  hiddenFromAccessibility?: boolean;
}

/**
 * The `Record` type demands an entry for each badge, so a new one does not compile without its
 * translation key and colour class.
 */
const BADGES: Readonly<Record<AgentStatusBadge, { label: string; tone: string }>> = {
  waiting: { label: 'pendingAnswerDot.label', tone: 'bg-warning' },
  blocked: { label: 'agentStatus.blocked', tone: 'bg-warning' },
  error: { label: 'agentStatus.error', tone: 'bg-destructive' },
  exited: { label: 'agentStatus.exited', tone: 'bg-muted-foreground' },
};

/** The icon of something an agent works in: turning while it works, with a dot when it needs to be looked at. */
export function AgentStatusMark(props: AgentStatusMarkProps) {
  const { mark, working, badge, size = 'sm', testId, workingTestId, markClassName, className } = props;
  // A `testId` of `tab` gives `tab-badge`; without one the badge is called `agent-status-badge`.
  const { badgeTestId = `${testId ?? 'agent-status'}-badge`, hiddenFromAccessibility = false } = props;
  const { t } = useI18n();
  const workingLabel = t('agentStatus.working');
  // Stays null without a badge, which keeps the lookup in `BADGES` from running on null.
  const badgeLabel = badge && t(BADGES[badge].label);
  // Working with a badge gives both labels with a comma between them; with neither the text is
  // empty, and the `title` attribute is left out.
  const title = [working && workingLabel, badgeLabel].filter(Boolean).join(', ');
  return (
    <span
      data-testid={testId}
      data-agent-status={working ? 'working' : 'idle'}
      data-agent-badge={badge ?? undefined}
      aria-hidden={hiddenFromAccessibility || undefined}
      title={title || undefined}
      className={cn(
        'relative inline-flex shrink-0 items-center justify-center',
        size === 'sm' ? 'size-4' : 'size-5',
        className,
      )}
    >
      {working ? (
        <span role="img" aria-label={workingLabel} title={workingLabel} data-testid={workingTestId} className="flex">
          <Spinner size={size === 'sm' ? 12 : 16} />
        </span>
      ) : (
        <span className={cn('flex', markClassName)}>{mark}</span>
      )}
      {badge && (
        <span
          role="img"
          aria-label={badgeLabel!}
          data-testid={badgeTestId}
          className={cn('absolute -top-0.5 -right-0.5 size-2 rounded-full ring-2 ring-background', BADGES[badge].tone)}
        />
      )}
    </span>
  );
}
