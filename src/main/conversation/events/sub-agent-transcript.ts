import {
  applyReasoningDelta,
  applyToolEnd,
  applyToolStart,
  finalizeAssistant,
  finalizeReasoning,
  removeStreamingStatus,
  upsertPermissionReview,
  upsertStreamingText,
} from '../../../shared/chat-stream-state.ts';
import { maskTexts } from '../../../shared/dlp/mask-texts.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { llmStatusText } from '../../../shared/llm-status-text.ts';
import { findLastEntry, type TranscriptEntries } from '../../../shared/transcript-entries.ts';
import type { ModelStatus } from '../../../shared/turn-event.ts';
import type { AssistantRoundReport } from '../contracts.ts';
import type { ToolCallMeta, ToolPermissionReview } from '../tool-ports.ts';

type Mask = (text: string) => string;

/**
 * What a sub-agent does, as a transcript, while it runs. Its methods take what the turn callbacks of the same names
 * report. The transcript reaches windows and other agents, so every text is masked before it is kept.
 */
export class SubAgentTranscriptAccumulator {
  readonly #mask: Mask;
  #entries: TranscriptEntries = [];
  #reasoning = '';

  constructor(mask: Mask) {
    this.#mask = mask;
  }

  onToolStart(name: string, input: unknown, meta: ToolCallMeta): void {
    const start = { ...meta, name, input: maskTexts(input, this.#mask) };
    this.#entries = applyToolStart(removeStreamingStatus(this.#entries), start);
  }

  onToolEnd(
    _name: string,
    result: string,
    isError: boolean,
    meta: ToolCallMeta,
    uiPayload: unknown,
    durationMs: number,
  ): void {
    this.#entries = applyToolEnd(removeStreamingStatus(this.#entries), {
      ...meta,
      executionPlan: maskTexts(meta.executionPlan, this.#mask),
      result: this.#mask(result),
      isError,
      uiPayload: this.#maskTitle(uiPayload),
      durationMs,
    });
  }

  #maskTitle(payload: unknown): unknown {
    if (!isRecord(payload) || typeof payload.title !== 'string') return payload ?? undefined;
    return { ...payload, title: this.#mask(payload.title) };
  }

  onPermissionReview(review: ToolPermissionReview): void {
    const reason = review.reason && this.#mask(review.reason);
    this.#entries = upsertPermissionReview(removeStreamingStatus(this.#entries), { ...review, reason });
  }

  /**
   * A secret can be split across deltas, so only the whole reasoning can be masked. That is done when somebody looks, or
   * a long thought would be searched anew for each of its words.
   */
  onReasoningDelta(text: string): void {
    if (text === '') return;
    this.#reasoning += text;
    const shown = this.#streamingReasoning()?.entry.text;
    this.#entries = applyReasoningDelta(this.#entries, shown || this.#mask(this.#reasoning));
  }

  #streamingReasoning() {
    return findLastEntry(this.#entries, 'reasoning', (entry) => entry.streaming);
  }

  #replaceReasoning(text: string): void {
    const found = this.#streamingReasoning();
    if (!found || text === '' || found.entry.text === text) return;
    this.#entries = this.#entries.with(found.at, { ...found.entry, text });
  }

  /** Answers whether the transcript changed. */
  onLlmStatus(status: ModelStatus): boolean {
    return this.#replace(upsertStreamingText(this.#entries, llmStatusText(status), 'status'));
  }

  onAssistantRound(round: Pick<AssistantRoundReport, 'thought' | 'text' | 'stopReason' | 'hasToolCalls'>): void {
    const thought = this.#mask(round.thought || this.#reasoning);
    const text = this.#mask(round.text);
    this.#reasoning = '';
    this.#entries = removeStreamingStatus(this.#entries);
    this.#replaceReasoning(thought);
    this.#entries = finalizeReasoning(this.#entries, thought);
    if (text === '') return;
    const phase = round.stopReason === 'end_turn' && !round.hasToolCalls ? 'final' : 'work';
    this.#entries = finalizeAssistant(upsertStreamingText(this.#entries, text), text, { overrideText: text, phase });
  }

  /** The turn is over. Answers whether the transcript changed. */
  finish(): boolean {
    return this.#replace(removeStreamingStatus(this.#entries));
  }

  snapshot(): TranscriptEntries {
    if (this.#reasoning) this.#replaceReasoning(this.#mask(this.#reasoning));
    return this.#entries;
  }

  #replace(next: TranscriptEntries): boolean {
    const isChanged = next !== this.#entries;
    this.#entries = next;
    return isChanged;
  }
}
