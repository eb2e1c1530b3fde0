/*
 * Writes the assistant and reasoning entries while they stream, and replaces them with closed ones
 * when a round ends, fails or is stopped. Functions look for their entry from the end of the list
 * and answer a copy with that one place changed, or the given list when there is nothing to do.
 * The streaming flag links the calls: closing clears it, so later text opens a new entry.
 * Reasoning is to be closed before the answer, because closing it can add or remove an entry and
 * so move the answer.
 */
import { definedFields } from '../defined-fields.ts';
import {
  type AssistantEntry,
  currentTurnStart,
  findLastEntry,
  isTurnBoundary,
  type ReasoningEntry,
  type TranscriptEntries,
  type TranscriptEntry,
} from '../transcript-entries.ts';

// The answer and the reasoning of a running turn. At most one entry of each kind streams, and reasoning stands before
// the answer that it leads to. Callers pass the whole text of the round so far, never a piece of it.
const isStreaming = (entry: { streaming: boolean }) => entry.streaming;
/**
 * A status line is also a streaming answer, which is why the first real text finds it and takes
 * its place.
 */
const isStatusLine = (entry: AssistantEntry) => entry.streaming && entry.phase === 'status';

const streamingAnswer = (entries: TranscriptEntries, from?: number) =>
  findLastEntry(entries, 'assistant', isStreaming, from);

function insertBeforeAnswer(entries: TranscriptEntries, entry: TranscriptEntry): TranscriptEntries {
  // Without a streaming answer the entry goes to the end of the list.
  return entries.toSpliced(streamingAnswer(entries)?.at ?? entries.length, 0, entry);
}

/** In mode "status" the text is a passing line, which never shows beside real output or behind a finished turn. */
export function upsertStreamingText(entries: TranscriptEntries, text: string, mode?: 'status'): TranscriptEntries {
  if (text === '') return entries;
  const turnStart = currentTurnStart(entries);
  // Only the current turn counts, so a finished answer further up does not keep a status line out.
  if (mode === 'status' && entries.slice(turnStart).some(leavesNoRoomForStatus)) return entries;

  const found = streamingAnswer(entries, turnStart);
  if (!found) return [...entries, definedFields({ kind: 'assistant', text, streaming: true, phase: mode })];
  if (found.entry.text === text && found.entry.phase === mode) return entries;
  // For real output the mode is undefined, and dropping that key turns a status line into an
  // ordinary answer.
  return entries.with(found.at, definedFields({ ...found.entry, text, phase: mode }));
}

function leavesNoRoomForStatus(entry: TranscriptEntry): boolean {
  if (entry.kind === 'turn_summary') return true;
  if (entry.kind === 'reasoning') return entry.streaming;
  if (entry.kind !== 'assistant') return false;
  if (entry.streaming) return entry.phase !== 'status';
  // An answer that closed without the final phase or any of these marks leaves room, so a status
  // line can show between two rounds.
  return entry.phase === 'final' || Boolean(entry.terminalError || entry.systemNotice || entry.interrupted);
}

export function removeStreamingStatus(entries: TranscriptEntries): TranscriptEntries {
  const found = findLastEntry(entries, 'assistant', isStatusLine);
  return found ? entries.toSpliced(found.at, 1) : entries;
}

export function applyReasoningDelta(entries: TranscriptEntries, text: string): TranscriptEntries {
  const next = removeStreamingStatus(entries);
  if (text === '') return next;
  const lastDeltaAt = Date.now();
  const found = findLastEntry(next, 'reasoning', isStreaming);
  // The created time stays and only the time of the last delta moves; the duration is taken from
  // these two.
  if (found) return next.with(found.at, { ...found.entry, text, lastDeltaAt });
  return insertBeforeAnswer(next, { kind: 'reasoning', text, streaming: true, createdAt: lastDeltaAt, lastDeltaAt });
}

export function finalizeReasoning(entries: TranscriptEntries, thought: string): TranscriptEntries {
  const found = findLastEntry(entries, 'reasoning', isStreaming);
  if (!found) {
    return thought === ''
      ? entries
      : insertBeforeAnswer(entries, { kind: 'reasoning', text: thought, streaming: false });
  }
  // Streamed text wins. The stored thought fills in only when the streamed text is empty.
  const text = found.entry.text || thought;
  return text === '' ? entries.toSpliced(found.at, 1) : entries.with(found.at, closedReasoning(found.entry, text));
}

function closedReasoning({ createdAt, lastDeltaAt }: ReasoningEntry, text: string): ReasoningEntry {
  const closed = { kind: 'reasoning', text, streaming: false } as const;
  // With a start at 1000 and the last delta at 4000 the duration is 3000, however late the closing
  // comes. A clock that was set back gives 0, not a negative number. The two times themselves are
  // not carried over.
  return createdAt === undefined
    ? closed
    : { ...closed, durationMs: Math.max(0, (lastDeltaAt ?? Date.now()) - createdAt) };
}

export interface FinalAnswer {
  /** Takes the place of what streamed, even when it is empty. */
  overrideText?: string;
  route?: string;
  phase?: 'work' | 'final';
  /**
   * When missing, a streamed answer uses its own time or else the clock, and one that never
   * streamed stays without a time.
   */
  createdAt?: number;
  messageId?: string;
  systemNotice?: string;
  interrupted?: boolean;
  /**
   * Together with the restored mark, this lets an answer be shown although it is empty and never
   * streamed.
   */
  interruptedBy?: 'host-exit';
  restored?: boolean;
}

export function finalizeAssistant(
  entries: TranscriptEntries,
  text: string,
  answer: FinalAnswer = {},
): TranscriptEntries {
  const found = streamingAnswer(entries);
  if (!found) {
    const cutByHostExit = answer.restored && answer.interruptedBy === 'host-exit';
    return text === '' && !cutByHostExit ? entries : [...entries, closedAnswer(answer, text)];
  }
  // An empty override counts, but an empty streamed text gives way to the passed one.
  const finalText = answer.overrideText ?? (found.entry.text || text);
  if (finalText === '' && !turnShowsWork(entries, found.at)) return entries.toSpliced(found.at, 1);
  const createdAt = answer.createdAt ?? found.entry.createdAt ?? Date.now();
  return entries.with(found.at, closedAnswer({ ...answer, createdAt }, finalText, found.entry));
}

/**
 * Route, phase and created time come from the new values alone, so an old status phase is lost.
 * The other fields fall back on what streamed, and an interrupted or restored mark on either side
 * stays.
 */
function closedAnswer(answer: FinalAnswer, text: string, streamed?: AssistantEntry): AssistantEntry {
  return definedFields({
    ...streamed,
    kind: 'assistant',
    text,
    streaming: false,
    route: answer.route,
    phase: answer.phase,
    createdAt: answer.createdAt,
    messageId: answer.messageId ?? streamed?.messageId,
    systemNotice: answer.systemNotice ?? streamed?.systemNotice,
    interrupted: answer.interrupted || streamed?.interrupted ? true : undefined,
    interruptedBy: answer.interruptedBy ?? streamed?.interruptedBy,
    restored: answer.restored || streamed?.restored ? true : undefined,
  });
}

/** An empty answer still closes a turn that called tools or was compacted. */
function turnShowsWork(entries: TranscriptEntries, answerAt: number): boolean {
  // The turn is measured from the entries before the answer, since a later user entry would move
  // the start past it. The loop then runs on beyond the answer, because tools may stand behind it,
  // and stops at the next turn.
  const start = currentTurnStart(entries.slice(0, answerAt));
  for (const entry of entries.slice(start)) {
    if (isTurnBoundary(entry)) return false;
    if (entry.kind === 'tool_group' || entry.kind === 'checkpoint') return true;
  }
  return false;
}

export function applyTerminalError(
  entries: TranscriptEntries,
  message: string,
  thought = '',
  systemNotice?: string,
  noticePaneTabId?: string,
): TranscriptEntries {
  // This may insert or remove an entry before the answer, so the answer must be looked up
  // afterwards.
  const next = finalizeReasoning(entries, thought);
  const found = streamingAnswer(next);
  const stopped = found?.entry.interrupted ? found.entry : undefined; // what was said before the stop stays readable
  const failed: AssistantEntry = definedFields({
    ...found?.entry,
    kind: 'assistant',
    text: stopped ? stopped.text : message,
    streaming: false,
    phase: stopped?.phase,
    terminalError: true,
    systemNotice: systemNotice ?? found?.entry.systemNotice,
    noticePaneTabId: noticePaneTabId ?? found?.entry.noticePaneTabId,
  });
  return found ? next.with(found.at, failed) : [...next, failed];
}

export function markTurnInterrupted(entries: TranscriptEntries): TranscriptEntries {
  const found = currentAnswer(entries);
  return !found || found.entry.interrupted ? entries : entries.with(found.at, { ...found.entry, interrupted: true });
}

export function clearTurnInterrupted(entries: TranscriptEntries): TranscriptEntries {
  const found = currentAnswer(entries);
  if (!found?.entry.interrupted) return entries;
  // Removes the key altogether, so the entry equals one that was never marked.
  return entries.with(found.at, definedFields({ ...found.entry, interrupted: undefined }));
}

/** Guidance put into a running turn does not end it, but an answer that was finished before it is not the current one. */
function currentAnswer(entries: TranscriptEntries): { at: number; entry: AssistantEntry } | undefined {
  let passedGuidance = false;
  for (let at = entries.length - 1; at >= 0; at -= 1) {
    const entry = entries[at]!;
    // Without guidance behind it, a finished answer is still the current one. With the order
    // answer, guidance, it counts only while it streams.
    if (entry.kind === 'assistant') return passedGuidance && !entry.streaming ? undefined : { at, entry };
    if (!isTurnBoundary(entry)) continue;
    // A boundary other than guidance began a new turn that has no answer yet, so the search must
    // not reach into the turn before.
    if (entry.kind !== 'user' || !entry.injectHint) return undefined;
    passedGuidance = true;
  }
  return undefined;
}
