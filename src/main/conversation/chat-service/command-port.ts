/*
 * Carries commands from windows and remote surfaces into one conversation. Each command comes with
 * an actor, whose shape is checked first. A message then has its payload cut down to what that
 * actor may say, and goes on with the actor's authority and abort signals; a cancel reaches only
 * turns registered under the same actor id. Submitting differs from executing in that it claims
 * the running turn up front and can register an id by which the sender cancels later.
 */
import type { InputOrigin } from '../../../shared/chat-origin.ts';
import { isRecord } from '../../../shared/is-record.ts';
import {
  bindRemoteControllerToSession,
  isRemoteControllerAuthorityCurrent,
} from '../../../shared/remote-controller.ts';
import type { PublicTurn } from '../events/public-turns.ts';
import type { ConversationSurfaceRuntime } from '../events/surface-runtime.ts';
import { createTimelineTurnSink, streamTurnId } from '../events/turn-sink.ts';
import { type ChatServiceContext, type Refusal, refusal, type SendAnswer, type SendContext } from './contracts.ts';
import {
  assertConversationActor,
  type ConversationActor,
  isActorCurrent,
  remoteControllerAuthorityOf,
} from './conversation-actors.ts';
import { sendChatUtterance } from './send-utterance.ts';

export interface MessageSendCommand {
  kind: 'message.send';
  payload: unknown;
  /** The sender wants to be able to cancel the turn by this id. */
  publicTurn?: Pick<PublicTurn, 'turnId' | 'abortController'>;
}

export type ConversationCommand = MessageSendCommand | { kind: 'turn.cancel-own'; turnId: unknown };

export type CommandAnswer = SendAnswer | { ok: true; cancelled: true };

/**
 * The turn id is there when one was registered, which takes an actor with a remote authority and a
 * command with a public turn.
 */
export interface SubmittedCommand {
  readonly completion: Promise<CommandAnswer>;
  readonly publicTurnId?: string;
}

/** The one entry through which windows and remote surfaces command a conversation. */
export interface ConversationCommandPort {
  execute(actor: ConversationActor, command: ConversationCommand): Promise<CommandAnswer>;
  /** Nothing when the command is not taken. Otherwise it runs already. */
  submit(actor: ConversationActor, command: ConversationCommand): SubmittedCommand | null;
  /** For whoever changes pairings: a turn whose owner lost theirs ends. */
  revalidatePublicTurns(): void;
}

/** The user at this machine is not among them: their windows stop turns by themselves. */
const ORIGIN_OF: Readonly<Record<Exclude<ConversationActor['kind'], 'desktop-owner'>, InputOrigin>> = {
  'external-surface': 'surface-user',
  'tailnet-controller': 'tailnet-surface',
  'platform-bridge': 'platform-bridge',
};

/** Whoever is not at this machine cannot claim its keyboard, nor speak for a plugin or as a persona. */
function payloadOf(actor: ConversationActor, payload: unknown): unknown {
  // A payload that is no record goes on as it is, for the sending code to deal with.
  if (actor.kind === 'desktop-owner' || !isRecord(payload)) return payload;
  // Names what may pass, so any other field is dropped. A device that sends input "Hello",
  // inputOrigin "user-keyboard" and userActivation true ends up with "Hello" and the origin
  // "tailnet-surface".
  const { input, attachments, sendRequestId } = payload;
  return { input, attachments, sendRequestId, inputOrigin: ORIGIN_OF[actor.kind] };
}

export function createConversationCommandPort(
  deps: ChatServiceContext,
  { activity, timeline, turns }: ConversationSurfaceRuntime,
): ConversationCommandPort {
  const context: SendContext = {
    // The session id is read when a sink is made, not when the port is, because the loop can load
    // another session in between.
    createStreamEventSink: (streamId, sendRequestId) =>
      createTimelineTurnSink(timeline, {
        conversationId: deps.conversationLoop.getSessionId(),
        turnId: streamTurnId(streamId),
        sendRequestId,
      }),
    allocateStreamId: () => activity.allocateStreamId(),
    trackStreamTurn: (run) => activity.trackTurn(run),
    onTurnSettled: activity.onTurnSettled,
  };

  async function send(actor: ConversationActor, command: MessageSendCommand, own: SendContext): Promise<SendAnswer> {
    const authority = remoteControllerAuthorityOf(actor);
    // Checked at the moment of sending, since a pairing can end after its actor was made. The
    // answer is a refusal, not an exception.
    if (!isRemoteControllerAuthorityCurrent(authority)) return refusal('remote-controller-revoked');
    // Whichever signal fires first ends the turn: that of the tracked turn or the sender's own.
    // Missing ones are filtered out, as AbortSignal.any takes no undefined.
    const signals = [own.abortSignal, publicTurnOf(actor, command)?.abortController.signal].filter(
      (signal) => signal !== undefined,
    );
    return sendChatUtterance(deps, payloadOf(actor, command.payload), {
      ...own,
      ...(signals.length > 0 && { abortSignal: AbortSignal.any(signals) }),
      ...(authority && {
        remoteControllerAuthority: bindRemoteControllerToSession(authority, deps.conversationLoop.getSessionId()),
      }),
    });
  }

  function cancelOwn(actor: ConversationActor, turnId: unknown): Refusal | { ok: true; cancelled: true } {
    // An actor without a remote authority has no owner id and so cannot cancel here. A turn id of
    // the wrong type, an unknown turn and somebody else's turn all get the same refusal.
    const ownerId = remoteControllerAuthorityOf(actor)?.actorId;
    const isCancelled =
      ownerId !== undefined && typeof turnId === 'string' && turns.cancelOwned(ownerId, turnId) === 'cancel-requested';
    return isCancelled ? { ok: true, cancelled: true } : refusal('turn-not-found');
  }

  return {
    async execute(actor, command) {
      // An unsupported actor makes this promise reject, whereas submit, which is not async, throws
      // at once.
      assertConversationActor(actor);
      return command.kind === 'message.send' ? send(actor, command, context) : cancelOwn(actor, command.turnId);
    },

    submit(actor, command) {
      assertConversationActor(actor);
      if (command.kind !== 'message.send') return null;
      const publicTurn = publicTurnOf(actor, command);
      // Three outcomes: undefined when no public turn is wanted, null when the registry refuses
      // it, otherwise a registration that has to be completed once.
      const registration = publicTurn && turns.register(publicTurn);
      if (registration === null) return null;
      // The turn is tracked from here on. The send therefore gets a tracker that simply runs with
      // the same signal, instead of claiming the turn a second time.
      const completion = activity.tryTrackTurn((abortSignal) =>
        send(actor, command, { ...context, abortSignal, trackStreamTurn: (run) => run(abortSignal) }),
      );
      if (!completion) {
        // Another turn is running. Without this release the id would stay taken by a turn that
        // never began.
        registration?.complete();
        return null;
      }
      const over = () => registration?.complete();
      completion.then(over, over); // a failure is the caller's, who holds the same promise
      return Object.freeze({ completion, ...(publicTurn && { publicTurnId: publicTurn.turnId }) });
    },

    revalidatePublicTurns: () => turns.invalidateStale(),
  };
}

function publicTurnOf(actor: ConversationActor, { publicTurn }: MessageSendCommand): PublicTurn | undefined {
  const ownerId = remoteControllerAuthorityOf(actor)?.actorId;
  if (!publicTurn || ownerId === undefined) return undefined;
  // Asks about the actor anew on every call, so that a pairing lost after registration is noticed
  // when stale turns are looked for.
  return { ...publicTurn, actorId: ownerId, isCurrent: () => isActorCurrent(actor) };
}
