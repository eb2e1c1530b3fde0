/*
 * Shows the oldest open question of the conversations that a pane answers for, and passes the
 * answer on. The queue, the tiles and the sessions come from window-wide stores; each render
 * filters the queue down to this pane and hands the result to the card, whose answer goes to
 * decide for the first request. No copy is kept here, so a card goes as soon as the queue drops
 * its request.
 */
import { useEffect, useRef, useSyncExternalStore } from 'react';
import { deriveSessionTitle } from '../../../shared/session-title.ts';
import type { ChatSlotProps } from '../chat/slots.ts';
import { useI18n } from '../i18n-provider.tsx';
import { TEST_IDS } from '../kit/test-ids.ts';
import { useOpenSettings } from '../notices/open-settings.ts';
import { useAttention } from '../shell/use-attention.ts';
import { useWindowService } from '../shell/window-services.ts';
import { useSessionsList } from '../sidebar/sessions/sessions-list.ts';
import { ApprovalLaneCard } from './approval-lane-card.tsx';
import { useApproval } from './approval-queue.ts';
import { useReviewerSuggestion } from './reviewer-suggestion.ts';

/** The questions of the pane's conversation and of all that works for it, above its composer. */
export function ApprovalDock({ chatGroupId }: ChatSlotProps) {
  const { t } = useI18n();
  const { queue, proposal, decide } = useApproval();
  const { reviewerSuggestion } = useReviewerSuggestion();
  const openSettings = useOpenSettings();
  const { unattributed } = useAttention();
  const chatGroups = useWindowService('chatGroups');
  const tiles = useSyncExternalStore(chatGroups.subscribeTiles, chatGroups.readTiles);
  const sessions = useSessionsList().sessions;
  const dock = useRef<HTMLDivElement>(null);

  const tile = tiles.find((one) => one.chatGroupId === chatGroupId);
  // What belongs to no conversation of the window is asked in the first pane that can be seen.
  const isFirst = (tiles.find(({ paneHidden, hidden }) => !paneHidden && !hidden) ?? tiles[0]) === tile;
  // A question is the pane's own when its session is the tile's, one of its children, or a side
  // chat that is not shown at the moment.
  const own = queue.filter(({ sessionId }) => {
    if (sessionId === undefined || !tile) return false;
    const isOfHiddenSideChat = tile.sideChat?.sessionId === sessionId && !tile.sideChat.shown;
    return tile.sessionId === sessionId || tile.childSessionIds.includes(sessionId) || isOfHiddenSideChat;
  });
  // Own questions win: the first pane draws unattributed ones only while it has none itself.
  // Without any tiles both sides of the isFirst comparison are undefined, so the pane then counts
  // as first.
  const shown = own.length > 0 || !isFirst ? own : queue.filter((request) => unattributed.includes(request));
  const [request] = shown;
  const requestId = request?.id;
  // It depends on the id alone, so the focus can move once per new first card and not on every
  // render. It stands above the early return because hooks must run in each render.
  useEffect(() => {
    if (requestId !== undefined) takeFocus(dock.current);
  }, [requestId]);

  if (!request) return null;
  const { sessionId } = request;
  const title = sessions.find(({ id }) => id === sessionId)?.title;
  const isElsewhere = sessionId !== undefined && sessionId !== tile?.sessionId;
  return (
    <div ref={dock} data-testid={TEST_IDS.approvalDock} className="max-h-[60cqh]">
      <ApprovalLaneCard
        queue={shown}
        conversationLabel={isElsewhere ? deriveSessionTitle({ sessionId, ...(title && { title }) }, t) : ''}
        onDecide={(choice, rememberPattern, extras) => void decide(request.id, choice, rememberPattern, extras)}
        onOpenPermanentDeny={() => openSettings('permissions')}
        proposedChoice={proposal?.requestId === request.id ? proposal.choice : null}
        reviewerSuggestion={reviewerSuggestion}
      />
    </div>
  );
}

/** Letters answer a card, so it never takes the focus from a place where the user may be about to write. */
function takeFocus(dock: HTMLElement | null): void {
  // With nothing focused the browser reports the body or null. An element that has left the
  // document holds no focus worth keeping.
  const focused = document.activeElement;
  const isFree = !focused || focused === document.body || !focused.isConnected;
  if (isFree && dock?.checkVisibility()) {
    dock.querySelector<HTMLElement>('[data-testid="approval-lane-card"] [tabindex="-1"]')?.focus();
  }
}
