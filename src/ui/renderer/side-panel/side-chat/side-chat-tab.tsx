/*
 * Connects a panel's store to its side chat and keeps the chat mounted but hidden while it is not
 * shown. The runtime is kept per panel, so it also outlives this component, and the chat reports
 * its state back to the same store.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { SideChat } from '../../chat/state/side-chat.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import type { SidePanelStore } from '../side-panel-store.ts';
import { SideChatApprovals } from './side-chat-approvals.tsx';
import { useSideChatRuntime } from './side-chat-runtimes.ts';

interface SideChatTabProps {
  chatGroupId: string;
  panel: SidePanelStore;
  /** It is on screen. Out of sight it stays, so that its tab can tell when the agent waits for an answer. */
  shown: boolean;
}

export function SideChatTab({ chatGroupId, panel, shown }: SideChatTabProps) {
  const api = useWindowService('api');
  const { refreshSessions } = useWindowService('sessionsList');
  const runtime = useSideChatRuntime(panel);
  const { sideChat, sideChatRequest } = useSyncExternalStore(panel.subscribe, panel.getSnapshot);
  // A request is meant for one use. Effects of children run before those of their parent, so
  // SideChat has received it as openRequest before it is cleared here; left in the store, it would
  // be handed over again on a remount.
  useEffect(() => {
    if (sideChatRequest) panel.forgetSideChatRequest();
  }, [panel, sideChatRequest]);
  return (
    <div hidden={!shown} className="min-h-0 flex-1">
      <SideChat
        {...{ api, chatGroupId, runtime, shown }}
        targetChip={shown && sideChat && <SideChatApprovals sessionId={sideChat.sessionId} />}
        onStateChange={panel.setSideChat}
        onSessionsChanged={() => void refreshSessions()}
        {...(sideChatRequest && { openRequest: sideChatRequest })}
      />
    </div>
  );
}
