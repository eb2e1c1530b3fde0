import { isUserKeyboardOrigin, type UserKeyboardIntentToken } from '../../../shared/chat-origin.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { parseStagedEnvelope } from '../../../shared/staged-origins.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import { type ChatServiceContext, type PersonaPrompt, refusal } from '../../conversation/chat-service/contracts.ts';
import { markMainSessionActivity } from '../../conversation/chat-service/main-session-activity.ts';
import {
  redactOutgoingDisplayText,
  redactOutgoingTurnContent,
} from '../../conversation/chat-service/outgoing-redaction.ts';
import type { ChatAttachment, TurnResult } from '../../conversation/contracts.ts';
import { deferTurnCompletion } from '../../conversation/turn/deferred-completion.ts';
import type { TurnActivityTracker } from '../../conversation/events/turn-activity.ts';
import { runStreamedTurn, type StreamedTurnOptions } from '../../conversation/turn/streamed-turn.ts';
import { personaRecorder } from './persona-of-message.ts';

/** Of a chat that has a turn, changes its history or moves to another session. */
export const BUSY = refusal('streaming-active');

/** Where a turn reports to, and what stops it. */
export interface StreamTransport {
  readonly sink: TurnEventSink;
  readonly abortSignal: AbortSignal;
}

export interface StreamTurn {
  input: string;
  attachments?: ChatAttachment[];
  rolePrompt?: PersonaPrompt;
  displayText?: string;
  resumesInterruptedTurn?: true;
  userKeyboardIntent?: UserKeyboardIntentToken;
}

interface StreamTurnNeeds {
  deps: ChatServiceContext;
  activity: TurnActivityTracker;
  buildGroupSink: (streamId: number) => TurnEventSink;
}

// Turns and changes of history that a window starts in one chat. Null says that the chat is busy: then nothing ran.
export class StreamTurnHelpers {
  readonly #needs: StreamTurnNeeds;

  constructor(needs: StreamTurnNeeds) {
    this.#needs = needs;
  }

  tryStreamTurn<T>(run: (transport: StreamTransport) => Promise<T>): Promise<T> | null {
    const { activity, buildGroupSink } = this.#needs;
    const sink = buildGroupSink(activity.allocateStreamId());
    return activity.tryTrackTurn((abortSignal) => run({ sink: this.deferred(sink), abortSignal }));
  }

  /** For an admitted turn: the window hears of its end once the chat can take the next one. */
  deferred(sink: TurnEventSink): TurnEventSink {
    const completion = deferTurnCompletion(sink);
    completion.publishAfterTurnSettles(this.#needs.activity.onTurnSettled);
    return (event) => completion.sink(event);
  }

  trackSessionMutation<T>(run: () => Promise<T>): Promise<T> | null {
    return this.#needs.activity.trackMutation(run);
  }

  /** What another source staged keeps its origin, whoever sends it again. */
  async runStreamTurn({ sink, abortSignal }: StreamTransport, turn: StreamTurn): Promise<TurnResult> {
    const { deps } = this.#needs;
    const { conversationLoop: loop, settingsService } = deps;
    const { rolePrompt, resumesInterruptedTurn, userKeyboardIntent } = turn;
    const inputOrigin = parseStagedEnvelope(turn.input)?.kind.inputOrigin ?? 'user-keyboard';
    const isTyped = isUserKeyboardOrigin(inputOrigin);
    const { input, attachments } = redactOutgoingTurnContent(settingsService, sink, turn.input, turn.attachments ?? []);
    const displayText =
      turn.displayText === undefined ? undefined : redactOutgoingDisplayText(settingsService, sink, turn.displayText);
    const options: StreamedTurnOptions = {
      abortSignal,
      inputOrigin,
      userKeyboardIntent: isTyped ? userKeyboardIntent : undefined,
      attachments: attachments.length > 0 ? attachments : undefined,
      rolePrompt,
      displayText,
      resumesInterruptedTurn,
      // The user's own words, by which a risky call can be justified. To go on is not among them.
      requestAnchorRawIntent: isTyped && !resumesInterruptedTurn ? (displayText ?? input) : undefined,
    };
    const record = rolePrompt && personaRecorder(loop, rolePrompt.id);
    const report: TurnEventSink = (event) => {
      record?.(event);
      sink(event);
    };
    const result = await runStreamedTurn(loop, input, report, definedFields(options));
    await markMainSessionActivity(deps, input, inputOrigin);
    return result;
  }
}
