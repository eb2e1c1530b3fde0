import type { ChatMessage, ThinkingBlock } from '../../shared/chat-message.ts';
import type { CustomProviderWire } from '../../shared/models/llm-settings.ts';
import type { ProviderPresetAddress } from '../../shared/models/provider-preset.ts';
import type { ReasoningEffort } from '../../shared/models/reasoning-levels.ts';
import type { LLMVendor } from '../../shared/models/vendors.ts';
import type { SubscriptionRuntimeSelection, TurnUsageRecord } from '../../shared/subscription-runtimes.ts';
import type { TokenUsage } from '../../shared/turn-summary.ts';
import type { FetchFunction } from '../permissions/network/safe-fetch.ts';
import type { ProviderErrorDiagnostics } from './errors.ts';

// Every model call of the host goes through this contract: the engine hands over one request and reads one
// sequence of events, whoever answers at the other end.
export interface LlmProvider {
  readonly vendor: LLMVendor;
  /**
   * Ends with one "message_complete" or one "error"; readers stop at either. An abort, and what fails before
   * the call starts, may be thrown instead.
   */
  streamTurn(request: ModelTurnRequest): AsyncIterable<ProviderStreamEvent>;
  projectRequestInput?(request: InputProjectionRequest): RequestInputProjection | undefined;
  listSubscriptionModels?(): Promise<string[]>;
  /** Present only when a subscription runtime answers. */
  readonly subscriptionRuntime?: SubscriptionRuntimeSelection;
}

export interface ModelTurnRequest {
  systemPrompt: string;
  messages: ChatMessage[];
  tools?: ToolSchemaEntry[];
  model: string;
  outputTokenLimit?: number;
  /** What the route asked for before the model's ceiling cut it; a fallback model starts from this one. */
  requestedOutputTokenLimit?: number;
  outputCeiling?: number | null;
  outputCeilingSource?: string;
  catalogModel?: string;
  modelCapabilities?: { inputModalities?: unknown; toolCall?: unknown; reasoning?: unknown };
  enableThinking?: boolean;
  thinkingBudgetTokens?: number;
  requestedThinkingBudgetTokens?: number;
  reasoningEffort?: ReasoningEffort;
  continuationPrefill?: boolean;
  streamSmoothing?: string;
  abortSignal?: AbortSignal;
}

/** A tool as it is offered to a model; the owner fields are the host's and stay here. */
export interface ToolSchemaEntry {
  name: string;
  description: string;
  input_schema: Record<string, unknown>;
  source?: string;
  category?: string;
  pluginId?: string;
  workerId?: string;
  mcpServerId?: string;
}

export interface InputProjectionRequest {
  systemPrompt: string;
  messages: ChatMessage[];
  toolSchemas: ToolSchemaEntry[];
  continuationPrefill?: boolean;
  enableThinking?: boolean;
  thinkingBudgetTokens?: number;
}

export interface RequestInputProjection {
  totalTokens: number;
  systemPromptTokens: number;
  messageTokens: number;
  toolSchemaTokens: number;
}

export type ProviderStreamEvent =
  | { type: 'text_delta'; text: string }
  | { type: 'reasoning_delta'; text: string }
  | ProviderToolCallEvent
  | ProviderMessageCompleteEvent
  | ProviderErrorEvent;

export interface ProviderToolCallEvent {
  type: 'tool_call';
  id: string;
  name: string;
  /** Empty when the model's arguments were unusable; `invalidInput` then says why and the call must not run. */
  input: Record<string, unknown>;
  invalidInput?: InvalidToolInput;
}

export interface InvalidToolInput {
  raw: string;
  reason: 'unparsable-json' | 'non-object';
  rawChars: number;
}

export interface ProviderMessageCompleteEvent {
  type: 'message_complete';
  stopReason: 'tool_use' | 'max_tokens' | 'end_turn';
  thinkingBlocks?: ThinkingBlock[];
  usage?: TokenUsage;
  subscriptionUsage?: TurnUsageRecord;
}

export interface ProviderErrorEvent {
  type: 'error';
  /** For the user and the log; free of secrets. */
  error: string;
  classification?: string;
  code?: string;
  providerError?: ProviderErrorDiagnostics;
}

/** What a provider for one endpoint is built from. `model` is for the caller's books; each request names its own. */
export interface VendorProviderConfig {
  vendor: LLMVendor;
  apiKey: string;
  model: string;
  baseUrl?: string;
  fetch?: FetchFunction;
  wire?: CustomProviderWire;
  /** Forces the Responses wire of an OpenAI route. */
  openaiWire?: 'responses';
  vertexProject?: string;
  vertexLocation?: string;
  providerMetadata?: ProviderPresetAddress;
}

export type ProviderFactory = (config: VendorProviderConfig) => LlmProvider;
