/*
 * Takes a message from the first check to the result of its turn. Authority and payload are
 * checked before a stream is opened; then a tracked turn prepares the message, streams it,
 * acknowledges the sub-agent reports it carried and marks the main session. Code at any depth
 * refuses by throwing `SendRefusedError`, which is turned into an answer in one place, while other
 * errors reach the caller. Preparation checks again after its waits whether the message may still
 * go on.
 */
import { isUserKeyboardOrigin, mintUserKeyboardIntent } from '../../../shared/chat-origin.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRemoteControllerAuthorityCurrent } from '../../../shared/remote-controller.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import type { ChatAttachment, TurnResult } from '../contracts.ts';
import { deferTurnCompletion } from '../turn/deferred-completion.ts';
import { expandCustomCommand } from '../slash-commands/custom-commands.ts';
import { runStreamedTurn, type StreamedTurnOptions } from '../turn/streamed-turn.ts';
import { normalizeAttachments } from './attachments.ts';
import { type ChatServiceContext, refusal, type SendAnswer, type SendContext } from './contracts.ts';
import { expandFileReferences } from './expand-file-references.ts';
import { markingMainSession, markMainSessionActivity } from './main-session-activity.ts';
import { redactOutgoingDisplayText, redactOutgoingTurnContent } from './outgoing-redaction.ts';
import { lookupPersonaPrompt } from './persona-prompt.ts';
import { type ChatSendPayload, validateChatSendPayload } from './send-payload.ts';
import { acknowledgeSubAgentMailbox, type MailboxDelivery, peekSubAgentMailbox } from './sub-agent-mailbox.ts';

/** What the sender gets as an answer; everything else that is thrown is a failure of the send. */
class SendRefusedError extends CodedError {}

/**
 * The answer when a stop comes before the turn has begun, so there is neither text nor a tool call
 * to report.
 */
const INTERRUPTED: TurnResult = { text: '', toolCalls: [], route: 'default', stopReason: 'interrupted' };

/** Carries one message of a user into a turn, wherever it comes from. */
export async function sendChatUtterance(
  deps: ChatServiceContext,
  value: unknown,
  context: SendContext,
): Promise<SendAnswer> {
  try {
    requireAuthority(context);
    // Read before the first wait, so that it names the conversation the sender had open.
    // `prepareTurn` compares it with the current one later.
    const sessionId = deps.conversationLoop.getSessionId();
    const validated = validateChatSendPayload(value);
    if (!validated.ok) return validated;
    const { payload } = validated;
    const { pluginPromptId, input, sendRequestId } = payload;
    // The payload has this id only for the origin `plugin-prompt-emitted`; other messages skip the
    // lookup and get no scope.
    const turnScopedPluginIds =
      pluginPromptId === undefined ? undefined : await deps.personaPromptStore?.pluginScopeOf?.(pluginPromptId, input);
    const attachments = normalizeAttachments(payload.attachments);
    // Opened only now, so a refused payload leaves no stream behind that would need an end.
    const sink = context.createStreamEventSink(context.allocateStreamId(), sendRequestId);
    const message: Message = { payload, attachments, sessionId, turnScopedPluginIds };
    return await context.trackStreamTurn((turnSignal) => {
      // The completion event is held back until the turn has settled. A listener that sends the
      // next message on hearing it would otherwise meet a turn that is still active.
      const completion = deferTurnCompletion(sink);
      completion.publishAfterTurnSettles(context.onTurnSettled);
      // Either side can stop the message: the tracked turn or the caller's own signal.
      const signal = context.abortSignal ? AbortSignal.any([turnSignal, context.abortSignal]) : turnSignal;
      return runAdmitted(deps, message, context, (event) => completion.sink(event), signal);
    });
  } catch (error) {
    if (error instanceof SendRefusedError) return refusal(error.code);
    throw error;
  }
}

interface Message {
  payload: ChatSendPayload;
  attachments: ChatAttachment[];
  /** The conversation that the message was written in. */
  sessionId: string;
  turnScopedPluginIds?: readonly string[];
}

function requireAuthority({ remoteControllerAuthority }: SendContext): void {
  if (!isRemoteControllerAuthorityCurrent(remoteControllerAuthority)) {
    throw new SendRefusedError('remote-controller-revoked');
  }
}

async function runAdmitted(
  deps: ChatServiceContext,
  message: Message,
  context: SendContext,
  sink: TurnEventSink,
  signal: AbortSignal,
): Promise<TurnResult> {
  let prepared: PreparedTurn;
  try {
    prepared = await prepareTurn(deps, message, context, sink, signal);
  } catch (error) {
    // Once the signal is aborted, an error from preparation counts as the stop, whatever it was. A
    // refusal is still passed on, since the sender has to learn its code.
    if (!signal.aborted || error instanceof SendRefusedError) throw error;
    sink({ kind: 'turn.completed' }); // the window waits for the end of what it began
    return INTERRUPTED;
  }
  const { input, options, delivery } = prepared;
  const { inputOrigin } = message.payload;
  const report = markingMainSession(deps, input, inputOrigin, sink);
  const result = await runStreamedTurn(deps.conversationLoop, input, report, options);
  // Comes after the turn and gets its result, because the reports of an interrupted turn must stay
  // in the mailbox. If the turn throws, this line is not reached and they stay as well.
  await acknowledgeSubAgentMailbox(deps, delivery, result);
  await markMainSessionActivity(deps, input, inputOrigin);
  return result;
}

interface PreparedTurn {
  input: string;
  options: StreamedTurnOptions;
  delivery: MailboxDelivery | null;
}

/** Each step may wait, and each time the user may have stopped the message or its sender may have lost their standing. */
async function prepareTurn(
  deps: ChatServiceContext,
  { payload, attachments, sessionId, turnScopedPluginIds }: Message,
  context: SendContext,
  sink: TurnEventSink,
  abortSignal: AbortSignal,
): Promise<PreparedTurn> {
  const { conversationLoop: loop, settingsService } = deps;
  const { inputOrigin, userActivation } = payload;
  const { remoteControllerAuthority } = context;
  // Run after a wait. The stop is tested first, so a message that was stopped and whose sender
  // also lost authority ends as interrupted, not as refused.
  const requireCurrent = () => {
    abortSignal.throwIfAborted();
    requireAuthority(context);
  };

  abortSignal.throwIfAborted();
  const persona = await lookupPersonaPrompt(deps.personaPromptStore, payload.personaPromptId);
  requireCurrent();
  // Stands before the persona's own error: if the conversation has changed, that is the answer,
  // even when the persona was not found either.
  if (loop.getSessionId() !== sessionId) throw new SendRefusedError('session-mismatch');
  if (!persona.ok) throw new SendRefusedError(persona.error);

  // A queued message leaves a trace with its length but not its words: `Hello` is logged as
  // `len=5`.
  if (inputOrigin === 'queue-auto') {
    const input = `chat:utterance:queue-auto:start:len=${payload.input.length}`;
    deps.auditLogger?.log({ timestamp: new Date().toISOString(), sessionId, type: 'info', input });
  }
  // Only the user's own words, typed or queued, bring sub-agent reports along and may call a
  // project's command. From other origins a text such as `/review` stays as it is.
  const isUsersOwn = isUserKeyboardOrigin(inputOrigin) || inputOrigin === 'queue-auto';
  const delivery = isUsersOwn ? await peekSubAgentMailbox(deps) : null;
  requireCurrent();
  const expanded = await expandFileReferences(loop, payload.input, inputOrigin, attachments, abortSignal);
  const prompt = isUsersOwn
    ? await expandCustomCommand(expanded.input, { projectRoot: loop.getSessionExecutionCwd() })
    : undefined;
  requireCurrent();

  // For a project command the user sees what was typed, `/review the parser`, while the model gets
  // the expanded prompt.
  const shown = prompt === undefined ? expanded.displayText : payload.input;
  // Redaction follows the expansion, so that text brought in by files and commands goes through it
  // too.
  const redacted = redactOutgoingTurnContent(settingsService, sink, prompt ?? expanded.input, attachments);
  const displayText = shown === undefined ? undefined : redactOutgoingDisplayText(settingsService, sink, shown);
  // Vouched for by a keyboard gesture or by a remote controller. A queued message without such a
  // controller gets no anchor. The anchor takes the redacted text, never the raw one.
  const isWitnessed = (isUserKeyboardOrigin(inputOrigin) && userActivation) || remoteControllerAuthority;
  const options: StreamedTurnOptions = {
    inputOrigin,
    userKeyboardIntent: mintUserKeyboardIntent({ inputOrigin, userActivation }),
    attachments: redacted.attachments,
    displayText,
    // What the user wrote, which the model gets to see again when it has to justify a call.
    requestAnchorRawIntent: isWitnessed ? (displayText ?? redacted.input) : undefined,
    rolePrompt: persona.rolePrompt,
    turnScopedPluginIds: turnScopedPluginIds?.length ? turnScopedPluginIds : undefined,
    remoteControllerAuthority,
    abortSignal,
    ...(delivery && {
      initialGuidance: delivery.initialGuidance,
      initialGuidanceDisplayText: delivery.displayText,
      approvalReasonPrefix: delivery.approvalReasonPrefix,
      subAgentReport: delivery.childTitle === undefined ? {} : { title: delivery.childTitle },
    }),
  };
  return { input: redacted.input, options: definedFields(options), delivery };
}
