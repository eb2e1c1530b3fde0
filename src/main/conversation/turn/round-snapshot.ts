/*
 * Collects counts, sizes, names and ids that describe one round's request. The message figures are
 * read from the loop's history at the moment of the call, while prompt length and tool names come
 * from the arguments, so the two agree only if the history has not moved on since the request was
 * built.
 */
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { resolveCompactionPreflightBudget } from '../../models/budget/route-context-budget.ts';
import type { ToolSchemaEntry } from '../../models/provider.ts';
import type { RoundRequestParams } from './round-request.ts';
import { toolExposure } from '../tool-offer/tool-scope.ts';
import type { Turn } from './turn-state.ts';

/**
 * Names beyond this are only counted: 45 schemas give 40 names and a loadedToolNamesTruncated of
 * 5, and 40 or fewer give 0.
 */
const TOOL_NAMES_SHOWN = 40;

/** What a request was made of, in numbers: enough to tell why it was long, and none of its text. */
export function roundRequestSnapshot(
  turn: Turn,
  round: number,
  { model }: RoundRequestParams,
  systemPrompt: string,
  schemas: readonly ToolSchemaEntry[],
): Record<string, unknown> {
  const { loop, scope, options, sessionId, promotedToolNames } = turn;
  const rows = loop.history.getMessages();
  const results = rows.filter((row) => row.role === 'tool_result');
  // Goes by role alone, so assistant rows that requestRows leaves out as system notices are still
  // counted.
  const count = (role: string) => rows.filter((row) => row.role === role).length;
  // One result can bear several marks, so these counts may overlap and need not add up to
  // toolResultCount.
  const marked = (mark: 'compactedAt' | 'truncated' | 'serializedStub') =>
    results.filter(({ meta }) => meta?.[mark]).length;
  // Joined without a separator, so that its length is exactly the sum of the contents.
  const text = results.map(({ content }) => content).join('');
  const { identity, preflight } = resolveCompactionPreflightBudget(loop);
  return {
    sessionId,
    round,
    assistantRoundIndex: count('assistant'),
    inputOrigin: options.inputOrigin,
    runtimeIdentity: identity,
    model,
    preflightThresholdTokens: preflight,
    promptChars: systemPrompt.length,
    messageCount: rows.length,
    messageRoleCounts: {
      user: count('user'),
      assistant: count('assistant'),
      tool_result: results.length,
    },
    projection: loop.lastRoundInputProjection,
    toolResultCount: results.length,
    toolResultChars: text.length,
    toolResultTokens: estimateTokens(text),
    compactedToolResultCount: marked('compactedAt'),
    truncatedToolResultCount: marked('truncated'),
    serializedStubToolResultCount: marked('serializedStub'),
    assistantToolCallCount: rows.reduce(
      (sum, row) => sum + (row.role === 'assistant' ? (row.toolCalls?.length ?? 0) : 0),
      0,
    ),
    loadedToolNames: schemas.slice(0, TOOL_NAMES_SHOWN).map(({ name }) => name),
    loadedToolNamesTruncated: Math.max(0, schemas.length - TOOL_NAMES_SHOWN),
    activePluginIds: [...scope.activePluginIds],
    toolExposure: toolExposure(loop, scope, schemas, promotedToolNames, loop.lastRoundInputProjection),
  };
}
