/*
 * Looks up the history row of a tool call and returns its text, from the row itself or from an
 * artifact in the session store. An output artifact is considered before a serialized stub, and a
 * row with neither is returned as stored. An id without a row gives null.
 */
import type { ToolResultForChunk } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { parseOutputCaptureMeta } from '../history/output-capture.ts';

/** A tool result of this conversation with its whole text, from wherever that text is kept. */
export async function readToolResultForChunk(
  { history, deps, sessionId }: ConversationLoop,
  toolUseId: string,
): Promise<ToolResultForChunk | null> {
  const row = history
    .getMessages()
    .find((message) => message.role === 'tool_result' && message.toolUseId === toolUseId);
  if (row?.role !== 'tool_result') return null;
  const { toolName, content, isError, meta = {} } = row;
  const stored: ToolResultForChunk = { toolUseId, toolName, content, isError, meta };
  const sessions = deps.memoryManager?.sessions;

  // The content is emptied so that a shortened text is not taken for the whole output.
  if (meta.outputArtifactUnavailable) return { ...stored, content: '', artifactReadUnavailable: true };
  if (meta.outputArtifact !== undefined) {
    const outputArtifact = parseOutputCaptureMeta(meta.outputArtifact);
    // Unreadable metadata, no session store and a failed load all end with empty content and the
    // unavailable flag. An artifact that loads as an empty string is a real output and does not
    // set it.
    const text = outputArtifact && (await sessions?.loadToolOutputArtifact(sessionId, toolUseId, outputArtifact));
    return {
      ...stored,
      content: text ?? '',
      ...(outputArtifact && { outputArtifact }),
      ...(typeof text !== 'string' && { artifactReadUnavailable: true as const }),
    };
  }
  if (!meta.serializedStub || meta.artifactUnavailable) return stored;
  const artifact = await sessions?.loadToolResultArtifact(sessionId, toolUseId);
  if (!artifact) return stored;
  // Both marks describe the shortened row, so they go; truncated returns only if the artifact
  // itself was cut.
  const { serializedStub: _stub, truncated: _truncated, ...rest } = meta;
  return {
    toolUseId: artifact.toolUseId,
    toolName: artifact.toolName ?? toolName,
    content: artifact.content,
    isError,
    meta: { ...rest, ...(artifact.truncated && { truncated: artifact.truncated }) },
  };
}
