/*
 * Shows the dialog for the sub-agent conversation that is currently opened, or nothing when there
 * is none.
 */
import { useSyncExternalStore } from 'react';
import { useWindowService } from '../../shell/window-services.ts';
import { useSessionsList } from '../../sidebar/sessions/sessions-list.ts';
import { SubAgentConversationDialog } from './sub-agent-conversation-dialog.tsx';

export default function OpenSubAgentConversation() {
  const api = useWindowService('api');
  const conversations = useWindowService('subAgentConversations');
  const opened = useSyncExternalStore(conversations.subscribe, conversations.getSnapshot);
  const { sessions } = useSessionsList();
  if (!opened) return null;
  // The record from opening serves as a fallback when the list does not hold the session.
  const session = sessions.find(({ id }) => id === opened.id) ?? opened; // it may have begun to wait meanwhile
  // The key mounts a new dialog for another conversation, so entries of the previous one cannot
  // remain in its state.
  return <SubAgentConversationDialog key={opened.id} {...{ api, session }} onClose={conversations.close} />;
}
