import type { ChatMessage, UserContentPart, UserMessage } from '../../../shared/chat-message.ts';
import type { RequestInputProjection, ToolSchemaEntry } from '../../models/provider.ts';
import { appendRequestOnlyTexts } from '../../models/provider-text.ts';
import type { RequestProjectionContext, RolePrompt, TurnMemoryInjectionRecord, TurnToolScope } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { evictToolResultImages } from '../history/request-compaction.ts';
import { projectRequestInputTokens } from '../history/request-estimate.ts';
import { repairToolHistory } from '../history/tool-history-repair.ts';

// What a request is made of: the system prompt, the tools, the history as a provider may see it, and what the host adds
// for this one turn. The same parts serve the request itself and the guess at its size.

export interface TurnContextSeed {
  /** The source of a staged prompt. */
  turnSource?: string;
  record?: TurnMemoryInjectionRecord;
}

export function buildSystemPromptForScope(
  { deps, sessionId: current }: ConversationLoop,
  scope: TurnToolScope,
  role?: RolePrompt,
  sessionId: string = current,
): string {
  const builder = deps.systemPromptBuilder;
  if (!builder) {
    return [deps.settingsService.get('chat').systemPrompt, role?.systemPromptAdd].filter((text) => text).join('\n\n');
  }
  builder.setToolScope(scope);
  builder.setActiveSessionId(sessionId);
  builder.setActiveRolePrompt(role ?? null);
  try {
    return builder.build();
  } finally {
    builder.setActiveSessionId(null);
    builder.setActiveRolePrompt(null);
  }
}

export async function buildTurnContext(
  { deps }: ConversationLoop,
  input: string,
  seed: TurnContextSeed | null,
): Promise<string | undefined> {
  return deps.systemPromptBuilder?.buildTurnContext(input, seed?.turnSource, seed?.record);
}

export interface CurrentRequest {
  systemPrompt: string;
  toolSchemas: ToolSchemaEntry[];
  turnContext?: string;
}

export function estimateCurrentRequestProjection(
  { history, provider, settingsService }: ConversationLoop,
  { systemPrompt, toolSchemas, turnContext }: CurrentRequest,
): RequestInputProjection {
  const messages = requestRows(history.getMessages(), turnContext === undefined ? [] : [turnContext]);
  return projectRequestInputTokens(
    { systemPrompt, messages, toolSchemas },
    {
      vendor: provider?.vendor ?? settingsService.get('llm').provider,
      projectRequestInput: provider?.projectRequestInput && ((request) => provider.projectRequestInput!(request)),
    },
  );
}

export type ProjectionArguments = [
  scope: TurnToolScope,
  seed: TurnContextSeed | null,
  role: RolePrompt | undefined,
  toolSchemas: ToolSchemaEntry[],
  sessionId?: string,
  input?: string,
];

export async function createRequestProjectionContext(
  loop: ConversationLoop,
  ...[scope, seed, role, toolSchemas, sessionId = loop.sessionId, input = '']: ProjectionArguments
): Promise<RequestProjectionContext> {
  const turnContext = await buildTurnContext(loop, input, seed);
  return projectionContext(loop, toolSchemas, turnContext, () =>
    buildSystemPromptForScope(loop, scope, role, sessionId),
  );
}

export function projectionContext(
  loop: ConversationLoop,
  toolSchemas: ToolSchemaEntry[],
  turnContext: string | undefined,
  buildPrompt: () => string,
): RequestProjectionContext {
  return {
    systemPrompt: buildPrompt(),
    toolSchemas,
    estimateCurrent: () =>
      estimateCurrentRequestProjection(loop, { systemPrompt: buildPrompt(), toolSchemas, turnContext }).totalTokens,
  };
}

/**
 * The rows of one request. One open tool call would have the whole history refused, and some endpoints refuse two user
 * messages in a row; notices of failed turns were never the model's words.
 */
export function requestRows(history: readonly ChatMessage[], addedTexts: readonly string[]): ChatMessage[] {
  const said = history.filter((row) => row.role !== 'assistant' || row.meta?.systemNotice === undefined);
  const rows: ChatMessage[] = [];
  for (const row of repairToolHistory(said).messages) {
    const before = rows.at(-1);
    if (row.role === 'user' && before?.role === 'user') rows[rows.length - 1] = joinUserRows(before, row);
    else rows.push(row);
  }
  return appendRequestOnlyTexts(withoutOldImages(rows), addedTexts);
}

/** Images of tool results go along with at least so many of the newest results. */
const RESULTS_WITH_IMAGES = 20;

/** Screenshots would fill a request. They leave it many at a time: each change of an old row costs the provider's cache. */
function withoutOldImages(rows: ChatMessage[]): ChatMessage[] {
  const results = rows.filter((row) => row.role === 'tool_result').length;
  return evictToolResultImages(rows, RESULTS_WITH_IMAGES + (results % RESULTS_WITH_IMAGES)).messages;
}

const partsOf = (content: UserMessage['content']): UserContentPart[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : content;

const joinUserRows = (first: UserMessage, second: UserMessage): UserMessage => ({
  ...first,
  content:
    typeof first.content === 'string' && typeof second.content === 'string'
      ? `${first.content}\n\n${second.content}`
      : [...partsOf(first.content), ...partsOf(second.content)],
});
