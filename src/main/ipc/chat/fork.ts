/*
 * Copies the rows up to and including a message into a new session, then moves the same loop over
 * to it, while the source stays saved under its own id. Once the loop has moved, the main chat's
 * choice for the next start is updated too. A failure of that last step is only logged, so the
 * fork still counts as done.
 */
import { MAIN_CHAT_GROUP_ID } from '../../../contract/app-contract.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { repairToolHistory } from '../../conversation/history/tool-history-repair.ts';
import { createLogger } from '../../logging/logger.ts';
import { createSessionId } from '../../sessions/session-folders.ts';
import type { ChatGroupEntry } from './chat-groups.ts';

const log = createLogger('chat');

type Forked = { ok: boolean; sessionId: string | null; error?: string };

/** A copy of the conversation up to a message becomes a session of its own, and the chat goes on in it. */
export async function forkConversation({ key, loop, deps }: ChatGroupEntry, messageId: string): Promise<Forked> {
  const { sessions } = deps.memoryManager;
  const rows = loop.getHistory().getMessages();
  // An empty id means the whole conversation: of five rows the index is 4 and the slice below
  // takes all five. Without rows it is -1 and the slice is empty, which is why the next check lets
  // an empty id through.
  const index = messageId === '' ? rows.length - 1 : rows.findIndex(({ meta }) => meta?.messageId === messageId);
  if (messageId !== '' && index === -1) return { ok: false, sessionId: null, error: 'message-not-found' };
  // A cut right after an assistant row can part its tool calls from the results that follow, so
  // the slice is repaired before it is saved.
  const { messages, removedMessages, removedToolCalls } = repairToolHistory(rows.slice(0, index + 1));
  if (removedMessages + removedToolCalls > 0) {
    log.warn(`chat:fork repaired ${removedMessages} messages + ${removedToolCalls} tool calls from the forked slice`);
  }

  const sourceId = loop.getSessionId();
  // The source is saved while the loop still holds it. An empty history writes nothing.
  if (rows.length > 0) await sessions.saveSession(sourceId, rows);
  const newId = createSessionId();
  // Tool results are looked up under the source id, and their artifacts are then copied to the new
  // one, so the fork can be read under its own id.
  const copy = sessions.rehydrateToolResultArtifacts(sourceId, messages);
  await sessions.copyToolOutputArtifacts(sourceId, newId, copy);
  await sessions.saveSession(newId, copy);
  const source = sessions.loadSessionMetadata(sourceId) ?? {};
  const { routineId, routineTitle, routineFiredAt, projectRoot, projectName, summaryPreamble } = source;
  // Metadata without a kind, or no metadata at all, falls back to the kind of the running loop.
  const sessionKind = source.sessionKind ?? loop.getSessionKind();
  const kept = { routineId, routineTitle, routineFiredAt, projectRoot, projectName, summaryPreamble };
  await sessions.saveSessionMetadata(newId, definedFields({ sessionKind, ...kept }));

  // The loop gets nothing but the id, so rows and metadata have to be saved before this.
  if (!(await loop.loadSession(newId))) return { ok: false, sessionId: null };
  await resumeHereNextTime({ key, loop, deps }, 'fork');
  return { ok: true, sessionId: newId };
}

/** The next start opens the main chat with the conversation that it is in now. */
export async function resumeHereNextTime(
  { key, loop, deps }: Pick<ChatGroupEntry, 'key' | 'loop' | 'deps'>,
  operation: string,
): Promise<void> {
  if (key !== MAIN_CHAT_GROUP_ID || loop.getSessionKind() !== 'main') return;
  const { sessions } = deps.memoryManager;
  try {
    // An empty history has nothing to resume, so the next start is marked as fresh.
    if (loop.getHistory().length === 0) await sessions.markMainActiveFresh();
    else await sessions.markMainActiveResume(loop.getSessionId());
  } catch (error) {
    log.warn(`chat:${operation} markMainActiveResume failed: %s`, errorMessageOf(error));
  }
}
