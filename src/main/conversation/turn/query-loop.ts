/*
 * Drives a turn round by round: queued guidance goes into the history, the model answers, the
 * answer is stored and its tool calls run, until an answer has no calls or a failure, an abort, a
 * missing authorization or the cap ends it. Each request is built anew from the history and from
 * flags on the turn and the loop, so a repair changes those and not the request. Repeats and
 * continuations happen inside `askModel`, and the loop sees one finished round. Failures travel as
 * data in `round.end` up to `QueryEnd`.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import type { ChatMessage, ChatMessageMeta } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { stripRoutineSummary } from '../../../shared/final-summary.ts';
import { vendorSupportsLengthContinuation } from '../../../shared/models/reasoning-plan.ts';
import type { RouteModelFacts } from '../../../shared/models/route-facts.ts';
import { isShuttingDown } from '../../lifecycle/shutdown-state.ts';
import type { LlmProvider, ModelTurnRequest } from '../../models/provider.ts';
import { recordRoundUsage } from '../../models/usage.ts';
import type { AuthorizationRequiredState } from '../../permissions/authorization-required.ts';
import { injectGuidance } from './guidance.ts';
import { type ModelRound, type RoundFailure, streamModelRound } from './model-round.ts';
import { rejectedToolNameFromError, withoutDroppedTools } from './rejected-tools.ts';
import { projectionContext, requestRows } from './request-projection.ts';
import { finalizeAfterRoundCap } from './round-cap.ts';
import { buildRoundRequestParams, type RoundRequestParams } from './round-request.ts';
import { roundRequestSnapshot } from './round-snapshot.ts';
import { runToolRound, withFreshCallIds } from './tool-round.ts';
import type { Turn } from './turn-state.ts';

/**
 * Counts rounds, not requests: a repeated or continued request does not use up another one.
 */
const DEFAULT_ROUND_CAP = 200;

export interface QueryEnd {
  text: string;
  stopReason: string;
  suggestedReply?: string;
  authorizationRequired?: AuthorizationRequiredState;
  failure?: RoundFailure;
}

interface AnsweredRound {
  round: ModelRound;
  provider: LlmProvider | null;
  params: RoundRequestParams;
}

// The rounds of one turn: ask the model, run the tools that it calls, show it the results, until it has nothing left to
// call or something ends the turn.
export async function runQueryLoop(turn: Turn): Promise<QueryEnd> {
  const { loop, signal, options } = turn;
  const cap = options.maxRounds ?? DEFAULT_ROUND_CAP;
  // Holds as it stands when the signal is aborted before the first round or between two.
  const end: QueryEnd = { text: '', stopReason: 'interrupted' };
  for (let index = 0; index < cap && !signal.aborted; index += 1) {
    injectGuidance(turn);
    const { round, provider, params } = await askModel(turn, index);
    // The ids are settled before the answer is stored, so the history row and the tool run speak
    // of the same calls.
    const calls = withFreshCallIds(turn, round.toolCalls);
    // Stored before the end is looked at, so the partial text of an interrupted or failed round is
    // kept too.
    appendAnswer(turn, { ...round, toolCalls: calls }, index);
    // A silent round does not erase earlier words: the turn ends with the last text that was not
    // blank.
    if (round.text.trim() !== '') end.text = round.text;
    if (round.suggestedReply !== null) end.suggestedReply = round.suggestedReply;

    if (round.end.kind === 'interrupted') return end;
    if (round.end.kind === 'failed') return { ...end, stopReason: 'error', failure: round.end.failure };
    if (calls.length === 0 || !provider) return { ...end, stopReason: round.end.stopReason };
    // Counts rounds in a row that called tools without a word; `messagesOf` reads the count for
    // its nudge.
    turn.quietRounds = round.text.trim() === '' ? turn.quietRounds + 1 : 0;

    const { authorizationRequired } = await runToolRound(turn, calls, provider, params);
    if (authorizationRequired) return { ...end, stopReason: 'authorization-required', authorizationRequired };
  }
  // Reached through the cap or an abort. Only the cap, with a provider at hand, earns a closing
  // answer.
  return signal.aborted || !loop.provider ? end : finishAtCap(turn, loop.provider, end);
}

async function finishAtCap(turn: Turn, provider: LlmProvider, end: QueryEnd): Promise<QueryEnd> {
  const { params, route } = buildRoundRequestParams(turn.loop);
  const answer = await finalizeAfterRoundCap(turn, provider, params, systemPromptOf(turn));
  // Without a closing answer, the text of the earlier rounds stays in `end`.
  if (!answer) return { ...end, stopReason: turn.signal.aborted ? 'interrupted' : 'round-cap' };
  if (answer.usage) {
    turn.usage.record(turn.loop, { vendor: provider.vendor, model: params.model }, answer.usage, route);
  }
  appendRow(turn, answer.text, {});
  return { ...end, text: answer.text, stopReason: 'round-cap' };
}

const systemPromptOf = ({ loop, scope, options, sessionId }: Turn) =>
  loop.buildSystemPromptForScope(scope, options.rolePrompt, sessionId);

/** One answer of the model. What can be put right without the user is, while nothing of the answer was shown. */
async function askModel(turn: Turn, index: number): Promise<AnsweredRound> {
  const { loop, signal, callbacks, journal, turnContext } = turn;
  await loop.whenProviderReady();
  // Each pass builds tools, prompt and messages again, because that is how a change made by
  // `putRight` reaches the next request.
  for (;;) {
    const toolSchemas = withoutDroppedTools(turn.toolSchemas, turn.droppedTools);
    const projection = projectionContext(loop, toolSchemas, turnContext, () => systemPromptOf(turn));
    await loop.runPreflightGuard(projection, signal, callbacks, { intraTurn: index > 0 });

    // Read after the waiting above, so the pass uses the provider that the loop holds now.
    const { provider } = loop;
    const { params, route } = buildRoundRequestParams(loop);
    if (!provider) return { round: notConfigured(loop.providerBuildError), provider, params };
    const systemPrompt = systemPromptOf(turn);
    // Must be set before the request goes out: `recordUsage` stores this estimate beside the
    // provider's own count.
    loop.lastRoundInputProjection = loop.estimateCurrentRequestProjection({ systemPrompt, toolSchemas, turnContext });
    callbacks.onDecision?.({
      subject: 'round-request',
      outcome: 'sent',
      reason: 'next-round',
      details: roundRequestSnapshot(turn, index, params, systemPrompt, toolSchemas),
    });
    const request: ModelTurnRequest = {
      ...params,
      systemPrompt,
      messages: messagesOf(turn),
      tools: toolSchemas,
      abortSignal: signal,
    };
    const first = await streamModelRound(provider, request, callbacks, journal);
    // Booked before the parts are joined, since a joined answer carries only the usage of its last
    // part.
    recordUsage(turn, first, provider, route);
    const round = await finishCutAnswer(turn, first, provider, request, route);
    // Once text or reasoning has been shown, another attempt would show an answer a second time,
    // so the failure stands.
    const nothingShown = round.text === '' && round.thought === '';
    if (round.end.kind === 'failed' && nothingShown) {
      const names = toolSchemas.map(({ name }) => name);
      const tryAgain = await putRight(turn, round.end.failure, names, () =>
        loop.runPreflightGuard(projection, signal, callbacks, {
          intraTurn: index > 0,
          ...(round.end.kind === 'failed' &&
            round.end.failure.category === 'rate-limit' && { forceReason: 'rate-limit' }),
        }),
      );
      if (tryAgain) continue;
    }
    return { round, provider, params };
  }
}

/**
 * With three continuations, one answer takes at most four requests.
 */
const CONTINUATIONS = 3;

/** Some servers can go on with an answer that reached the length limit; the user then sees one answer. */
async function finishCutAnswer(
  turn: Turn,
  first: ModelRound,
  provider: LlmProvider,
  request: ModelTurnRequest,
  route: RouteModelFacts | undefined,
): Promise<ModelRound> {
  const { loop, callbacks, journal } = turn;
  let answer = first;
  for (let part = 0; part < CONTINUATIONS; part += 1) {
    const { end, text, thought, toolCalls } = answer;
    // An answer with tool calls is not continued, and without text there is nothing to go on from.
    const isCut = end.kind === 'complete' && end.stopReason === 'max_tokens' && toolCalls.length === 0 && text !== '';
    if (!isCut || !vendorSupportsLengthContinuation(provider.vendor)) break;
    // The cut text is not in the history yet. It has to be the last row, so no turn context or
    // nudge is added here.
    const messages: ChatMessage[] = [
      ...requestRows(loop.history.getMessages(), []),
      { role: 'assistant', content: text },
    ];
    const next = await streamModelRound(
      provider,
      { ...request, messages, continuationPrefill: true },
      callbacks,
      journal,
      text,
    );
    recordUsage(turn, next, provider, route);
    // What was said stands, whatever became of the rest.
    const keptEnd = next.end.kind === 'failed' ? end : next.end;
    // The joined text is the start for the next part: "One, two, " and "three." become one answer.
    // If the next part fails, the completed end of the part before it is kept, so the turn still
    // ends with `max_tokens` and not with an error.
    answer = { ...next, text: text + next.text, thought: thought + next.thought, end: keptEnd };
    if (next.end.kind === 'failed') break;
  }
  return answer;
}

/**
 * Building the messages uses up the nudge, because the count returns to zero, so call this once
 * for each request. The nudge and the turn context go only into this request, not into the
 * history.
 */
function messagesOf(turn: Turn): ChatMessage[] {
  const { loop, turnContext } = turn;
  const { progressNudgeRounds } = loop.settingsService.get('chat');
  const added = turnContext === undefined ? [] : [turnContext];
  // A setting of 0 turns the nudge off. With 10, the request after the tenth silent round carries
  // it, and counting starts again.
  if (progressNudgeRounds > 0 && turn.quietRounds >= progressNudgeRounds) {
    added.push(t('be_conversationLoop.progressNudge', { rounds: String(turn.quietRounds) }));
    turn.quietRounds = 0;
  }
  const history = loop.history.getMessages();
  return requestRows(turn.imagesRefused ? history.map(withoutImages) : history, added);
}

/**
 * Returns changed copies and leaves the stored rows alone. A line of text takes the place of each
 * image, so the model learns that something was there.
 */
function withoutImages(row: ChatMessage): ChatMessage {
  const text = t('be_conversationLoop.imageLeftOut');
  if (row.role === 'tool_result' && row.image) {
    const { image: _image, ...rest } = row;
    return { ...rest, content: `${row.content}\n${text}` };
  }
  if (row.role !== 'user' || typeof row.content === 'string') return row;
  return { ...row, content: row.content.map((part) => (part.type === 'image' ? { type: 'text', text } : part)) };
}

/**
 * True means that something was changed and another attempt is worthwhile; false lets the failure
 * reach the user.
 */
async function putRight(
  turn: Turn,
  { category, code, providerError }: RoundFailure,
  toolNames: readonly string[],
  shorten: () => Promise<boolean>,
): Promise<boolean> {
  const { loop } = turn;
  // The flag also limits this to one repair: if images are refused again with it set, the checks
  // below decide.
  if (code === 'image-input-unsupported' && !turn.imagesRefused) {
    turn.imagesRefused = true;
    return true;
  }
  const rejected = rejectedToolNameFromError(providerError, toolNames);
  if (rejected !== undefined) {
    turn.droppedTools.add(rejected);
    return true;
  }
  if (category === 'context-length') {
    // Set before `shorten`, which runs the preflight guard on this same loop.
    loop.contextErrorPending = true;
    return shorten();
  }
  // Waiting helps against a limit in time, but not when one request asks for more than a minute holds.
  const { kind, limit = Infinity, requested = 0 } = providerError?.rateLimit ?? {};
  // With a limit of 30,000 and 45,000 requested, the request must shrink; with 20,000 requested it
  // could have fitted, so nothing is repaired. Missing numbers count as no limit and nothing
  // requested, which also gives false.
  if (kind !== 'tokens-per-minute' || requested <= limit || loop.rateLimitRecoveryAttempted) return false;
  loop.rateLimitRecoveryAttempted = true;
  return shorten();
}

/**
 * Shaped like a failed round, so the query loop needs no separate path for a missing provider.
 */
function notConfigured(buildError: string | undefined): ModelRound {
  const text = t('be_conversationLoop.llmProviderNotConfigured');
  const message = buildError === undefined ? text : `${text} (${buildError})`;
  return {
    text: '',
    thought: '',
    thinkingBlocks: [],
    toolCalls: [],
    suggestedReply: null,
    end: { kind: 'failed', failure: { message, category: 'model' } },
  };
}

function recordUsage(
  { loop, usage }: Turn,
  round: ModelRound,
  { subscriptionRuntime }: LlmProvider,
  route: RouteModelFacts | undefined,
): void {
  // Rounds that failed or were interrupted are not booked.
  if (round.end.kind !== 'complete') return;
  // Subscription usage goes its own way and leaves the token counters below untouched.
  if (subscriptionRuntime) {
    recordRoundUsage(loop, usage.subscription, subscriptionRuntime, round, true);
    return;
  }
  if (!round.usage) return;
  usage.record(loop, round.served, round.usage, route);
  loop.lastRoundProviderInputTokens = round.usage.inputTokens;
  loop.lastContextInputTokens = round.usage.inputTokens;
  loop.lastContextInputProjectionTokens = loop.lastRoundInputProjection?.totalTokens ?? 0;
}

function appendAnswer(turn: Turn, round: ModelRound, index: number): void {
  const { text, thought, thinkingBlocks, toolCalls, end } = round;
  const isComplete = end.kind === 'complete';
  // No row is written without text, reasoning or calls of a completed round. Calls of a broken
  // round are left out, since they will not run and would stay open in the history.
  if (text.trim() === '' && thought === '' && (!isComplete || toolCalls.length === 0)) return;
  const { toolRegistry } = turn.loop;
  const messageId = appendRow(turn, text, {
    ...(thought && { thought }),
    ...(isComplete && thinkingBlocks.length > 0 && { thinkingBlocks }),
    ...(isComplete &&
      toolCalls.length > 0 && {
        toolCalls: toolCalls.map(({ id, name, input }) => {
          // A call to a name that the registry does not know is stored as well, without these four
          // details.
          const { source, category, pluginId, mcpServerId } = toolRegistry.findByName(name) ?? {};
          return definedFields({ id, name, input, source, category, pluginId, mcpServerId });
        }),
      }),
    // Of a failure a notice tells.
    ...(end.kind === 'interrupted' && {
      meta: { interrupted: true, ...(isShuttingDown() && { interruptedBy: 'host-exit' }) },
    }),
  });
  // Listeners hear only of completed rounds, though the row of a broken one is in the history by
  // now.
  if (!isComplete) return;
  turn.callbacks.onAssistantRound?.({
    messageId,
    roundIndex: index,
    text,
    ...(thought && { thought }),
    stopReason: end.stopReason,
    hasToolCalls: toolCalls.length > 0,
  });
}

function appendRow(
  { loop, journal }: Turn,
  text: string,
  { meta, ...members }: Partial<Extract<ChatMessage, { role: 'assistant' }>> & { meta?: ChatMessageMeta },
): string {
  // The journal's id for the current round comes first, so the history row and the journal name
  // the same answer; a random one serves when there is none.
  const messageId = journal?.currentRoundRowId() ?? randomUUID();
  loop.history.append({
    role: 'assistant',
    content: loop.deps.stripRoutineSummary ? stripRoutineSummary(text) : text,
    ...members,
    meta: { messageId, createdAt: Date.now(), ...meta },
  });
  return messageId;
}
