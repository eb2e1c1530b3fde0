import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { shortSessionId } from '../../../shared/session-ids.ts';
import type { ChatExportFormat } from '../../../contract/types/chat.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import { isCommittedWriteError, writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from './chat-context.ts';
import { conversationMarkdown } from './conversation-markdown.ts';
import { storeOfSession } from './session-stores.ts';

const log = createLogger('chat');

/** A file that another Qor can import. */
export interface ChatExport {
  sessionId: string;
  exportedAt: string;
  messages: ChatMessage[];
}

const EXTENSIONS: Readonly<Record<ChatExportFormat, string>> = { markdown: '.md', json: '.json' };
/** What the system gives every new document of the user: it is theirs to share. */
const DOCUMENT_MODE = 0o666;

/** Saves a conversation where the user says. Without an id it is the one that the main chat is in, as it stands. */
export async function exportConversation(
  context: ChatDomainContext,
  contents: WindowContents,
  format: unknown,
  requestedId: unknown,
) {
  if (format !== 'markdown' && format !== 'json') return refusal('invalid-format');
  const { conversationLoop: loop } = context;
  const isOther = typeof requestedId === 'string' && requestedId !== loop.getSessionId();
  const sessionId = isOther ? requestedId : loop.getSessionId();
  if (!isSafeSessionId(sessionId)) return refusal('invalid-session');
  const store = isOther ? storeOfSession(context, sessionId) : context.memoryManager.sessions;
  const rows = isOther ? store?.loadSession(sessionId) : loop.getHistory().getMessages();
  if (!store || !rows) return refusal('not-found');
  if (rows.length === 0) return refusal('empty');

  const exportedAt = new Date().toISOString();
  const name = `qor-chat-${shortSessionId(sessionId)}-${exportedAt.replace(/[:.]/g, '-')}${EXTENSIONS[format]}`;
  const window = appWindowOf(context, contents);
  const filePath = await window?.dialogs.saveFile({ title: t('mainDialog.exportConversationTitle'), path: name });
  if (filePath === undefined) return { ok: false, error: 'canceled', canceled: true } as const;

  const messages = store.rehydrateToolResultArtifacts(sessionId, rows); // the file has to do without our folders
  const document: ChatExport = { sessionId, exportedAt, messages };
  // The menu offers the readable form alone, and only the other one can be imported: whoever names it so wants it.
  const isForImport = format === 'json' || filePath.toLowerCase().endsWith(EXTENSIONS.json);
  const text = isForImport ? JSON.stringify(document, null, 2) : conversationMarkdown(sessionId, exportedAt, messages);
  try {
    await writeUtf8FileAtomic(filePath, text, DOCUMENT_MODE);
  } catch (error) {
    if (!isCommittedWriteError(error)) {
      log.warn('a conversation could not be exported: %s', errorMessageOf(error));
      return refusal('write-failed');
    }
  }
  return { ok: true, filePath } as const;
}
