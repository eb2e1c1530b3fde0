/*
 * Runs one model turn through the AI SDK for the configured vendor and hands back host events. The
 * turn first settles protocol, reasoning plan and output limit, then builds messages, tools and
 * options from them, and resolveModel supplies the SDK model with its wrapped fetch. The SDK's
 * stream passes through toProviderStreamEvents and then bufferDeltaText. A failure before the
 * stream exists becomes a single error event marked as not retryable; later ones go through the
 * same conversion, which is given the API key as a secret.
 */
import {
  isStepCount,
  jsonSchema,
  type LanguageModel,
  type ProviderMetadata,
  smoothStream,
  streamText,
  type ToolSet,
} from 'ai';
import { catalogModelFor } from '../../../shared/models/catalog-lookup.ts';
import type { ReasoningSupport } from '../../../shared/models/model-capabilities.ts';
import { resolveOutputTokenLimit } from '../../../shared/models/model-limits.ts';
import type { ProviderPresetAddress } from '../../../shared/models/provider-preset.ts';
import { claudeBetaHeaders, claudeRequestShape } from '../../../shared/models/reasoning-levels.ts';
import {
  planReasoning,
  type ReasoningPlan,
  usesOpenAIResponsesWire,
  warnReasoningFallback,
} from '../../../shared/models/reasoning-plan.ts';
import { DEFAULT_OUTPUT_TOKEN_LIMIT } from '../../../shared/models/token-limits.ts';
import { customProviderWire, DEFAULT_THINKING_BUDGET_TOKENS } from '../../../shared/models/vendor-settings.ts';
import { isOpenAICompatibleVendor, type LLMVendor } from '../../../shared/models/vendors.ts';
import { applyToolResultStubs } from '../../conversation/history/projection.ts';
import { createLogger } from '../../logging/logger.ts';
import type { FetchFunction } from '../../permissions/network/safe-fetch.ts';
import { streamFrom } from '../provider-stream.ts';
import type { LlmProvider, ModelTurnRequest, ProviderErrorEvent, ProviderStreamEvent } from '../provider.ts';
import { CACHE_CONTROL, placeCacheBreakpoints } from './cache-breakpoints.ts';
import { carriesToolResultImages, toSdkMessages } from './messages.ts';
import {
  enforceOutputLimitFetch,
  type ObservedLimits,
  observeOutputLimitFetch,
  type OutputLimitShape,
} from './output-limit-fetch.ts';
import { rewriteSchemaPatterns } from './schema-patterns.ts';
import {
  type AdapterExtras,
  azureModel,
  claudeModel,
  COMPATIBLE_OPTIONS,
  compatibleModel,
  geminiModel,
  openAiModel,
  type SdkModelRoute,
  vertexModel,
} from './sdk-models.ts';
import { errorEvent, toProviderStreamEvents } from './stream-events.ts';
import { watchSilence } from './stream-watch.ts';
import { bufferDeltaText, normalizeHistoryAliases } from './tool-alias.ts';

const log = createLogger('models');
/**
 * Maps the wire chosen for a custom endpoint to the vendor whose protocol it speaks.
 */
const WIRE_PROTOCOLS = {
  'anthropic-messages': 'claude',
  'google-gemini': 'gemini',
  'openai-responses': 'openai',
  'openai-chat': 'openai-compatible',
} as const satisfies Record<string, LLMVendor>;

/** The provider that talks to model endpoints itself. It keeps nothing from one call to the next. */
export class UnifiedSdkProvider implements LlmProvider {
  readonly vendor: LLMVendor;
  readonly vendorSlot: LLMVendor;
  readonly apiKey: string;
  readonly baseUrl?: string;
  readonly customFetch?: FetchFunction;
  readonly extras: AdapterExtras;
  readonly providerMetadata?: ProviderPresetAddress;

  constructor(
    vendor: LLMVendor,
    apiKey: string,
    baseUrl?: string,
    customFetch?: FetchFunction,
    extras: AdapterExtras = {},
    providerMetadata?: ProviderPresetAddress,
  ) {
    this.vendor = vendor;
    this.vendorSlot = vendor;
    this.apiKey = apiKey;
    // A blank address becomes undefined, so the checks for a missing one catch it as well.
    this.baseUrl = baseUrl?.trim() || undefined;
    this.customFetch = customFetch;
    this.extras = extras;
    this.providerMetadata = providerMetadata;
  }

  /**
   * A custom endpoint with the wire 'anthropic-messages' counts as 'claude' here. One with a
   * preset address keeps 'openai-compatible', and so does not follow extras.wire.
   */
  get protocolVendor(): LLMVendor {
    return this.#isPlainCustom ? WIRE_PROTOCOLS[customProviderWire(this.extras.wire)] : this.vendor;
  }

  get #isPlainCustom(): boolean {
    return this.vendor === 'openai-compatible' && !this.providerMetadata;
  }

  /**
   * A custom endpoint is decided by its configured wire alone and an OpenAI setting can force the
   * answer; only then does the shared rule look at the model.
   */
  usesResponsesWire(model: string, reasoning?: ReasoningSupport, baseUrl = this.baseUrl): boolean {
    if (this.#isPlainCustom) return this.extras.wire === 'openai-responses';
    if (this.vendor === 'openai' && this.extras.openaiWire === 'responses') return true;
    return usesOpenAIResponsesWire(this.vendor, model, reasoning, baseUrl);
  }

  async resolveModel(
    model: string,
    useResponses: boolean,
    outputLimit?: OutputLimitShape,
    onLimits?: (limits: ObservedLimits) => void,
  ): Promise<LanguageModel> {
    const protocol = this.protocolVendor;
    if (this.#isPlainCustom && !this.baseUrl) throw new Error('Custom provider baseUrl is required');
    // Has to come before a model is built, since its messages name the problem without quoting the
    // address or key.
    this.#checkRoute();
    // Innermost of the wrappers, so it watches the real connection. On the Claude protocol a
    // request meets enforceOutputLimitFetch first, then observeOutputLimitFetch, then this one, as
    // far as each is wanted.
    let fetch = watchSilence(this.customFetch ?? globalThis.fetch);
    if (protocol === 'claude') {
      if (onLimits) fetch = observeOutputLimitFetch(onLimits, fetch);
      if (outputLimit) fetch = enforceOutputLimitFetch(outputLimit, fetch);
    }
    const route: SdkModelRoute = { apiKey: this.apiKey, baseUrl: this.baseUrl, fetch, extras: this.extras };

    switch (protocol) {
      case 'claude':
        return claudeModel(route, model);
      case 'gemini':
        return geminiModel(route, model);
      case 'openai':
        return openAiModel(route, model, useResponses);
      case 'azure-foundry':
        if (!this.baseUrl) {
          throw new Error('azure-foundry: baseUrl is required, such as https://<resource>.openai.azure.com/openai/v1');
        }
        return azureModel(route, this.baseUrl, model);
      case 'vertex-ai':
        return vertexModel(route, model, isVertexClaude(model));
    }
    // What is left must be a vendor on the OpenAI-compatible protocol; an unknown one fails here
    // and not at some wrong endpoint.
    if (!isOpenAICompatibleVendor(protocol)) throw new Error(`unknown vendor slot: ${String(protocol)}`);
    // The address of a preset goes before the configured one, in the same order as in #checkRoute.
    const baseUrl = this.providerMetadata?.baseUrl || this.baseUrl;
    if (!baseUrl) throw new Error(`${UnifiedSdkProvider.name} (${protocol}): baseUrl is required`);
    return compatibleModel(route, baseUrl, model);
  }

  /** What would otherwise fail in the middle of a call, with the key in the failure's text. */
  #checkRoute(): void {
    const baseUrl = this.providerMetadata?.baseUrl || this.baseUrl;
    // URL.parse returns null for text that is no address, while undefined means that none was
    // given. Only the first is an error here.
    const url = baseUrl ? URL.parse(baseUrl) : undefined;
    if (url === null || (url && !['http:', 'https:'].includes(url.protocol))) {
      throw new Error('The model endpoint must be an http or https address.');
    }
    if (url?.username || url?.password) throw new Error('The model endpoint must not include credentials.');
    // Printable ASCII from space to tilde is allowed, so 'two\nlines' fails on its line break. An
    // empty key passes, which Vertex relies on when it signs in by other means.
    if (/[^\x20-\x7e]/.test(this.apiKey)) throw new Error('The API key holds characters that no key can have.');
  }

  streamTurn(request: ModelTurnRequest): AsyncIterable<ProviderStreamEvent> {
    // Shared by failures before and during the stream, so both have the key taken out and get the
    // image code.
    const toErrorEvent = (error: unknown) => withImageCode(errorEvent(error, [this.apiKey]), request);
    return streamFrom(async () => {
      try {
        // The await matters: without it a rejected #start would slip past this catch.
        return await this.#start(request, toErrorEvent);
      } catch (error) {
        const event = toErrorEvent(error);
        // Nothing was sent, and the same settings will fail the same way.
        return single({ ...event, providerError: { ...event.providerError!, isRetryable: false } });
      }
    });
  }

  async #start(
    request: ModelTurnRequest,
    toErrorEvent: (error: unknown) => ProviderErrorEvent,
  ): Promise<AsyncIterable<ProviderStreamEvent>> {
    const { model, catalogModel } = request;
    // Claude on Vertex speaks the Claude protocol, but protocolVendor still says 'vertex-ai' for
    // it. This value shapes messages, caching and the output limit, while resolveModel goes by
    // protocolVendor.
    const protocol = this.vendor === 'vertex-ai' && isVertexClaude(model) ? 'claude' : this.protocolVendor;
    const route = { vendor: this.vendor, model, catalogModel, baseUrl: this.baseUrl };
    const reasoning = request.modelCapabilities?.reasoning as ReasoningSupport | undefined;
    // Decided once and handed to the model, the messages and the options, which must agree on the
    // wire.
    const useResponses = this.usesResponsesWire(model, reasoning);
    const plan = planReasoning({
      ...route,
      enableThinking: request.enableThinking === true,
      budgetTokens: request.thinkingBudgetTokens ?? DEFAULT_THINKING_BUDGET_TOKENS,
      requestedEffort: request.reasoningEffort,
      reasoning,
    });
    warnReasoningFallback({ ...route, identity: `${this.vendor}/${model}` }, plan, (message) => log.warn(message));

    const isClaude = protocol === 'claude';
    // Stays false without a numeric thinking plan, and then no beta header is sent.
    const interleavedThinking =
      plan?.kind === 'anthropic-numeric' &&
      claudeRequestShape(catalogModelFor(this.vendor, model, catalogModel, this.baseUrl)?.model).interleavedThinking;
    // The Claude protocol wants a limit, and without one the SDK guesses a small one for a model that it does not know.
    const limit =
      request.outputTokenLimit ??
      (isClaude
        ? resolveOutputTokenLimit({
            ...route,
            requested: { value: DEFAULT_OUTPUT_TOKEN_LIMIT, source: 'host-default' },
          }).effective
        : undefined);
    // Tests protocolVendor and not protocol, the same condition under which resolveModel applies
    // it, so Claude on Vertex gets none. reportedCeiling is true only when the limit in use equals
    // a ceiling that the provider itself reported.
    const outputLimit =
      this.protocolVendor === 'claude' && limit !== undefined
        ? {
            outputTokenLimit: limit,
            reportedCeiling: request.outputCeilingSource === 'provider-reported' && request.outputCeiling === limit,
            numericThinking: plan?.kind === 'anthropic-numeric',
            interleavedThinking,
          }
        : undefined;

    // Stops after one step: tool calls go out as events, and the host runs them and starts the
    // next turn.
    const { stream } = streamText({
      model: await this.resolveModel(model, useResponses, outputLimit),
      ...(request.systemPrompt.trim() && {
        instructions: {
          role: 'system' as const,
          content: request.systemPrompt,
          ...(isClaude && { providerOptions: CACHE_CONTROL }),
        },
      }),
      messages: sdkMessages(request, protocol, useResponses),
      tools: toolSet(request.tools),
      maxOutputTokens: limit,
      providerOptions: { ...reasoningOptions(plan, useResponses), ...continuationOptions(request, plan, useResponses) },
      headers: interleavedThinking ? { 'anthropic-beta': claudeBetaHeaders({ interleavedThinking }).join(',') } : {},
      abortSignal: request.abortSignal,
      maxRetries: 0, // attempts are counted where they can be shown
      stopWhen: isStepCount(1),
      experimental_transform: smoothing(request.streamSmoothing),
      telemetry: { recordInputs: false, recordOutputs: false },
      // Without a handler the SDK would print the error to the console.
      onError: () => undefined, // it comes in the stream too
      onWarning: ({ warnings }) => log.debug({ warnings }, 'the model SDK left something out of a request'),
    });
    // The alias filter comes last because it works on host events, and has to see neighbouring
    // deltas together to find a name split between them.
    return bufferDeltaText(toProviderStreamEvents(stream, protocol, toErrorEvent));
  }
}

async function* single(event: ProviderStreamEvent) {
  yield event;
}

/** One vendor serves the models of two catalogue providers, and each of them speaks a protocol of its own. */
const isVertexClaude = (model: string) => catalogModelFor('vertex-ai', model)?.provider === 'google-vertex-anthropic';

/**
 * Old tool results are stubbed and alias names replaced before the rows are converted. Only the
 * Claude protocol goes on to cache breakpoints.
 */
function sdkMessages(request: ModelTurnRequest, protocol: string, useResponses: boolean) {
  const rows = normalizeHistoryAliases(applyToolResultStubs(request.messages));
  // Where the wire cannot carry images inside a tool result, they travel in a user message derived
  // from it.
  const imageWire = useResponses || carriesToolResultImages(protocol) ? 'native' : 'derived-user';
  if (protocol !== 'claude') return toSdkMessages(rows, protocol, imageWire);
  const last = rows.at(-1);
  // splice also takes the row out of rows, so it is not converted twice below. The array is a
  // fresh one from normalizeHistoryAliases, and the request's own list stays whole.
  const passing = last?.role === 'user' && last.meta?.requestOnly ? rows.splice(-1) : [];
  return placeCacheBreakpoints(
    toSdkMessages(rows, protocol, imageWire),
    toSdkMessages(passing, protocol, imageWire),
    last?.meta?.requestOnlyParts,
  );
}

/**
 * The tools have no execute function, so the SDK reports a call and does not run it. An empty list
 * gives undefined. Of two tools with the same name, the later one wins.
 */
function toolSet(tools: ModelTurnRequest['tools']): ToolSet | undefined {
  if (!tools?.length) return undefined;
  return Object.fromEntries(
    tools.map(({ name, description, input_schema }) => [
      name,
      { description, inputSchema: jsonSchema(rewriteSchemaPatterns(input_schema)) },
    ]),
  );
}

/**
 * Turns the plan into options under the name by which each SDK provider looks for its own.
 * Undefined is fine for the caller, as spreading it adds nothing.
 */
function reasoningOptions(plan: ReasoningPlan | undefined, useResponses: boolean): ProviderMetadata | undefined {
  switch (plan?.kind) {
    case undefined:
    case 'none':
      return undefined;
    case 'openai-effort': {
      const options = { reasoningEffort: plan.effort, ...(useResponses && { reasoningSummary: 'auto' }) };
      // The plan does not say which of the two SDK providers will serve the call, so both names
      // get the same options.
      return { openai: options, azure: options };
    }
    case 'endpoint-reasoning': {
      // A plan without an effort sends null in that field and does not leave it out.
      const { control, effort = null } = plan;
      // This control is a plain switch, so an effort in the plan has no place in it.
      if (control === 'include_reasoning') return { [COMPATIBLE_OPTIONS]: { include_reasoning: true } };
      return {
        [COMPATIBLE_OPTIONS]: control === 'reasoning' ? { reasoning: { effort } } : { reasoningEffort: effort },
      };
    }
    case 'anthropic-numeric':
      return { anthropic: { thinking: { type: 'enabled', budgetTokens: plan.budgetTokens } } };
    case 'anthropic-adaptive': {
      const thinking = { type: 'adaptive', display: 'summarized' };
      return { anthropic: { thinking, ...(plan.effort && { effort: plan.effort }) } };
    }
  }
}

/** The server goes on with the last message instead of answering it. */
function continuationOptions(
  { continuationPrefill }: ModelTurnRequest,
  plan: ReasoningPlan | undefined,
  useResponses: boolean,
): ProviderMetadata {
  if (!continuationPrefill) return {};
  // The caller merges both option sets by a shallow spread, where this entry replaces the one from
  // reasoningOptions. The reasoning settings are therefore copied in here, or a continued turn
  // would lose them.
  const others = reasoningOptions(plan, useResponses)?.[COMPATIBLE_OPTIONS];
  return { [COMPATIBLE_OPTIONS]: { ...others, continue_final_message: true, add_generation_prompt: false } };
}

/**
 * Any value but 'word' or 'line' means no transform, and deltas keep the sizes in which they came.
 */
function smoothing(wanted: string | undefined) {
  return wanted === 'word' || wanted === 'line' ? smoothStream({ chunking: wanted }) : undefined;
}

/** Lets the engine send the same turn again without its images, and tell the user why. */
function withImageCode(event: ProviderErrorEvent, request: ModelTurnRequest): ProviderErrorEvent {
  // Images sit in tool results or in the parts of a user message; content that is a plain string
  // holds none.
  const hasImage = request.messages.some((row) =>
    row.role === 'tool_result'
      ? row.image
      : row.role === 'user' && typeof row.content !== 'string' && row.content.some((part) => part.type === 'image'),
  );
  // Needs a word for images and a phrase of refusal. "This model does not support image input."
  // has both, by 'image' and 'not support'.
  const refusesImages =
    /\b(images?|image_url|vision|multimodal)\b/i.test(event.error) &&
    /not support|n't support|unsupported|no endpoints|not a (?:vision|multimodal)/i.test(event.error);
  // Replaces a code that the event may already have.
  return hasImage && refusesImages ? { ...event, code: 'image-input-unsupported' } : event;
}
