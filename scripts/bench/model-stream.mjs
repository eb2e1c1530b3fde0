import { streamText } from 'ai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import { installModelCatalog } from '../../src/shared/models/catalog.ts';
import { startModelServer } from '../../test/model-server/model-server.ts';
import { FallbackProvider } from '../../src/main/models/fallback.ts';
import { buildProviderFetch } from '../../src/main/models/fetch.ts';
import { createVendorProvider } from '../../src/main/models/provider-lazy.ts';

// What the host adds to a streamed answer: one of 2,000 deltas through the whole way from the loop's provider to the
// wire, against the model SDK alone. Both speak to the same local server; the first delta is measured with the rest.
const DELTAS = 2_000;
const ROUNDS = 25;
const WARM_UP = 25;
const model = 'bench-model';

export const name = 'model stream, 2,000 deltas';

export async function run() {
  installModelCatalog({ schemaVersion: 1, providers: {} });
  const text = Array.from({ length: DELTAS }, (_, index) => `word${index} `);
  const server = await startModelServer({ script: { text } });
  const baseUrl = server.baseUrl('openai-chat');
  try {
    const sdkModel = createOpenAICompatible({ name: 'bench', baseURL: baseUrl, includeUsage: true })(model);
    const alone = () => streamText({ model: sdkModel, prompt: 'go', maxRetries: 0 }).stream;
    const fetch = buildProviderFetch({ vendor: 'ollama', baseUrl });
    const primary = createVendorProvider({ vendor: 'ollama', apiKey: '', model, baseUrl, fetch });
    const provider = new FallbackProvider(primary, [], async () => '');
    const request = { systemPrompt: '', messages: [{ role: 'user', content: 'go' }], model };
    const through = () => provider.streamTurn(request);

    const times = { alone: [], through: [] };
    for (let round = -WARM_UP; round < ROUNDS; round += 1) {
      const first = await measure(alone, 'text-delta');
      const second = await measure(through, 'text_delta');
      if (round < 0) continue;
      times.alone.push(first);
      times.through.push(second);
    }
    const [baseline, measured] = [summary(times.alone), summary(times.through)];
    return {
      baseline: baseline.total,
      measured: measured.total,
      firstDelta: { baseline: baseline.first, measured: measured.first },
    };
  } finally {
    await server.close();
  }
}

async function measure(start, delta) {
  const begin = performance.now();
  let first;
  let deltas = 0;
  for await (const part of start()) {
    if (part.type !== delta) continue;
    first ??= performance.now() - begin;
    deltas += 1;
  }
  if (deltas !== DELTAS) throw new Error(`${deltas} of ${DELTAS} deltas arrived`);
  return { first, total: performance.now() - begin };
}

const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];
const summary = (rounds) => ({
  first: median(rounds.map((round) => round.first)),
  total: median(rounds.map((round) => round.total)),
});
