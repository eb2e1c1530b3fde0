/*
 * Draws one found conversation as a button with its title, age, a status line and the matched
 * message. With `onOpenSession` a click tries to open the conversation and shows how that went;
 * without it, a click folds the message out and in. A failed opening also unfolds the message, as
 * that is then all there is to read.
 */
import { useState } from 'react';
import type { MemorySession } from '../../../contract/types/memory.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { formatRelativeTime } from '../relative-time.ts';
import { sessionTitle } from './session-title.ts';

interface MemorySessionCardProps {
  session: MemorySession;
  /** Answers whether the conversation is still there. */
  onOpenSession?: (sessionId: string) => Promise<boolean>;
}

/**
 * Undefined is the third state, in which the card is ready to be clicked.
 */
type Opening = 'loading' | 'failed';

export function MemorySessionCard({ session, onOpenSession }: MemorySessionCardProps) {
  const { t } = useI18n();
  const [expanded, setExpanded] = useState(false);
  const [opening, setOpening] = useState<Opening>();
  const { sessionId, timestamp, matchedMessage } = session;
  const title = sessionTitle(session, t);
  // `opening ?? 'ready'` picks the line. The ready text depends on what a click will do: open the
  // conversation or expand the message.
  const status = {
    loading: 'memorySearchPanel.loading',
    failed: 'memorySearchPanel.loadFailed',
    ready: onOpenSession ? 'memorySearchPanel.clickToOpen' : 'memorySearchPanel.clickToExpand',
  }[opening ?? 'ready'];

  const click = async () => {
    if (!onOpenSession) return setExpanded(!expanded);
    setOpening('loading');
    // A rejection counts as a conversation that is gone, so the card cannot stay on 'loading'
    // after an error.
    const isOpen = await onOpenSession(sessionId).catch(() => false);
    // Success clears an earlier failure, and the status returns to its ready text.
    setOpening(isOpen ? undefined : 'failed');
    // A later success does not fold the message again; in this mode nothing sets `expanded` back.
    if (!isOpen) setExpanded(true);
  };
  return (
    <button
      type="button"
      aria-label={t('memorySearchPanel.openChatAriaLabel', { title })}
      aria-busy={opening === 'loading'}
      data-testid="memory-session-card"
      onClick={() => void click()}
      className="focus-inside flex w-full flex-col gap-1 rounded-card border border-border-subtle p-2.5 text-left hover:bg-accent/60 active:bg-accent"
    >
      <span className="flex w-full items-baseline gap-2">
        <span className="min-w-0 flex-1 truncate text-ui font-medium">{title}</span>
        <span className="shrink-0 text-meta text-muted-foreground">{formatRelativeTime(timestamp, t)}</span>
      </span>
      <span className={cn('text-meta', opening === 'failed' ? 'text-destructive' : 'text-muted-foreground')}>
        {`${shortSessionId(sessionId)} · ${t(status)}`}
      </span>
      <span className={cn('w-full text-meta', expanded ? 'wrap-anywhere whitespace-pre-wrap' : 'truncate')}>
        {matchedMessage}
      </span>
    </button>
  );
}
