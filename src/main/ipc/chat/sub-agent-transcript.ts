/*
 * Returns the stored transcript of a sub-agent once its tie to the origin session is established.
 * The runner's own record of the spawn is asked first; failing that, the history of the open chat
 * is searched for a spawn that names the child. Each check that fails gives its own refusal code.
 */
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import type { ChatDomainContext } from './chat-context.ts';

/** What a sub-agent did, for the conversation that started it, or for a list that shows both. */
export async function readSubAgentTranscript(
  getSubAgentRunner: ChatDomainContext['getSubAgentRunner'],
  loop: ConversationLoop,
  value: unknown,
) {
  const { originSessionId, childSessionId, scope }: Record<string, unknown> = isRecord(value) ? value : {};
  if (!isSafeSessionId(originSessionId)) return refusal('invalid-origin-session-id');
  if (scope !== undefined && scope !== 'sidebar') return refusal('invalid-read-scope');
  // The sidebar may ask about sessions other than the open one. In return it loses the search
  // through the history below, which covers just the session of this loop.
  if (!scope && originSessionId !== loop.getSessionId()) return refusal('origin-session-not-active');
  const runner = getSubAgentRunner?.();
  // Both methods are optional on a runner, so they are checked together before either is used.
  if (!runner?.isPersistedSpawnOfOrigin || !runner.getPersistedTranscript) {
    return refusal('sub-agent-runner-unavailable');
  }
  if (!isSafeSessionId(childSessionId)) return refusal('invalid-child-session-id');
  if (!(await runner.isPersistedSpawnOfOrigin(originSessionId, childSessionId))) {
    const isReferenced = !scope && isSubAgentReferencedInHistory(wholeHistoryOf(loop), childSessionId);
    if (!isReferenced) return refusal('sub-agent-reference-not-found');
  }
  return runner.getPersistedTranscript({ originSessionId, childSessionId });
}

function wholeHistoryOf(loop: ConversationLoop): readonly ChatMessage[] {
  const rows = loop.getHistory().getMessages();
  // The child id may stand in a tool result whose content was stored apart, so results are
  // restored before the search. Without a memory manager the rows serve as they are.
  return loop.deps.memoryManager?.sessions.rehydrateToolResultArtifacts(loop.getSessionId(), rows) ?? rows;
}

export function isSubAgentReferencedInHistory(rows: readonly ChatMessage[], childSessionId: string): boolean {
  const results = new Map(
    rows.flatMap((row) => (row.role === 'tool_result' ? [[row.toolUseId, recordIn(row.content)] as const] : [])),
  );
  const spawns = rows.flatMap((row) => (row.role === 'assistant' ? (row.toolCalls ?? []) : []));
  return spawns
    .filter(({ name }) => name === 'agent_spawn')
    .some(({ id, input }) => {
      // A spawn without a result, or with an unreadable one, can still match by the `resumeId` in
      // its input. Missing fields are undefined and never equal the id, which is a string.
      const result = results.get(id);
      return [input['resumeId'], result?.['childSessionId'], result?.['resumeId']].includes(childSessionId);
    });
}

/**
 * Tool results may be plain text: "done" is no JSON and yields undefined, so one such row does not
 * break off the search.
 */
function recordIn(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
