/*
 * Turns each stream frame of a running turn into the next transcript entries, without changing the
 * view it was given. Text and thought pieces are gathered in the round, because the entry helpers
 * are handed the whole text so far. `assistant_round` closes a round into a finished entry, and
 * after a final one later text, thoughts and status are ignored. `done` and `error` close what is
 * left and start over with `NEW_TURN`, so the next turn must begin from the view returned here.
 */
import { t } from '../../../../i18n/runtime.ts';
import type { ChatStreamFrame } from '../../../../shared/chat-stream-frame.ts';
import {
  applyReasoningDelta,
  applyTerminalError,
  applyToolStreamFrame,
  finalizeAssistant,
  finalizeReasoning,
  isToolStreamFrame,
  removeStreamingStatus,
  upsertStreamingText,
} from '../../../../shared/chat-stream-state.ts';
import { llmStatusText } from '../../../../shared/llm-status-text.ts';
import { cleanAssistantText } from '../../../../shared/output-directives.ts';
import { stripSuggestedReplies } from '../../../../shared/suggested-replies.ts';
import type { TranscriptEntries } from '../../../../shared/transcript-entries.ts';

/** What a running turn has said since its last round ended. Frames carry pieces, the transcript wants the whole. */
export interface TurnRound {
  readonly text: string;
  readonly thought: string;
  /** The round that ends the turn is closed: what still comes belongs to nothing. */
  readonly finalClosed: boolean;
}

export const NEW_TURN: TurnRound = Object.freeze({ text: '', thought: '', finalClosed: false });

export interface TurnView {
  readonly entries: TranscriptEntries;
  readonly round: TurnRound;
}

/** What one frame of a turn changes, for the main chat and the side chat alike. */
export function applyTurnFrame(view: TurnView, frame: ChatStreamFrame): TurnView {
  const { entries, round } = view;
  // Tool frames touch only the entries. They are handled before the switch and are applied even
  // when the final round is closed.
  if (isToolStreamFrame(frame)) return { round, entries: applyToolStreamFrame(entries, frame) };
  switch (frame.type) {
    case 'llm_status':
      if (round.finalClosed) return view;
      return { round, entries: upsertStreamingText(entries, llmStatusText(frame), 'status') };
    case 'text_delta': {
      // Returning the same object tells the caller that nothing changed.
      if (round.finalClosed || frame.text === '') return view;
      // After `Good ` the piece `day` makes `Good day`, and that whole text is handed over, not
      // the piece.
      const text = round.text + frame.text;
      return { round: { ...round, text }, entries: upsertStreamingText(entries, text) };
    }
    case 'reasoning_delta': {
      if (round.finalClosed || frame.text === '') return view;
      const thought = round.thought + frame.text;
      return { round: { ...round, thought }, entries: applyReasoningDelta(entries, thought) };
    }
    case 'assistant_round': {
      const phase = frame.hasToolCalls ? 'work' : 'final'; // also an answer that ran into the length limit
      // The gathered text is dropped but `finalClosed` stays set until `done` or `error`. The
      // frame's own text and thought win over the gathered ones, even when they are empty strings,
      // because `??` falls back only on null or undefined.
      return {
        round: { ...NEW_TURN, finalClosed: round.finalClosed || phase === 'final' },
        entries: round.finalClosed
          ? entries
          : closeRound(entries, frame.thought ?? round.thought, frame.text ?? round.text, {
              phase,
              messageId: frame.messageId,
            }),
      };
    }
    case 'compact_failed':
      return { round, entries: [...entries, { kind: 'system', text: t('useChatState.autoCompactFailed') }] };
    case 'save_failed':
      return { round, entries: [...entries, { kind: 'system', text: t('useChatState.notSaved') }] };
    case 'error': {
      const message = frame.error || t('useChatState.unknownError');
      // What was said before stays, and the reason stands below it.
      const said = round.text === '' ? entries : closeRound(entries, round.thought, round.text);
      // If there was text, `closeRound` has already placed the thought, and passing it again would
      // hand it over twice. Without text it goes along with the error.
      const thought = round.text === '' ? round.thought : '';
      return { round: NEW_TURN, entries: applyTerminalError(said, message, thought, frame.systemNotice) };
    }
    case 'done': {
      // True when the stream ends without a closing `assistant_round`, also if only a thought
      // arrived. After a final round there is nothing left, and just the status line is removed.
      const hasRest = !round.finalClosed && (round.text !== '' || round.thought !== '');
      return {
        round: NEW_TURN,
        entries: hasRest ? closeRound(entries, round.thought, round.text) : removeStreamingStatus(entries),
      };
    }
    default:
      return view;
  }
}

function closeRound(
  entries: TranscriptEntries,
  thought: string,
  text: string,
  answer: { phase?: 'work' | 'final'; messageId?: string } = {},
): TranscriptEntries {
  // Both the visible text and `overrideText` get the cleaned version, so directives and suggested
  // replies stay out of the finished entry.
  const overrideText = stripSuggestedReplies(cleanAssistantText(text).cleanedText);
  return finalizeAssistant(finalizeReasoning(entries, thought), overrideText, { ...answer, overrideText });
}
