/*
 * Adapts one OpenAI connection, by API key or subscription, to the LlmProvider contract and
 * delegates the calls to its transport. Message history and tool schemas are projected first, for
 * a turn as for a token estimate, so both work from the same reduced input.
 */
import type { SubscriptionRuntimeId, SubscriptionRuntimeSelection } from '../../shared/subscription-runtimes.ts';
import { projectHistoryForProvider } from '../conversation/history/projection.ts';
import { projectRequestInputTokens } from '../conversation/history/request-estimate.ts';
import type {
  InputProjectionRequest,
  LlmProvider,
  ModelTurnRequest,
  ProviderStreamEvent,
  RequestInputProjection,
  ToolSchemaEntry,
} from './provider.ts';

export type OpenAiTransport = Pick<LlmProvider, 'streamTurn' | 'projectRequestInput' | 'listSubscriptionModels'>;

export type OpenAiConnection =
  | { kind: 'api-key'; transport: OpenAiTransport }
  | {
      kind: 'codex-subscription' | 'chatgpt-plan';
      transport: OpenAiTransport;
      selection: SubscriptionRuntimeSelection;
    };

const RUNTIME_OF_KIND = {
  'codex-subscription': 'codex',
  'chatgpt-plan': 'chatgpt-plan',
} as const satisfies Record<string, SubscriptionRuntimeId>;

/** OpenAI's models, whichever way the user is connected to them. */
export class OpenAiProvider implements LlmProvider {
  readonly vendor = 'openai';
  readonly subscriptionRuntime?: SubscriptionRuntimeSelection;
  readonly #connection: OpenAiConnection;

  constructor(connection: OpenAiConnection) {
    this.#connection = connection;
    // With an API key `subscriptionRuntime` stays undefined, which is how readers tell the two
    // sorts of connection apart.
    if (connection.kind === 'api-key') return;
    const provider = RUNTIME_OF_KIND[connection.kind];
    const { selection } = connection;
    // The selection must belong to the runtime of its connection kind: "chatgpt-plan" with a
    // "codex" selection throws here, before any request.
    if (selection?.kind !== 'subscription' || selection.provider !== provider) {
      throw new Error('invalid OpenAI subscription connection');
    }
    const { model } = selection;
    // A frozen copy, so later changes to the caller's selection do not alter what this provider
    // reports. An empty model is left out.
    this.subscriptionRuntime = Object.freeze({ kind: 'subscription', provider, ...(model && { model }) });
  }

  async listSubscriptionModels(): Promise<string[]> {
    const { kind, transport } = this.#connection;
    // An API key connection is refused even if its transport could list models.
    if (kind === 'api-key' || !transport.listSubscriptionModels) {
      throw new Error('model catalog unavailable for this connection');
    }
    return transport.listSubscriptionModels();
  }

  projectRequestInput(request: InputProjectionRequest): RequestInputProjection | undefined {
    const { kind, transport } = this.#connection;
    const projected = {
      ...request,
      messages: projectHistoryForProvider(request.messages),
      toolSchemas: projectToolSchemas(request.toolSchemas),
    };
    // For this kind the transport's own projection is the whole answer, and undefined if it has
    // none.
    if (kind === 'codex-subscription') return transport.projectRequestInput?.(projected);
    return projectRequestInputTokens(projected, {
      vendor: 'openai',
      // Called through the transport so that its method keeps its `this`.
      projectRequestInput: (input) => transport.projectRequestInput?.(input),
    });
  }

  streamTurn(request: ModelTurnRequest): AsyncIterable<ProviderStreamEvent> {
    const messages = projectHistoryForProvider(request.messages);
    // Without tools this is undefined, and spreading it below adds nothing to the request.
    const tools = request.tools && { tools: projectToolSchemas(request.tools) };
    return this.#connection.transport.streamTurn({ ...request, messages, ...tools });
  }
}

/** Who owns a tool is the host's affair. */
const projectToolSchemas = (tools: ToolSchemaEntry[]): ToolSchemaEntry[] =>
  tools.map(({ name, description, input_schema }) => ({ name, description, input_schema }));
