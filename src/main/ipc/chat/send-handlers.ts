/*
 * Answers the requests by which a window sends a message, adds guidance to the work under way, or
 * stops it. A plain send goes straight to the command port of the chat. One that interrupts a turn
 * first stops the work and then waits until the activity tracker reports that a turn has settled.
 * While it waits, the entry holds `giveBackWaiting`, through which the send can be answered as
 * interrupted instead. Guidance is checked, wrapped if an app emitted it, and redacted before it
 * enters the queue of the loop.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { USER_KEYBOARD_REQUIRED } from '../../../shared/chat-origin.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { formatStagedEnvelope, parseStagedEnvelope, STAGED_ORIGINS } from '../../../shared/staged-origins.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import { DESKTOP_OWNER } from '../../conversation/chat-service/conversation-actors.ts';
import { redactOutgoingTurnContent } from '../../conversation/chat-service/outgoing-redaction.ts';
import { validateChatSendPayload } from '../../conversation/chat-service/send-payload.ts';
import type { ChatDomainContext } from './chat-context.ts';
import { type ChatGroupEntry, type ChatGroupRegistry, stopWork } from './chat-groups.ts';
import { personaRecorder } from './persona-of-message.ts';
import { BUSY } from './stream-turns.ts';

const { chat } = CHANNELS;

type SendAnswer = { ok: true; [field: string]: unknown } | IpcFailure;

export function registerSendHandlers({ handle }: Pick<ChatDomainContext, 'handle'>, groups: ChatGroupRegistry): void {
  handle(chat.send, {}, async (sender, request, groupId) => {
    const entry = groups.resolveChatGroup(groupId, sender.contents, { takesOver: true });
    const interrupts = isRecord(request) && request.interrupt === true;
    // With no active turn there is nothing to interrupt: the flag is then ignored and the message
    // takes the normal way, without the check of `userActivation` below.
    if (!interrupts || !entry.surfaceRuntime.activity.activeTurn()) return sendMessage(entry, request);
    if (request.userActivation !== true) return USER_KEYBOARD_REQUIRED;
    const validated = validateChatSendPayload(request);
    return validated.ok ? sendAfterRunningTurn(entry, request) : validated; // what is refused stops nothing
  });

  handle(chat.guide, {}, (sender, input, groupId, origin) => {
    const { loop, deps, buildGroupSink } = groups.resolveChatGroup(groupId, sender.contents);
    if (typeof input !== 'string' || !isRecord(origin)) return refusal('invalid-input');
    // An envelope is built here from `origin` alone. Text that already parses as one would bring a
    // second origin, which might contradict the first.
    if (parseStagedEnvelope(input)) return refusal('origin-envelope-mismatch');
    const appSource = origin.inputOrigin === 'app-emitted' ? origin.appSource : undefined;
    const kind = STAGED_ORIGINS['app-emitted'];
    if (origin.inputOrigin === 'app-emitted' && !isAppSource(appSource)) return refusal(kind.missingEnvelopeError);
    // Blank words stay unwrapped, so that the queue gets them as blank and not as an envelope
    // around nothing.
    const words = isAppSource(appSource) && input.trim() !== '' ? formatStagedEnvelope(kind, input, appSource) : input;
    const { input: text } = redactOutgoingTurnContent(deps.settingsService, buildGroupSink(), words, []);
    const disposition = loop.enqueueGuidance(text, {
      displayText: input, // the queue of the window knows its messages by their text
      ...(isAppSource(appSource) && { source: { kind: 'app', title: appSource } }),
    });
    // Whatever disposition is not 'queued' serves as the error code of the refusal.
    return disposition === 'queued' ? { ok: true } : refusal(disposition);
  });

  handle(chat.abort, {}, (sender, groupId) => {
    const entry = groups.resolveChatGroup(groupId, sender.contents);
    // Not awaited: the window gets its answer once the stop is requested, not once the work has
    // ended.
    void stopWork(entry, new Error('the user stopped the turn'));
    return { ok: true };
  });
}

const isAppSource = (value: unknown): value is string =>
  typeof value === 'string' && STAGED_ORIGINS['app-emitted'].sourcePattern.test(value);

async function sendMessage(entry: ChatGroupEntry, request: unknown): Promise<SendAnswer> {
  const { loop, commandPort, surfaceRuntime } = entry;
  const { personaPromptId, sendRequestId }: Record<string, unknown> = isRecord(request) ? request : {};
  const persona = typeof personaPromptId === 'string' && personaRecorder(loop, personaPromptId, sendRequestId);
  // Subscribed before the command runs, so that the recorder misses no event of this send, and
  // released in `finally` whether the send succeeds, is refused or throws.
  const recording = persona && surfaceRuntime.timeline.subscribe(({ event }) => persona(event));
  try {
    const answer = await commandPort.execute(DESKTOP_OWNER, { kind: 'message.send', payload: request });
    return 'error' in answer ? answer : { ...answer, ok: true };
  } catch (error) {
    // A busy chat can also show itself by a thrown error. It is turned into the usual refusal,
    // while other errors go on to the caller.
    if (error instanceof CodedError && error.code === BUSY.error) return BUSY;
    throw error;
  } finally {
    if (recording) recording.unsubscribe();
  }
}

/** Takes the chat in the moment in which it is free, before anything else can. A stop until then is meant for it too. */
function sendAfterRunningTurn(entry: ChatGroupEntry, request: unknown): Promise<SendAnswer> {
  void stopWork(entry, new Error('the user sent another message'));
  return new Promise((resolve) => {
    const answer = (answered: SendAnswer | Promise<SendAnswer>) => {
      stopWaiting();
      entry.giveBackWaiting = undefined;
      resolve(answered);
    };
    // Both ways out go through `answer`, which ends the subscription and clears the field first. A
    // send that was given back is therefore not sent after all when the turn settles later.
    const stopWaiting = entry.surfaceRuntime.activity.onTurnSettled(() => answer(sendMessage(entry, request)));
    entry.giveBackWaiting = () => answer({ ok: true, stopReason: 'interrupted' });
  });
}
