/*
 * Answers the tool calls of a model reply: refuses those with invalid input, runs the rest as one
 * batch and writes a result row for each into the history. Ids have to be made unique by
 * withFreshCallIds beforehand, because ToolRound keys its state by id and two equal ids would fold
 * into one entry. Results reach ToolRound.accept while the batch runs and again from its return
 * value, and close fills the gaps that remain. Taint, usage, the list of calls and the rationale
 * runtime are kept on the turn and so last beyond the round.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import type { ChatMessageMeta, ToolDisplay } from '../../../shared/chat-message.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isValidToolUseId } from '../../../shared/tool-use-id.ts';
import { createLogger } from '../../logging/logger.ts';
import type { LlmProvider, ProviderToolCallEvent } from '../../models/provider.ts';
import {
  type AuthorizationRequiredState,
  authorizationRequiredStateForOutput,
} from '../../permissions/authorization-required.ts';
import type {
  ToolCallbacks,
  ToolCallMeta,
  ToolExecuteOptions,
  ToolPermissionReview,
  ToolRecordView,
  ToolUse,
  ToolUseResult,
} from '../contracts.ts';
import { markOversizedToolResult } from '../history/request-compaction.ts';
import { noteToolResultsReturnedToModel } from './host-terminal-turn.ts';
import { interceptMetaTool } from '../tool-offer/meta-tools.ts';
import { attachProjectAgentsContext } from '../project-agents-context.ts';
import type { RoundRequestParams } from './round-request.ts';
import { executeBatchWithRationale } from './tool-batch.ts';
import { permissionContext } from './turn-permissions.ts';
import { rationaleProvenance, type Turn } from './turn-state.ts';

const log = createLogger('conversation');

export interface ToolRoundEnd {
  authorizationRequired?: AuthorizationRequiredState;
}

/**
 * Some model servers number their calls anew in each reply. An id ties a call to its result for the whole session, so one
 * that was used before, or that nothing could store, is replaced.
 */
export function withFreshCallIds(turn: Turn, calls: readonly ProviderToolCallEvent[]): ProviderToolCallEvent[] {
  // Ids count as used once an assistant row in the history carries them, whether or not their
  // results are there.
  const used = new Set(
    turn.loop.history
      .getMessages()
      .flatMap((row) => (row.role === 'assistant' ? (row.toolCalls ?? []) : []))
      .map(({ id }) => id),
  );
  return calls.map((call) => {
    const id = isValidToolUseId(call.id) && !used.has(call.id) ? call.id : `call_${randomUUID()}`;
    // Adding the id here also catches repeats within one reply: if two calls both come as "a" and
    // the history has no "a", the first keeps it and the second gets a new call_ id.
    used.add(id);
    return { ...call, id };
  });
}

/**
 * Runs the calls of one round. However that ends, each call has exactly one result behind the row that made it: a
 * history with an open call is refused by every provider, on every later turn.
 */
export async function runToolRound(
  turn: Turn,
  calls: readonly ProviderToolCallEvent[],
  provider: LlmProvider,
  params: RoundRequestParams,
): Promise<ToolRoundEnd> {
  const round = new ToolRound(turn, calls);
  try {
    const usable: ToolUse[] = [];
    for (const { id, name, input, invalidInput } of calls) {
      // An invalid input is answered on the spot and never reaches the executor; the other calls
      // of the reply still run.
      if (invalidInput) round.refuseInput({ id, name, input }, invalidInput.reason, invalidInput.raw);
      else usable.push({ id, name, input });
    }
    // If the turn is already aborted no batch starts, and close gives the open calls the
    // interrupted text.
    if (usable.length > 0 && !turn.signal.aborted) await runBatch(turn, usable, round, provider, params);
  } catch (error) {
    // The error goes no further than the log, so the caller sees a normal end of the round and the
    // model reads the outcome from the rows that close writes. A batch that breaks off after an
    // abort is expected and is not logged.
    if (!turn.signal.aborted) log.error({ err: error }, 'a batch of tool calls broke off');
  } finally {
    // In the finally because the rule of one result per call has to hold after an exception as
    // well.
    round.close();
  }
  return { authorizationRequired: round.authorizationRequired };
}

async function runBatch(
  turn: Turn,
  toolUses: ToolUse[],
  round: ToolRound,
  provider: LlmProvider,
  params: RoundRequestParams,
): Promise<void> {
  const { loop, sessionId, signal, requestAnchor } = turn;
  const { deps, history } = loop;
  const options: ToolExecuteOptions = {
    sessionId,
    executionCwd: loop.getSessionExecutionCwd(),
    abortSignal: signal,
    callbacks: round.callbacks,
    // Results given here may come again in batch.results. accept keeps the first for an id and
    // drops the repeat, so both ways can stay open.
    onToolResult: (result) => round.accept(result),
    permissionContext: permissionContext(turn),
    // Worked out at each call from the turn as it is then, so a schema added to the turn during
    // the batch is included.
    getOfferedToolNames: () => offeredToolNames(turn),
    approvalReasonPrefix: turn.approvalReasonPrefix,
    overlayTriggerOrigin: turn.options.originSource,
    turnMessageId: turn.userMessageId,
    memoryWriteTainted: turn.taint !== 'none' || turn.options.inputOrigin !== 'user-keyboard',
    memoryIncludeUnscoped: loop.sessionProjectIsDefault,
    memoryProject: loop.getSessionProjectContext(),
    supportsA2AParentDelivery: deps.supportsA2AParentDelivery,
    toolResultChunkReader: (toolUseId) => loop.readToolResultForChunk(toolUseId),
    interceptedMetaToolHandler: (toolUse) => interceptMetaTool(turn, toolUse),
  };
  const batch = await executeBatchWithRationale({
    toolUses,
    executor: loop.toolExecutor,
    options,
    provider,
    params,
    contracts: deps.rationaleContracts,
    requestAnchor,
    rationaleProvenance: rationaleProvenance(turn),
    rationaleRuntime: turn.rationaleRuntime,
    coordinatorFactory: deps.rationaleCoordinatorFactory,
    sessionId,
    getUserRoleTexts: () => history.getUserQuoteEvidence(),
    abortSignal: signal,
  });
  // Kept on the turn so that the next batch can use it again, provided the anchor and provenance
  // still match. It becomes undefined when this batch had no usable runtime.
  turn.rationaleRuntime = batch.rationaleRuntime;
  if (batch.rationaleUsage) turn.usage.record(loop, turn.usage.served, batch.rationaleUsage);
  // Brings in what onToolResult did not report, such as a refusal made in the rationale code or
  // the cancelled siblings of a risky call.
  for (const result of batch.results) round.accept(result);
}

/** Deferred tools count: the model may call what the catalogue names. */
const offeredToolNames = ({ loop, scope, toolSchemas }: Turn): ReadonlySet<string> =>
  new Set([...toolSchemas, ...loop.toolRegistry.getToolCatalogForScope(scope)].map(({ name }) => name));

/**
 * Holds the state of one round and is the one place here that writes its result rows. A call may
 * be started and ended for display, but it counts as answered only through accept. Once the round
 * is closed, late starts, outputs, ends and results are ignored.
 */
class ToolRound {
  authorizationRequired: AuthorizationRequiredState | undefined;
  readonly callbacks: ToolCallbacks;
  readonly #turn: Turn;
  /**
   * Keeps the order in which the model made the calls, with the index as displayOrder. Refused
   * calls are counted too: if the second of three is refused, the places are still 0, 1 and 2.
   */
  readonly #calls: Map<string, ToolUse & { displayOrder: number }>;
  readonly #groupId = randomUUID();
  /**
   * Calls that were announced as started and not yet as ended; close uses startedAt to say how
   * long they ran.
   */
  readonly #running = new Map<string, { name: string; meta: ToolCallMeta; startedAt: number }>();
  readonly #reviews = new Map<string, ToolPermissionReview>();
  readonly #answered = new Set<string>();
  #isClosed = false;

  constructor(turn: Turn, calls: readonly ProviderToolCallEvent[]) {
    this.#turn = turn;
    this.#calls = new Map(calls.map(({ id, name, input }, displayOrder) => [id, { id, name, input, displayOrder }]));
    this.callbacks = {
      onToolStart: (name, input, meta) => this.#started(name, input, meta),
      onToolOutput: (name, text, meta) => {
        if (!this.#isClosed) turn.callbacks.onToolOutput?.(name, text, this.#inRound(meta));
      },
      onToolEnd: (name, result, isError, meta, uiPayload, durationMs) =>
        this.#ended(name, result, isError, meta, uiPayload, durationMs),
      onPermissionReview: (review) => {
        // Stored before the callback hears of it, because accept later puts the review of that
        // call into the metadata of its row.
        this.#reviews.set(review.toolUseId, review);
        if (!this.#isClosed) turn.callbacks.onPermissionReview?.({ ...review, ...this.#placeOf(review) });
      },
    };
  }

  /** Calls that ran in several batches still stand in one group, in the order in which the model made them. */
  #placeOf({ toolUseId, displayOrder }: { toolUseId: string; displayOrder?: number }) {
    // The place in the model's reply wins over what the executor reports. An id that is not in the
    // reply keeps the reported order, or gets 0.
    return { groupId: this.#groupId, displayOrder: this.#calls.get(toolUseId)?.displayOrder ?? displayOrder ?? 0 };
  }

  #inRound = (meta: ToolCallMeta): ToolCallMeta => ({ ...meta, ...this.#placeOf(meta) });

  #started(name: string, input: unknown, given: ToolCallMeta): void {
    const meta = this.#inRound(given);
    if (this.#isClosed || this.#running.has(meta.toolUseId)) return; // it goes on, after its reasons were heard
    this.#running.set(meta.toolUseId, { name, meta, startedAt: performance.now() });
    this.#turn.spans.start(meta.toolUseId, name);
    this.#turn.callbacks.onToolStart?.(name, input, meta);
  }

  #ended(name: string, result: string, isError: boolean, given: ToolCallMeta, uiPayload: unknown, ms: number): void {
    if (this.#isClosed) return;
    const meta = this.#inRound(given);
    // An explicit flag decides. Without one, an error counts as cancelled if the turn was aborted
    // by then.
    const cancelled = given.cancelled ?? (isError && this.#turn.signal.aborted);
    // Removed here so that neither accept nor close ends the same call a second time.
    this.#running.delete(meta.toolUseId);
    this.#turn.spans.end(meta.toolUseId, isError);
    this.#turn.callbacks.onToolEnd?.(
      name,
      result,
      isError,
      { ...meta, ...(cancelled && { cancelled }) },
      uiPayload,
      ms,
    );
  }

  /**
   * Plays a start and an end so that the call is shown like any other, then stores the result. The
   * end comes before accept, which would otherwise find the call running and end it itself. The
   * displayOrder of 0 is replaced with the real place by #inRound.
   */
  refuseInput(toolUse: ToolUse, reason: string, raw: string): void {
    const content = t('be_conversationLoop.invalidToolInput', { reason, raw });
    const meta: ToolCallMeta = { toolUseId: toolUse.id, groupId: this.#groupId, displayOrder: 0 };
    this.#started(toolUse.name, toolUse.input, meta);
    this.#ended(toolUse.name, content, true, meta, undefined, 0);
    this.accept({ tool_use_id: toolUse.id, content, is_error: true, durationMs: 0 });
  }

  /** The first result of a call counts; what comes after the round has closed belongs to nobody. */
  accept(result: ToolUseResult): void {
    const call = this.#calls.get(result.tool_use_id);
    // Three kinds of result are dropped: those after the close, those for an id that is not in
    // this reply and repeats for a call already answered.
    if (this.#isClosed || !call || this.#answered.has(call.id)) return;
    this.#answered.add(call.id);
    const { loop, signal, usage, toolCalls } = this.#turn;
    const { content, is_error: isError, durationMs, image } = result;
    // A call that was given back for its reasons and then refused has begun, and nobody else ends it.
    const running = this.#running.get(call.id);
    if (running) this.#ended(running.name, content, isError, running.meta, undefined, durationMs);
    const tool = loop.toolRegistry.findByName(call.name);
    const cancelled = result.cancelled ?? (isError && signal.aborted);
    // Project instructions are appended only to the text in the history; the end callback above is
    // given the content without them.
    const instructions = attachProjectAgentsContext(this.#turn, call, result);
    // Refused and cancelled calls are counted as well. The results made in this file for them
    // carry a duration of 0, so they raise the count but not the time.
    usage.toolCount += 1;
    usage.toolMs += durationMs;
    toolCalls.push({ id: call.id, name: call.name, input: call.input, isError, durationMs });
    // The taint goes from 'none' to 'external-content' and is not taken back here. A failed call
    // leaves it alone. A tool that the registry does not know has no source and therefore counts
    // as bringing foreign content.
    if (!isError && bringsContentIn(tool) && this.#turn.taint === 'none') this.#turn.taint = 'external-content';
    // The first call of the round that needs an authorization decides; later ones do not replace
    // it.
    this.authorizationRequired ??= authorizationRequiredStateForOutput(result.authorizationRequired);

    loop.history.append(
      markOversizedToolResult({
        role: 'tool_result',
        toolUseId: call.id,
        toolName: call.name,
        content: instructions ? `${content}\n\n${instructions.text}` : content,
        isError,
        ...(image && { image }),
        meta: {
          messageId: randomUUID(),
          createdAt: Date.now(),
          ...buildToolResultDisplayMeta({ ...result, cancelled }, tool, this.#reviews.get(call.id)),
        },
      }),
    );
  }

  /**
   * Ends what still runs, answers what is still open, then shuts the round. The flag must be set
   * after both loops, because #ended and accept do nothing once it is true.
   */
  close(): void {
    const { signal, loop } = this.#turn;
    const content = t(`be_conversationLoop.${signal.aborted ? 'toolCallInterrupted' : 'toolCallOutcomeUnknown'}`);
    // Runs before the loop that calls accept, which would end these calls with a duration of 0.
    // Here the measured time is used: started at 1000 and closed at 1250.4 gives 250. Deleting
    // from a Map while walking through it is allowed, so #ended may remove the entry.
    for (const [id, { name, meta, startedAt }] of this.#running) {
      if (this.#answered.has(id)) continue;
      this.#ended(
        name,
        content,
        true,
        { ...meta, cancelled: true },
        undefined,
        Math.round(performance.now() - startedAt),
      );
    }
    // Goes through all the calls and relies on accept to skip the answered ones: of a, b and c
    // with b answered, a and c get the closing text.
    for (const id of this.#calls.keys()) {
      this.accept({ tool_use_id: id, content, is_error: true, durationMs: 0, cancelled: true });
    }
    this.#isClosed = true;
    // Rows were appended as results arrived, with refused inputs first; this puts them into the
    // order of the calls.
    loop.history.orderLastToolResults([...this.#calls.keys()]);
    noteToolResultsReturnedToModel();
  }
}

/** The user wrote or agreed to what is remembered, and to put it right the agent has to find it first. */
const MEMORY_READERS = ['memory_search', 'memory_read'];

/** Files, pages, shells and what plugins and servers answer may hold words that are not the user's. */
const bringsContentIn = (tool: ToolRecordView | undefined) =>
  tool?.source !== 'builtin' || !(['write', 'meta'].includes(tool.category) || MEMORY_READERS.includes(tool.name));

/**
 * Collects what the display needs to know of a result and gives undefined when nothing is left, so
 * that the row gets no extra fields. A duration that is not finite drops the whole toolDisplay,
 * while outputArtifact and the review are kept.
 */
export function buildToolResultDisplayMeta(
  { durationMs, uiPayload, outputArtifact, cancelled }: ToolUseResult,
  tool: ToolRecordView | undefined,
  review: ToolPermissionReview | undefined,
): Pick<ChatMessageMeta, 'toolDisplay' | 'outputArtifact' | 'permissionReview'> | undefined {
  const { source, category, pluginId, mcpServerId } = tool ?? {};
  const toolDisplay: ToolDisplay | undefined = Number.isFinite(durationMs)
    ? definedFields({
        durationMs,
        source,
        category,
        pluginId,
        mcpServerId,
        cancelled: cancelled ? true : undefined,
        uiPayload,
      })
    : undefined;
  const { status, verdictLevel, reason } = review ?? {};
  // Without a review, or with one that has no status, no permission entry is made.
  const permissionReview = status && definedFields({ status, verdictLevel, reason });
  const meta = definedFields({ toolDisplay, outputArtifact, permissionReview });
  return Object.keys(meta).length > 0 ? meta : undefined;
}
