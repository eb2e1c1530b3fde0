/*
 * Sets up the requests of the chat windows around a single ChatGroupRegistry. The send, session,
 * history and read handlers all get that same instance, so a group resolved by one is the group
 * that the others see; export and import need only the context.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { ChatDomainContext } from './chat-context.ts';
import { ChatGroupRegistry } from './chat-groups.ts';
import { exportConversation } from './export-conversation.ts';
import { registerHistoryHandlers } from './history-handlers.ts';
import { importConversation } from './import-conversation.ts';
import { offerOpenConversations } from './open-conversations.ts';
import { registerReadHandlers } from './read-handlers.ts';
import { registerSendHandlers } from './send-handlers.ts';
import { registerSessionHandlers } from './session-handlers.ts';

const { chat } = CHANNELS;

/** Answers what windows ask about the main chat and the chats of their panes. */
export function registerChatIpc(context: ChatDomainContext): void {
  const groups = new ChatGroupRegistry(context);
  // The function is handed over, not its result: each lookup by session id calls it again and so
  // sees what is open at that moment.
  offerOpenConversations(groups.open);
  registerSendHandlers(context, groups);
  registerSessionHandlers(context, groups);
  registerHistoryHandlers(context, groups);
  registerReadHandlers(context, groups);
  context.handle(chat.export, {}, ({ contents }, format, id) => exportConversation(context, contents, format, id));
  context.handle(chat.import, {}, ({ contents }) => importConversation(context, contents));
}
