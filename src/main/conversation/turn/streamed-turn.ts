/*
 * Runs a conversation turn and translates the loop's callbacks into events for a single sink. The
 * start is sent first, then the number of resource blocks is checked, then the loop runs; success
 * and failure both lead to the completion event. A failure is also rethrown, so the caller learns
 * of it from the promise as well as from the stream. One flag, set wherever an error event passes,
 * keeps the same failure from being reported twice.
 */
import { t } from '../../../i18n/runtime.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isStagedSendOrigin, parseStagedEnvelope } from '../../../shared/staged-origins.ts';
import type { PermissionReview, TurnEvent, TurnEventSink, TurnToolRef } from '../../../shared/turn-event.ts';
import { authorizationRequiredStateForOutput } from '../../permissions/authorization-required.ts';
import type {
  ChatAttachment,
  ToolCallMeta,
  ToolPermissionReview,
  TurnCallbacks,
  TurnResult,
  TurnRunOptions,
} from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { deriveTurnFailureSummary } from '../events/turn-failure.ts';

const RESOURCES_PER_TURN = 8;

/** Blocks that MCP servers wrote, as the host fenced them. */
export function countMcpResourceFences(attachments: readonly ChatAttachment[]): number {
  // With the g flag, match returns every hit instead of the first with its groups, so the length
  // is the count; null, for no hit, becomes 0. [^>]* keeps the search for the attribute inside one
  // opening tag.
  const fence = /<mcp-resource\b[^>]*\btrust="untrusted-server-data"/g;
  const texts = attachments.map((part) => (part.type === 'text' ? part.text : ''));
  return texts.reduce((sum, text) => sum + (text.match(fence)?.length ?? 0), 0);
}

export interface StreamedTurnOptions extends Omit<TurnRunOptions, 'originSource' | 'sessionIdOverride'> {
  abortSignal?: AbortSignal;
}

/** Runs a turn whose every report goes to the sink as an event. "turn.completed" is the last, whatever happened. */
export async function runStreamedTurn(
  loop: Pick<ConversationLoop, 'runTurn'>,
  input: string,
  sink: TurnEventSink,
  { abortSignal, ...options }: StreamedTurnOptions = {},
): Promise<TurnResult> {
  // The input is parsed only for a staged origin, so other input that happens to look like an
  // envelope gets no source.
  const originSource = isStagedSendOrigin(options.inputOrigin) ? parseStagedEnvelope(input)?.source : undefined;
  let errorSent = false;
  const send = (event: TurnEvent) => {
    // Set before the sink is called: should the sink throw on an error event, the catch below does
    // not send it another.
    errorSent ||= event.kind === 'turn.error';
    sink(event);
  };
  send({ kind: 'turn.started' });
  try {
    // Inside the try and after turn.started, so that a refusal reaches the sink as an error and a
    // completion like other failures. The count runs over all text attachments together: 8 blocks
    // pass, 9 are refused.
    if (countMcpResourceFences(options.attachments ?? []) > RESOURCES_PER_TURN) {
      const max = String(RESOURCES_PER_TURN);
      throw new CodedError('too-many-resources', t('be_conversationLoop.tooManyResources', { max }));
    }
    // originSource is spread last, so the value derived above wins over one that options might
    // carry.
    const result = await loop.runTurn(input, callbacksFor(send, options), abortSignal, { ...options, originSource });
    const { projectWorkRevoked, route, authorizationRequired } = result;
    send(definedFields({ kind: 'turn.completed', projectWorkRevoked, route }));
    return definedFields({
      ...result,
      authorizationRequired: authorizationRequiredStateForOutput(authorizationRequired),
    });
  } catch (error) {
    // Reached without an error event when, for example, the limit above was exceeded or runTurn
    // threw without calling onError. No category is known here, so the summary is derived from an
    // empty object and the message goes into ownerDetail.
    if (!errorSent) {
      const message = error instanceof Error ? error.message : String(error);
      send({ kind: 'turn.error', failure: deriveTurnFailureSummary({}), ownerDetail: { message } });
    }
    send({ kind: 'turn.completed' });
    throw error;
  }
}

function callbacksFor(send: TurnEventSink, options: StreamedTurnOptions): TurnCallbacks {
  return {
    onUserMessage: (text, messageId) =>
      send({
        kind: 'user.message',
        origin: options.inputOrigin ?? 'agent-message',
        ownerDetail: { text, messageId, ...(options.hostSubmitted && { hostSubmitted: true }) },
      }),
    onTextDelta: (text) => send({ kind: 'assistant.text.delta', text }),
    onReasoningDelta: (text) => send({ kind: 'assistant.reasoning.delta', ownerDetail: { text } }),
    // messageId and thought are taken out before the rest is spread, so they appear under
    // ownerDetail and not beside the round's other fields.
    onAssistantRound: ({ messageId, thought, ...round }) =>
      send({
        kind: 'assistant.round.completed',
        round: { ...round, ownerDetail: { messageId, ...(thought && { thought }) } },
      }),
    onToolStart: (name, input, meta) =>
      send({ kind: 'tool.started', tool: toolRef(name, meta), ownerDetail: { input } }),
    onToolOutput: (name, text, meta) =>
      send({ kind: 'tool.output.delta', tool: toolRef(name, meta), ownerDetail: { text } }),
    // cancelled is present only when true; a consumer has to read its absence as not cancelled.
    onToolEnd: (name, result, isError, meta, uiPayload, durationMs) =>
      send({
        kind: 'tool.completed',
        tool: toolRef(name, meta),
        isError,
        ...(meta.cancelled && { cancelled: true }),
        durationMs,
        ownerDetail: definedFields({
          result,
          executionPlan: meta.executionPlan,
          uiPayload,
          browserPreview: meta.browserPreview,
        }),
      }),
    onPermissionReview: (review) => send({ kind: 'permission.reviewed', review: reviewOf(review) }),
    onPermissionModeChanged: (mode) => send({ kind: 'permission.mode.changed', mode }),
    onLlmStatus: (status) => send({ kind: 'model.status', ownerDetail: { status } }),
    onLlmFallback: (from, to) => send({ kind: 'model.fallback', from, to }),
    onCompactStarted: (report) => send({ kind: 'compaction.started', ...report }),
    // The summary and the directory are split off for ownerDetail; the remaining figures stay at
    // the top of the event.
    onCompactOccurred: ({ summary, truncatedDir, ...report }) =>
      send({
        kind: 'compaction.completed',
        ...report,
        ownerDetail: definedFields({ summary, truncatedDir }),
      }),
    onRecoveryExhausted: () => send({ kind: 'compaction.recovery.exhausted' }),
    onGuidanceApplied: ({ messageId, ...guidance }) =>
      send({ kind: 'guidance.applied', ...guidance, ownerDetail: { messageId } }),
    onGuidanceDropped: (text) => send({ kind: 'guidance.dropped', text }),
    onUsage: (summary) => send({ kind: 'usage.reported', ownerDetail: summary }),
    onDecision: (decision) => send({ kind: 'loop.decision', decision }),
    onSaveFailed: () => send({ kind: 'session.save.failed' }),
    onSuggestedReply: (reply) => send({ kind: 'suggestions.updated', reply }),
    // A turn.error sent from here sets the flag in runStreamedTurn, so a later throw adds no
    // second one. compaction.failed leaves the flag alone, and a later throw is still reported.
    onError: (message, systemNotice, classifierCategory, source) =>
      // A window closes the stream on an error, and after a failed compaction the turn goes on.
      source === 'compaction'
        ? send({ kind: 'compaction.failed' })
        : send({
            kind: 'turn.error',
            failure: deriveTurnFailureSummary({ classifierCategory, systemNotice }),
            ownerDetail: definedFields({ message, systemNotice }),
          }),
  };
}

/**
 * Picks fields one by one, so that others in meta, such as executionPlan or browserPreview, do not
 * slip into the tool reference.
 */
function toolRef(toolName: string, meta: ToolCallMeta): TurnToolRef {
  const { toolUseId, groupId, displayOrder, source, category, pluginId, mcpServerId } = meta;
  return definedFields({ toolName, toolUseId, groupId, displayOrder, source, category, pluginId, mcpServerId });
}

/**
 * A review names its category toolCategory and may lack a display order. Both are put in after the
 * spread, in the shape toolRef reads, with 0 for a missing order.
 */
function reviewOf(review: ToolPermissionReview): PermissionReview {
  const { status, toolName, toolCategory: category, displayOrder = 0, verdictLevel, reason, approvalPurpose } = review;
  return definedFields({
    status,
    tool: toolRef(toolName, { ...review, displayOrder, category }),
    verdictLevel,
    ownerDetail: definedFields({ reason, approvalPurpose }),
  });
}
