/*
 * Builds the history that a window shows, either from the running loop or from the rows stored
 * under a session id. Both ways share the same filter for messages and the same list of
 * sub-agents. When stored rows cannot be read, the answer is `ok: false` with no messages, and the
 * error is not thrown on.
 */
import type { ChatHistory, ChatSessionHistory, RestoredSubAgent } from '../../../contract/types/chat.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isValidSessionId } from '../../sessions/session-folders.ts';
import { projectTranscriptMessage } from '../../sessions/transcript-display.ts';
import type { ChatSessionsContext } from './session-row-reader.ts';

/** The conversation as its loop holds it now. */
export function loadLiveSessionForDisplay(deps: ChatSessionsContext): ChatHistory {
  const { conversationLoop: loop, memoryManager } = deps;
  const sessionId = loop.getSessionId();
  // Null and false are turned into undefined here, so that an absent routine or flag reads the
  // same as one that was never set.
  return definedFields({
    sessionId,
    sessionTitle: memoryManager.sessions.getSessionListEntry(sessionId)?.title,
    sessionKind: loop.getSessionKind(),
    routineId: loop.sessionRoutineId ?? undefined,
    routineTitle: loop.sessionRoutineTitle ?? undefined,
    ...loop.getSessionProjectContext(),
    projectIsDefault: loop.getSessionProjectIsDefault() || undefined,
    restoredSubAgents: restoredSubAgents(deps, sessionId),
    messages: shownMessages(loop.getHistory().getMessages()),
  });
}

const NOTHING = { ok: false, messages: [] } as const satisfies ChatSessionHistory;

export function loadSessionMessagesForDisplay(deps: ChatSessionsContext, sessionId: unknown): ChatSessionHistory {
  // The list is made anew for each answer. `NOTHING` is shared, and a caller that adds to its list
  // would change later answers.
  if (!isValidSessionId(sessionId)) return { ...NOTHING, messages: [] };
  const { sessions } = deps.memoryManager;
  try {
    const rows = sessions.loadSession(sessionId);
    if (!Array.isArray(rows)) return { ...NOTHING, messages: [] };
    const metadata = sessions.loadSessionMetadata(sessionId) ?? {};
    const { routineId, routineTitle, routineFiredAt, projectRoot, projectName, summaryPreamble } = metadata;
    // Sessions without metadata still open: the kind falls back to `main`, the title to the list
    // entry and the preamble length to 0.
    return definedFields({
      ok: true,
      sessionKind: metadata.sessionKind ?? 'main',
      sessionTitle: metadata.title ?? sessions.getSessionListEntry(sessionId)?.title,
      routineId,
      routineTitle,
      routineFiredAt,
      projectRoot,
      projectName,
      restoredSubAgents: restoredSubAgents(deps, sessionId),
      messages: shownMessages(rows),
      preambleChars: summaryPreamble?.length ?? 0,
    });
  } catch {
    return { ...NOTHING, messages: [] };
  }
}

/** A row keeps its place: stars and rewinds name it by that. */
export const shownMessages = (rows: readonly ChatMessage[]) =>
  rows.flatMap((row, index) => {
    // The index is taken before rows are left out: if the second of three rows has no role, the
    // others keep 0 and 2. Empty text counts as content; only null and undefined do not.
    const isWhole = isRecord(row) && Boolean(row['role']) && row['content'] !== undefined && row['content'] !== null;
    return isWhole ? [projectTranscriptMessage(row, index)] : [];
  });

function restoredSubAgents({ subAgentMemoryManager }: ChatSessionsContext, sessionId: string): RestoredSubAgent[] {
  const children = subAgentMemoryManager?.sessions.listSubAgentSessionsForOrigin(sessionId) ?? [];
  return children.map((child) => ({ ...child, modifiedAt: child.modifiedAt.toISOString() }));
}
