/*
 * Converts rows between their form in memory and their form on disk. Before a save,
 * prepareSessionMessagesForDisk first settles the pointers to captured output, then storedResult
 * replaces long tool results with stubs and notes which artifacts the rows still need.
 * rehydrateToolResultArtifacts goes the other way and swaps stubs for the stored texts. Both
 * directions can be repeated: a row that is already in its final form comes out the same.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ChatMessage, ChatMessageMeta, ToolResultMessage } from '../../shared/chat-message.ts';
import { readBoundedTextWindow } from '../../shared/text-window.ts';
import { parseOutputCaptureMeta } from '../conversation/history/output-capture.ts';
import { buildCompactedToolResultStub, buildToolResultStub } from '../conversation/history/tool-result-stub.ts';
import type { SessionArtifacts } from './contracts.ts';
import { isHostStubText, parseArtifactUnavailable, parseToolResultTruncation, TOO_LARGE } from './tool-result-meta.ts';

// On disk a long tool result is a stub, and its text lies beside the transcript. In memory rows stay as they are.

/** What stays in the row of a result whose output was captured to a file. */
const CAPTURE_HEAD_CHARS = 4_000;

/**
 * The two sets name what the messages still refer to. Transcripts passes them to the clean-up
 * after a full save, so a branch that keeps a reference must also record it here.
 */
export interface PreparedTranscript {
  messages: ChatMessage[];
  keepArtifactKeys: Set<string>;
  keepCaptureIds: Set<string>;
}

export function prepareSessionMessagesForDisk(
  sessionId: string,
  rows: readonly ChatMessage[],
  artifacts?: SessionArtifacts,
): PreparedTranscript {
  // The sets are filled by storedResult while the rows are mapped, so they are complete only once
  // the map below is done.
  const prepared: PreparedTranscript = { messages: [], keepArtifactKeys: new Set(), keepCaptureIds: new Set() };
  prepared.messages = rows.map((row) => {
    const normalised = normalizeStoredOutputCapture(sessionId, row, artifacts);
    return normalised.role === 'tool_result' ? storedResult(sessionId, normalised, prepared, artifacts) : normalised;
  });
  return prepared;
}

/** A pointer to captured output is kept only while that output is there. */
export function normalizeStoredOutputCapture(
  sessionId: string,
  row: ChatMessage,
  artifacts?: SessionArtifacts,
): ChatMessage {
  if (row.role !== 'tool_result') return row;
  if (row.meta?.outputArtifact === undefined && row.meta?.outputArtifactUnavailable !== true) return row;
  // With a capture, the file of the capture holds the text. The marks of the stub scheme are taken
  // off, or storedResult and the rehydration could treat the row as a stub.
  const {
    outputArtifact: given,
    outputArtifactUnavailable: _lost,
    serializedStub: _stub,
    truncated: _cut,
    ...meta
  } = row.meta;
  const outputArtifact = parseOutputCaptureMeta(given);
  // Without a store nothing can vouch for the capture, so the row is marked as unavailable, just
  // as when the check fails.
  const isThere = outputArtifact && artifacts?.validateReference(sessionId, row.toolUseId, outputArtifact);
  const normalised: ToolResultMessage = {
    ...row,
    content: readBoundedTextWindow(row.content, 0, CAPTURE_HEAD_CHARS).text,
    meta: isThere ? { ...meta, outputArtifact } : { ...meta, outputArtifactUnavailable: true },
  };
  // Returning the same object for an unchanged row matters: rehydrateToolResultArtifacts tells by
  // identity whether anything changed.
  return isDeepStrictEqual(normalised, row) ? row : normalised;
}

/**
 * The image is taken off in the parameter list, so no way out of this method writes it to disk.
 */
function storedResult(
  sessionId: string,
  { image: _image, ...row }: ToolResultMessage,
  { keepArtifactKeys, keepCaptureIds }: PreparedTranscript,
  artifacts: SessionArtifacts | undefined,
): ToolResultMessage {
  const { toolUseId, toolName, meta = {} } = row;
  if (meta.outputArtifactUnavailable) return row;
  if (meta.outputArtifact) {
    keepCaptureIds.add(meta.outputArtifact.captureId);
    return row;
  }

  let truncated = parseToolResultTruncation(meta.truncated);
  let artifactUnavailable = parseArtifactUnavailable(meta.artifactUnavailable);
  let text = row.content;

  // Output of a tool may itself begin like a host note. If it has a valid truncation mark but no
  // serializedStub, it is taken as real text and goes to the next branch, where it is stored.
  if (isHostStubText(text) && (meta.serializedStub === true || !truncated)) {
    const artifact = artifactUnavailable ? undefined : artifacts?.loadToolResultArtifact(sessionId, toolUseId);
    // A row with a valid truncation mark keeps its key even when the load gave nothing, so one
    // failed read does not release the artifact.
    if (artifacts && !artifactUnavailable && (truncated || artifact)) {
      keepArtifactKeys.add(artifacts.toolResultArtifactKey(toolUseId));
    }
    if (!artifact) return row; // the note says more than one made of nothing
    text = artifact.content;
    // The row's own figures go first; those of the artifact fill in when the row has none that
    // hold.
    truncated ??= artifact.truncated;
  } else if (truncated) {
    if (!artifacts) return row; // with nowhere else to keep the text, it stays here
    const isKept = artifacts.writeToolResultArtifact(sessionId, row, truncated);
    if (isKept) keepArtifactKeys.add(artifacts.toolResultArtifactKey(toolUseId));
    // The outcome of this write replaces any older mark: a text that is kept now loses the note
    // that it was too large.
    artifactUnavailable = isKept ? undefined : TOO_LARGE;
  } else if (!meta.compactedAt) {
    return row;
  }

  // The old mark is removed here and added again below only if it still applies.
  const { artifactUnavailable: _before, ...kept } = meta;
  // With a truncation the stub describes the stored text. Without one, the row was compacted and
  // the note gives just its length, 30,000 characters for a text of that size.
  return {
    ...row,
    content: truncated
      ? buildToolResultStub(toolUseId, toolName, truncated, text, { artifactUnavailable })
      : buildCompactedToolResultStub(toolName, row.content.length),
    meta: {
      ...kept,
      ...(truncated && { truncated }),
      ...(artifactUnavailable && { artifactUnavailable }),
      serializedStub: true,
    } satisfies ChatMessageMeta,
  };
}

/** Puts the stored texts back for people, forks and branches. The same list when there is nothing to put back. */
export function rehydrateToolResultArtifacts(
  sessionId: string,
  rows: ChatMessage[],
  artifacts?: SessionArtifacts,
): ChatMessage[] {
  const rehydrated = rows.map((given) => {
    const row = normalizeStoredOutputCapture(sessionId, given, artifacts);
    // Captured output is left as its head with a pointer; only host notes are swapped for stored
    // text.
    if (row.role !== 'tool_result' || !isHostStubText(row.content) || row.meta?.outputArtifact) return row;
    if (parseArtifactUnavailable(row.meta?.artifactUnavailable)) return row;
    const artifact = artifacts?.loadToolResultArtifact(sessionId, row.toolUseId);
    if (!artifact) return row;
    // The row holds real text again, so the stub mark has to go. Otherwise a text that begins like
    // a host note would be mistaken for a stub at the next save.
    const { serializedStub: _stub, ...meta } = row.meta ?? {};
    const toolName = artifact.toolName ?? row.toolName;
    return {
      ...row,
      ...(toolName !== undefined && { toolName }),
      content: artifact.content,
      meta: { ...meta, truncated: artifact.truncated },
    };
  });
  // One row with a new identity is enough to return the new list.
  return rehydrated.some((row, index) => row !== rows[index]) ? rehydrated : rows;
}
