/*
 * Rebuilds the transcript of a child from its stored session for display. The metadata decides
 * first whether the session is a sub-agent's and belongs to the asking conversation; only then are
 * the rows read, filtered, completed with stored tool results and projected. Rows of an unexpected
 * shape are skipped, so one bad row does not cost the whole transcript.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import type { TranscriptDisplayMessage } from '../../../shared/transcript-display-message.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { isHostStubText } from '../../sessions/tool-result-meta.ts';
import { projectTranscriptMessage } from '../../sessions/transcript-display.ts';
import type { ChildSessions } from './child-sessions.ts';

export type PersistedTranscript =
  | {
      ok: true;
      childSessionId: string;
      messages: TranscriptDisplayMessage[];
      title?: string;
      spawnId?: string;
      originToolUseId?: string;
    }
  | { ok: false; error: 'invalid-child-session-id' | 'sub-agent-transcript-not-found' };

/** What a child did, from its files. */
export function readPersistedTranscript(
  { store }: ChildSessions,
  { childSessionId, originSessionId }: { childSessionId: string; originSessionId?: string },
): PersistedTranscript {
  if (!isSafeSessionId(childSessionId)) return { ok: false, error: 'invalid-child-session-id' };
  const metadata = store.loadSessionMetadata(childSessionId);
  // Without an origin the caller is not restricted to its own children; with one, the stored
  // parent must be equal to it.
  const isTheirs = originSessionId === undefined || metadata?.originSessionId === originSessionId;
  const rows: unknown = metadata?.sessionKind === 'subagent' && isTheirs ? store.loadSession(childSessionId) : null;
  // A missing session, another kind of session and somebody else's child all give the same error,
  // so the answer does not reveal which it was.
  if (!Array.isArray(rows)) return { ok: false, error: 'sub-agent-transcript-not-found' };
  // The order matters: stored results are put back first, and only a note that is still there
  // afterwards is blanked before the projection.
  const messages = store
    .rehydrateToolResultArtifacts(childSessionId, rows.filter(isGenericMessage))
    .map(hideUnhydratedToolResultStub)
    .map(projectTranscriptMessage);
  // Rows exist only if the metadata was found and had the right kind, so it cannot be missing
  // here.
  const { subAgentTitle: title, spawnId, originToolUseId } = metadata!;
  return definedFields({ ok: true, childSessionId, messages, title, spawnId, originToolUseId });
}

/**
 * Only a user message may have a list as its content, and a tool result must name the call it
 * belongs to.
 */
export function isGenericMessage(value: unknown): value is ChatMessage {
  if (!isRecord(value)) return false;
  const { role, content, toolUseId } = value;
  if (role === 'user') return typeof content === 'string' || Array.isArray(content);
  if (role === 'assistant') return typeof content === 'string';
  return role === 'tool_result' && typeof content === 'string' && typeof toolUseId === 'string';
}

/** The note in the place of a long result is written for the model. */
export const hideUnhydratedToolResultStub = (row: ChatMessage): ChatMessage =>
  row.role === 'tool_result' && isHostStubText(row.content) ? { ...row, content: '' } : row;
