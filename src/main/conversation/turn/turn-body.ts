/*
 * Carries one user input through a whole turn: commands and hooks first, then the history row and
 * turn state, the query loop, and at last saving and reporting. runTurnBody settles what can end
 * the turn early before it opens the journal; startTurn and converse then run between the
 * journal's begin and end. The Turn object made by startTurn is shared by the later steps, which
 * read the usage, tool calls and taint gathered in it. The session epoch tells whether the history
 * still belongs to this turn when it is time to save.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import type { UserMessage } from '../../../shared/chat-message.ts';
import { isChatSendInputOrigin } from '../../../shared/chat-origin.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { TurnInputOrigin } from '../../../shared/turn-event.ts';
import type { TurnSummary } from '../../../shared/turn-summary.ts';
import { createLogger } from '../../logging/logger.ts';
import { registerRunUsageSource, reportRunSessionId } from '../../models/usage.ts';
import { runWithAgentObservationTurn } from '../agent-observation.ts';
import type { PostTurnInput, TurnCallbacks, TurnJournalPort, TurnResult, TurnRunOptions } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { appendGuidance, noteOtherPrincipal } from './guidance.ts';
import { runWithHostTerminalTurn } from './host-terminal-turn.ts';
import { askPromptHooks } from './prompt-hooks.ts';
import { type QueryEnd, runQueryLoop } from './query-loop.ts';
import { toolExposure } from '../tool-offer/tool-scope.ts';
import type { Turn } from './turn-state.ts';
import { type ToolSpans, traceTurn } from './turn-trace.ts';
import { TurnUsage } from './turn-usage.ts';

const log = createLogger('conversation');

/** The turn came to no answer. Its callbacks have heard why; whoever has none reads it here. */
class TurnFailedError extends CodedError {}

/**
 * The order of the early exits matters: an aborted turn announces nothing, a command returns
 * before hooks and journal, and a denied prompt is turned away before it becomes a history row.
 */
export function runTurnBody(
  loop: ConversationLoop,
  input: string,
  callbacks: TurnCallbacks,
  signal: AbortSignal,
  options: TurnRunOptions,
): Promise<TurnResult> {
  const { inputOrigin } = options;
  const sessionId = options.sessionIdOverride ?? loop.sessionId;
  const turnId = randomUUID();
  const userMessageId = randomUUID();
  return traceTurn(loop.tracer, { sessionId, turnId, inputOrigin }, async (spans) => {
    if (signal.aborted) return interruptedBeforeStart;
    // The id given here is also the messageId of the row that startTurn appends, so the message
    // that was announced and the stored one can be matched.
    callbacks.onUserMessage?.(options.displayText ?? input, userMessageId);
    // A command may leave this session or shorten it: no journal may be open on its history, and nothing is saved after.
    const command = slashCommandOf(input, inputOrigin);
    if (command) return loop.handleSlashCommand(command.name, command.args, inputOrigin, callbacks, userMessageId);

    if (loop.sessionStartFiredFor !== sessionId) {
      // Set before the event is fired, so the next turn of this session does not fire it again;
      // another session id does. The event is not awaited, and the turn goes on meanwhile.
      loop.sessionStartFiredFor = sessionId;
      void loop.fireLifecycleEvent('SessionStart', { sessionSource: loop.sessionSource }, sessionId);
    }
    const { decision, reason = '' } = await askPromptHooks(loop, sessionId, input, options);
    if (decision === 'deny') {
      const message = t('be_conversationLoop.promptDenied', { reason });
      callbacks.onError?.(message);
      throw new TurnFailedError('prompt-denied', message);
    }
    // Asked again because the turn may have been aborted while the hooks were running.
    if (signal.aborted) return interruptedBeforeStart;

    const journal = loop.deps.createTurnJournal?.(sessionId, loop.history);
    // Stands outside the try: a begin that fails is not followed by an end. After it, end runs
    // even if startTurn or converse throws.
    await journal?.begin();
    try {
      const ids = { sessionId, turnId, userMessageId };
      return await converse(await startTurn(loop, input, callbacks, signal, options, ids, spans, journal));
    } finally {
      await journal?.end();
    }
  });
}

const interruptedBeforeStart: TurnResult = { text: '', toolCalls: [], route: 'general', stopReason: 'interrupted' };

/** What other agents and the host itself send is text, whatever it begins with. */
function slashCommandOf(
  input: string,
  inputOrigin: TurnInputOrigin | undefined,
): { name: string; args: string } | undefined {
  // The name must be followed by white space or the end of the input. "/compact keep names " gives
  // the name compact and the arguments "keep names", while "/usr/bin" does not match because a
  // slash follows the first word.
  const [, name, args = ''] = /^\s*\/([a-z][\w-]*)(?:\s+([\s\S]*))?$/i.exec(input) ?? [];
  return name !== undefined && isChatSendInputOrigin(inputOrigin) ? { name, args: args.trimEnd() } : undefined;
}

/**
 * Appends the user's row first, so the context and the tool scope are worked out with the input
 * already in the history. Guidance comes last because appendGuidance needs the finished Turn.
 */
async function startTurn(
  loop: ConversationLoop,
  input: string,
  callbacks: TurnCallbacks,
  signal: AbortSignal,
  options: TurnRunOptions,
  ids: Pick<Turn, 'sessionId' | 'turnId' | 'userMessageId'>,
  spans: ToolSpans,
  journal: TurnJournalPort | undefined,
): Promise<Turn> {
  const { deps, history } = loop;
  const { inputOrigin, requestAnchorRawIntent: rawIntent, initialGuidance } = options;
  const { sessionId, userMessageId } = ids;
  history.append(userRow(input, userMessageId, options));
  // Only what came from the keyboard is noted as a quote of the user. The raw intent is preferred
  // to the input, which may have been expanded with other text.
  if (inputOrigin === 'user-keyboard') history.noteUserQuote(rawIntent ?? input);

  const record = { recorded: new Set<string>(), sessionId, anchorMessageId: userMessageId };
  const turnContext = await loop.buildTurnContext(input, { turnSource: options.originSource, record });
  const scope = loop.resolveToolScope(input, { turnScopedPluginIds: options.turnScopedPluginIds });
  // The turn starts tainted if it has an attachment other than an image, or if the display text
  // differs from the input. The anchor stays null without a raw intent or an origin, and its tool
  // batches then get no rationale runtime.
  const turn: Turn = {
    loop,
    ...ids,
    input,
    options,
    callbacks,
    signal,
    spans,
    journal,
    turnContext,
    usage: new TurnUsage(),
    toolCalls: [],
    scope,
    toolSchemas: loop.rebuildToolSchemas(scope),
    promotedToolNames: [],
    droppedTools: new Set(),
    pluginExpansions: 0,
    toolSearches: 0,
    approvalReasonPrefix: options.approvalReasonPrefix,
    taint: bringsForeignText(input, options) ? 'external-content' : 'none',
    requestAnchor:
      rawIntent === undefined || !inputOrigin
        ? null
        : (deps.rationaleContracts?.createRequestAnchor({
            inputOrigin,
            sessionId,
            turnId: ids.turnId,
            inputMessageId: userMessageId,
            rawIntent,
          }) ?? null),
    rationaleRuntime: undefined,
    attachedInstructions: new Map(),
    quietRounds: 0,
    imagesRefused: false,
  };
  // The source is a function that reads the turn when asked, so it reports what was used up to
  // that moment and not the zero at the start.
  registerRunUsageSource(() => ({ usage: turn.usage.tokens, subscriptionUsage: turn.usage.subscription.values() }));
  reportRunSessionId(sessionId);
  if (initialGuidance !== undefined) {
    const { initialGuidanceDisplayText: displayText, subAgentReport } = options;
    appendGuidance(turn, initialGuidance, { displayText, subAgentReport });
  }
  return turn;
}

/**
 * A report of a sub-agent is marked on this row only if there is no initial guidance; otherwise
 * startTurn passes it on with the guidance. A false resumesInterruptedTurn becomes undefined so
 * that the field is left out.
 */
function userRow(input: string, messageId: string, options: TurnRunOptions): UserMessage {
  const { attachments = [], displayText, resumesInterruptedTurn, subAgentReport, initialGuidance } = options;
  return {
    role: 'user',
    content: attachments.length === 0 ? input : [{ type: 'text', text: input }, ...attachments],
    meta: definedFields({
      messageId,
      createdAt: Date.now(),
      displayText,
      resumesInterruptedTurn: resumesInterruptedTurn || undefined,
      subAgentReport: initialGuidance === undefined ? subAgentReport : undefined,
    }),
  };
}

/** Attached texts and files that the input was expanded with are not the user's own words. */
const bringsForeignText = (input: string, { attachments = [], displayText }: TurnRunOptions) =>
  attachments.some(({ type }) => type !== 'image') || (displayText !== undefined && displayText !== input);

/**
 * Runs the query loop inside its wrappers, then summarises, saves, tells the hooks and reports the
 * end. A failure is thrown after the saving, so a failed turn is also recorded.
 */
async function converse(turn: Turn): Promise<TurnResult> {
  const { loop, sessionId, turnId, userMessageId, options, toolCalls, callbacks } = turn;
  // Remembered before the loop runs. If the epoch has changed by the end, the history is no longer
  // the one this turn began with, and keepTurn is skipped.
  const epoch = loop.sessionEpoch;
  const isUsersOwn = options.inputOrigin === 'user-keyboard' && !loop.deps.headless;
  if (isUsersOwn) loop.deps.permissionManager?.beginUserTurn?.(sessionId);
  // Without a checkpoint function in the deps the query loop is simply run.
  const settle = loop.deps.settleTurnCheckpoint ?? ((_turn, run) => run());
  const end = await runWithAgentObservationTurn({ sessionId, turnId }, () =>
    runWithHostTerminalTurn(isUsersOwn ? { sessionId, turnId } : undefined, () => {
      if (turn.approvalReasonPrefix !== undefined) noteOtherPrincipal(turn, turn.approvalReasonPrefix);
      return settle({ sessionId, messageId: userMessageId }, () => runQueryLoop(turn));
    }),
  );
  const summary = turn.usage.summary(loop, end.stopReason);
  if (loop.sessionEpoch === epoch) await keepTurn(turn, end, epoch, summary);
  // Comes before the throw below, so the Stop event is fired for failed turns as well as for
  // answered ones.
  await tellHooksOfEnd(turn, end, summary);

  const { text, stopReason, failure, authorizationRequired, suggestedReply } = end;
  if (failure) throw new TurnFailedError('turn-failed', failure.message);
  // Only a regular end clears the recovery state and offers a suggested reply. An interrupted turn
  // leaves both counters as they are, yet still reaches onTurnComplete.
  if (stopReason === 'end_turn') {
    loop.recoveryExhausted = false;
    loop.contextErrorRecoveryCount = 0;
    if (suggestedReply !== undefined) callbacks.onSuggestedReply?.(suggestedReply);
  }
  callbacks.onTurnComplete?.(text);
  return { text, toolCalls, route: 'general', stopReason, ...(authorizationRequired && { authorizationRequired }) };
}

/** The end of a sub-agent has an event of its own. */
async function tellHooksOfEnd({ loop, sessionId }: Turn, { stopReason }: QueryEnd, summary: TurnSummary) {
  if (loop.sessionKind === 'subagent') return;
  const { toolCount, turnDurationMs: durationMs } = summary;
  const details = { stopReason, toolCount, durationMs, stopHookActive: false };
  // Fired in every case that gets here, but awaited only under the condition below; elsewhere the
  // turn finishes without waiting for the hook scripts.
  const told = loop.fireLifecycleEvent('Stop', details, sessionId);
  // A host without windows may end with this turn, and would take the scripts with it.
  if (loop.deps.approvalSurface === 'unavailable') await told;
}

/** Leaves the turn in the history and on disk as it ended, and tells what it took. */
async function keepTurn(turn: Turn, end: QueryEnd, epoch: number, summary: TurnSummary): Promise<void> {
  const { loop, callbacks, scope, toolSchemas } = turn;
  const { history } = loop;
  loop.lastTurnScope = scope;
  loop.lastTurnToolNames = toolSchemas.map(({ name }) => name);
  // The failure becomes an assistant row before the last answer is looked up, so the summary of a
  // failed turn is attached to the error message.
  if (end.failure) {
    const { message, category } = end.failure;
    const systemNotice = category === 'context-length' ? 'context-error' : 'stream-error';
    const meta = { messageId: randomUUID(), createdAt: Date.now(), systemNotice };
    history.append({ role: 'assistant', content: message, meta });
    callbacks.onError?.(message, systemNotice, category);
  }
  callbacks.onUsage?.(summary);
  // Tool results are skipped on the way back: with user, assistant and tool_result as the last
  // rows, the assistant row gets the summary. If a user row comes up first, nothing is annotated.
  const lastAnswer = history.getMessages().findLast(({ role }) => role !== 'tool_result');
  if (lastAnswer?.role === 'assistant' && lastAnswer.meta?.messageId) {
    history.annotate(lastAnswer.meta.messageId, { turnSummary: summary });
  }
  await save(turn, end, epoch);
}

/**
 * Saves in one of two ways: through the post-turn hook chain if there is one, else directly
 * through the memory manager. The epoch is compared again after the chain has run, because the
 * session may have changed during the wait and its history must not be overwritten with the
 * messages of this turn.
 */
async function save(turn: Turn, end: QueryEnd, epoch: number): Promise<void> {
  const { loop, sessionId, input, options, usage, taint, toolCalls } = turn;
  const { postTurnHookChain, memoryManager } = loop.deps;
  const messages = loop.history.getMessages();
  if (!postTurnHookChain) {
    try {
      // A save that fails is logged and reported through onSaveFailed, but the turn keeps its
      // answer.
      await memoryManager?.sessions.saveSession(sessionId, messages);
    } catch (error) {
      log.warn('saveSession failed: %s', error);
      turn.callbacks.onSaveFailed?.();
    }
    return;
  }
  const exposure = toolExposure(
    loop,
    turn.scope,
    turn.toolSchemas,
    turn.promotedToolNames,
    loop.lastRoundInputProjection,
  );
  const subscriptionUsage = usage.subscription.values();
  // Empty usage lists and a taint of 'none' are turned into undefined, so that definedFields
  // leaves them out of what the chain receives.
  const turnInput: PostTurnInput = {
    sessionId,
    messages,
    output: end.text,
    input,
    inputOrigin: options.inputOrigin,
    turnMessageId: turn.userMessageId,
    ...loop.getSessionProjectContext(),
    stopReason: end.stopReason,
    memoryCaptureTaint: taint === 'none' ? undefined : [taint],
    toolCalls,
    tokenUsage: usage.tokens,
    usageByModel: usage.byModel.length > 0 ? usage.byModel : undefined,
    subscriptionUsage: subscriptionUsage.length > 0 ? subscriptionUsage : undefined,
    toolExposure: exposure,
    vendorProvider: usage.served?.vendor,
    vendorModel: usage.served?.model,
    route: 'general',
  };
  const { messagesForPersistence, isSaved } = await postTurnHookChain.run(definedFields(turnInput));
  // Only an explicit false counts as a failed save; an undefined isSaved raises no alarm.
  if (isSaved === false) turn.callbacks.onSaveFailed?.();
  // The next save must not bring back what this one took out of the answer.
  if (loop.sessionEpoch === epoch) loop.history.restore(messagesForPersistence);
}
