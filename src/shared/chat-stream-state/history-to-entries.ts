/*
 * Rebuilds a transcript by passing stored rows, in order, through the same steps that close
 * answers and run tools in a live chat. Entries gather in the current turn and move to the
 * finished list when a user or trigger row starts the next one. Maps from calls to groups outlive
 * a turn, so a result stored late still finds its call. Rows must come in stored order, since
 * groups, turns and checkpoints depend on what came before.
 */
import { t } from '../../i18n/translate.ts';
import { definedFields } from '../defined-fields.ts';
import { cleanAssistantText } from '../output-directives.ts';
import { STAGED_CARD_SUMMARY_CAP, stagedEnvelopeCard, stagedOriginForSource } from '../staged-origins.ts';
import type { TranscriptDisplayMessage } from '../transcript-display-message.ts';
import type { ImportedTriggerEntry, TranscriptEntries, TranscriptEntry, UserEntry } from '../transcript-entries.ts';
import { finalizeAssistant, finalizeReasoning } from './answer-entries.ts';
import { checkpointEntries, turnSummaryEntry } from './stream-frames.ts';
import { applyToolEnd, applyToolStart, upsertPermissionReview } from './tool-entries.ts';

/** Replays the rows of a stored session, so that it looks as it did when it streamed. */
export function historyToEntries(rows: readonly TranscriptDisplayMessage[]): TranscriptEntry[] {
  const replay = new HistoryReplay();
  for (const row of rows) replay.add(row);
  return replay.finish();
}

// The steps of a stream search and copy the list that they change. Here they get the current turn alone, which keeps a
// long session from costing the square of its length.
class HistoryReplay {
  readonly #finished: TranscriptEntry[] = [];
  /**
   * Sessions whose trigger is already shown; a repeat is dropped and does not start a turn.
   */
  readonly #triggerSessions = new Set<string>();
  /**
   * Kept across turns, unlike the order map, so that a late result can be traced to its group.
   */
  readonly #groupOfTool = new Map<string, string>();
  /** The tool groups of the current turn, each with the place of its next call. */
  readonly #nextOrder = new Map<string, number>();
  #turn: TranscriptEntries = [];
  /**
   * The group that a result without a known call joins. Any row other than a tool result clears
   * it.
   */
  #currentGroup: string | undefined;
  /**
   * Time of the latest compaction, or undefined while there has been none.
   */
  #checkpointAt: number | undefined;

  add(row: TranscriptDisplayMessage): void {
    if (row.role === 'tool_result') return this.#addToolResult(row);
    // Placed after the return for tool results, so results in a row share a group.
    this.#currentGroup = undefined;
    if (row.role === 'assistant') this.#addAnswer(row);
    else if (row.role === 'user' && row.checkpointMeta) this.#addCheckpoint(row, row.checkpointMeta);
    else if (row.role === 'user') this.#startTurn(importedTriggerEntry(row) ?? userEntry(row));
  }

  finish(): TranscriptEntry[] {
    for (const entry of this.#turn) this.#finished.push(entry);
    this.#turn = [];
    return this.#finished;
  }

  #startTurn(boundary: ImportedTriggerEntry | UserEntry): void {
    if (boundary.kind === 'imported_trigger') {
      if (this.#triggerSessions.has(boundary.sessionId)) return;
      this.#triggerSessions.add(boundary.sessionId);
    }
    this.finish();
    this.#turn = [boundary];
    // A group missing from this map is thereby known to lie in an earlier turn.
    this.#nextOrder.clear();
  }

  #addCheckpoint(row: TranscriptDisplayMessage, meta: NonNullable<TranscriptDisplayMessage['checkpointMeta']>): void {
    // Without a usable time no later row can count as newer, so their token counts stay hidden
    // until another checkpoint.
    this.#checkpointAt = Number.isFinite(row.createdAt) ? row.createdAt : Number.MAX_SAFE_INTEGER;
    this.#turn = [...this.#turn, ...checkpointEntries(meta, meta.contextTokensAfter)];
  }

  #addToolResult(row: TranscriptDisplayMessage): void {
    const toolUseId = row.toolUseId ?? `hist-tool-${row.index}`;
    const name = row.toolName ?? 'tool';
    const announced = this.#groupOfTool.get(toolUseId);
    // The group that announced the call comes first, then the open group, and last a new one named
    // after the row.
    const groupId = announced ?? this.#currentGroup ?? `hist-tools-${row.index}`;
    if (announced === undefined) {
      this.#currentGroup = groupId;
      // An unannounced result first gets a start, so that the end below has a call to close.
      this.#startTool(groupId, { toolUseId, name, displayOrder: this.#nextOrder.get(groupId) ?? 0, input: undefined });
    }
    // The group is not in this turn, so all finished entries are put back in front of it, in their
    // order, where the end can find the call. They move out again when the next turn starts.
    if (!this.#nextOrder.has(groupId)) this.#turn = [...this.#finished.splice(0), ...this.#turn]; // a late result
    // The display data is spread first, so the row's own ids, content and error mark win over it.
    this.#turn = applyToolEnd(this.#turn, {
      ...row.toolDisplay,
      groupId,
      toolUseId,
      result: row.content,
      isError: row.isError,
    });
    if (!row.permissionReview) return;
    const { status, verdictLevel, reason } = row.permissionReview;
    this.#turn = upsertPermissionReview(this.#turn, {
      status,
      verdictLevel,
      reason,
      toolName: name,
      groupId,
      toolUseId,
    });
  }

  #addAnswer(row: TranscriptDisplayMessage): void {
    // Nothing streams in a replay, so this adds a closed entry, or nothing for an empty thought.
    // It has to run before the answer to stand in front of it.
    this.#turn = finalizeReasoning(this.#turn, row.thought ?? '');
    this.#turn = finalizeAssistant(this.#turn, shownText(row.content), {
      restored: true,
      createdAt: row.createdAt,
      messageId: row.messageId,
      systemNotice: row.systemNotice || undefined,
      interrupted: row.interrupted,
      interruptedBy: row.interrupted && row.interruptedBy === 'host-exit' ? 'host-exit' : undefined,
    });
    if (row.toolCalls) {
      // The row index keeps the groups of different answers apart.
      const groupId = `hist-tools-${row.index}`;
      this.#currentGroup = groupId;
      for (const [displayOrder, { id: toolUseId, ...call }] of row.toolCalls.entries()) {
        this.#startTool(groupId, { ...call, toolUseId, displayOrder });
      }
    }
    // Added after the answer and its calls, so the summary stands behind both.
    if (row.turnSummary && !this.#isOlderThanCheckpoint(row)) {
      this.#turn = [...this.#turn, turnSummaryEntry(row.turnSummary)];
    }
  }

  #startTool(groupId: string, call: Omit<Parameters<typeof applyToolStart>[1], 'groupId'> & { displayOrder: number }) {
    this.#groupOfTool.set(call.toolUseId, groupId);
    this.#nextOrder.set(groupId, call.displayOrder + 1);
    this.#turn = applyToolStart(this.#turn, { ...call, groupId });
  }

  /** A row that a compaction kept stands behind it, but its token count tells of the context before. */
  #isOlderThanCheckpoint({ createdAt }: TranscriptDisplayMessage): boolean {
    // A row without a time, or with the same time, counts as older. With a checkpoint at 10, rows
    // from 5 and 10 lose their summary and one from 11 keeps it.
    return this.#checkpointAt !== undefined && !(createdAt !== undefined && createdAt > this.#checkpointAt);
  }
}

function shownText(content: string): string {
  const { cleanedText } = cleanAssistantText(content);
  if (cleanedText.trim() !== '') return cleanedText;
  // A blank row stays empty, while a row that held only directives gets a stock sentence, so the
  // turn does not seem to lack an answer.
  return content.trim() === '' ? '' : t('be_chatStreamState.emptyAssistantResponse');
}

const userEntry = (row: TranscriptDisplayMessage): UserEntry =>
  definedFields({
    kind: 'user',
    text: row.displayText ?? row.content,
    restored: true,
    createdAt: row.createdAt,
    messageId: row.messageId,
    resumesInterruptedTurn: row.resumesInterruptedTurn,
    injectHint: row.subAgentReport && 'sub-agent',
    subAgentTitle: row.subAgentReport?.title,
  });

/** Also for a row that carries no record of its trigger but still holds the envelope that the trigger came in. */
export function importedTriggerEntry(row: TranscriptDisplayMessage): ImportedTriggerEntry | undefined {
  const kind = 'imported_trigger';
  if (row.importedTrigger) {
    const { sessionId, source, prompt, summary, toolCallCount, importedAt } = row.importedTrigger;
    // An unknown source gives no trigger entry, and the caller then shows the row as a plain user
    // entry.
    if (!stagedOriginForSource(source)) return undefined;
    const clipped = summary.slice(0, STAGED_CARD_SUMMARY_CAP);
    return { kind, sessionId, source, prompt, summary: clipped, toolCallCount, importedAt };
  }
  const card = stagedEnvelopeCard(row.content);
  if (!card?.summary) return undefined;
  const { source, prompt, summary } = card;
  // A row without a created time is dated to the epoch, because the entry needs a date.
  const importedAt = new Date(row.createdAt ?? 0).toISOString();
  return { kind, sessionId: `history-imported-${row.index}`, source, prompt, summary, toolCallCount: 0, importedAt };
}
