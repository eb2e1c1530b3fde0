import { streamFrom } from './provider-stream.ts';
import type { LlmProvider, ModelTurnRequest, ProviderStreamEvent, VendorProviderConfig } from './provider.ts';

// The model SDK takes a moment to load, which a start without a model call should not pay for.
export class LazySdkProvider implements LlmProvider {
  readonly vendor: LlmProvider['vendor'];
  readonly #config: VendorProviderConfig;
  readonly #load: (config: VendorProviderConfig) => Promise<LlmProvider>;
  #inner?: Promise<LlmProvider>;

  constructor(config: VendorProviderConfig, load = loadAdapter) {
    this.vendor = config.vendor;
    this.#config = config;
    this.#load = load;
  }

  getInner(): Promise<LlmProvider> {
    return (this.#inner ??= this.#load(this.#config).catch((error: unknown) => {
      this.#inner = undefined; // the next call tries again
      throw error;
    }));
  }

  streamTurn(request: ModelTurnRequest): AsyncIterable<ProviderStreamEvent> {
    return streamFrom(async () => (await this.getInner()).streamTurn(request));
  }
}

async function loadAdapter(config: VendorProviderConfig): Promise<LlmProvider> {
  const { UnifiedSdkProvider } = await import('./sdk-adapter/unified-sdk-provider.ts');
  const { vendor, apiKey, baseUrl, fetch, vertexProject, vertexLocation, openaiWire, wire, providerMetadata } = config;
  const extras = { vertexProject, vertexLocation, ...(openaiWire && { openaiWire }), ...(wire && { wire }) };
  return new UnifiedSdkProvider(vendor, apiKey, baseUrl, fetch, extras, providerMetadata);
}

export const createVendorProvider = (config: VendorProviderConfig): LlmProvider => new LazySdkProvider(config);
