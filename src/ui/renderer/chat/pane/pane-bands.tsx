/*
 * Picks at most one notice for the space above the composer and wires its buttons to the pane's
 * stores. The order of the returns is the ranking: unknown session, warning, app draft, approvals,
 * interrupted turn, context use. The hooks all run before the first return, because React needs
 * the same hooks in the same order on each render.
 */
import { useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useChatValue } from '../state/use-chat-state.ts';
import { useAppDraft } from './app-drafts.ts';
import { AppDraftBanner } from './notices/app-draft-banner.tsx';
import { ApprovalWaitingBand } from './notices/approval-waiting-band.tsx';
import { Band } from './notices/band.tsx';
import { ContextNotice } from './notices/context-notice.tsx';
import { InterruptedTurnBanner, interruptedTurnOffer } from './notices/interrupted-turn-banner.tsx';
import type { PaneStores } from './pane-stores.ts';
import { usePaneWarning } from './pane-warning.ts';
import { usePendingApprovals } from './use-pending-approvals.ts';

interface PaneBandsProps {
  pane: PaneStores;
  contextUse: number;
  autoCompactEnabled: boolean;
  /**
   * Holds back the offer to go on, but none of the other notices.
   */
  isReadOnly: boolean;
}

/** One notice at a time, the most pressing first: several tinted bands over a composer would only be noise. */
export function PaneBands({ pane, contextUse, autoCompactEnabled, isReadOnly }: PaneBandsProps) {
  const { t } = useI18n();
  const { sessions, history, warning, chat, appDrafts } = pane;
  const { status, currentSessionId } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  const text = usePaneWarning(warning);
  const appDraft = useAppDraft(appDrafts);
  const approvals = usePendingApprovals(currentSessionId);
  // While an answer streams there is no offer, or the unfinished turn would look like one that was
  // cut short.
  const offer = useChatValue(chat, ({ streaming, entries }) => (streaming ? undefined : interruptedTurnOffer(entries)));

  if (status === 'unknown') {
    return (
      <Band
        role="alert"
        data-testid="session-unknown"
        actions={
          <Button size="sm" variant="outline" onClick={() => void sessions.refreshSessionId()}>
            {t('chatView.sessionRetry')}
          </Button>
        }
      >
        {t('chatView.sessionUnknown')}
      </Band>
    );
  }
  if (text !== undefined) {
    const dismiss = t('chatView.dismissWarning');
    return (
      <Band
        data-testid="pane-warning"
        actions={
          <Button size="icon-xs" variant="ghost" aria-label={dismiss} title={dismiss} onClick={warning.clear}>
            <Icon name="close" />
          </Button>
        }
      >
        {text}
      </Band>
    );
  }
  if (appDraft) {
    // A source of 'app:notes' is shown as 'notes'.
    return (
      <AppDraftBanner
        appName={appDraft.source.replace(/^app:/, '')}
        text={appDraft.text}
        onReplace={appDrafts.take}
        onDismiss={appDrafts.dismiss}
      />
    );
  }
  // This band is hidden from sight but still takes the one place, so no offer to continue competes
  // with an open approval.
  if (approvals.length > 0) return <ApprovalWaitingBand pendingApprovals={approvals} />;
  // Going on needs a session that is actually shown, since its id is handed to the history.
  if (offer && !isReadOnly && status === 'shown') {
    // The last argument is true for 'resume' and false for 'unanswered', where the message never
    // got an answer.
    const goOn = () => void history.continueFromLastUser(currentSessionId, undefined, offer === 'resume');
    return <InterruptedTurnBanner offer={offer} onContinue={goOn} />;
  }
  // The last choice may still be empty, as it draws nothing below 90 percent.
  return <ContextNotice percent={contextUse} autoCompactEnabled={autoCompactEnabled} />;
}
