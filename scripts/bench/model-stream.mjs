import { streamText } from 'ai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
import { installModelCatalog } from '../../src/shared/models/catalog.ts';
import { startModelServer } from '../../test/model-server/model-server.ts';
import { FallbackProvider } from '../../src/main/models/fallback.ts';
import { buildProviderFetch } from '../../src/main/models/fetch.ts';
import { createVendorProvider } from '../../src/main/models/provider-lazy.ts';

// What the host adds to a streamed answer: the whole way from the loop's provider to the wire, against the model SDK
// alone, both on the same local server. 2,000 deltas that are there at once show the cost of each; one that comes after
// 10 ms, sooner than any real model answers, shows how much later the first arrives.
const DELTAS = 2_000;
const model = 'bench-model';

const words = Array.from({ length: DELTAS }, (_, index) => `word${index} `);

export const rows = [
  {
    name: 'model stream, first delta',
    limit: 1.2,
    run: () => measure({ text: 'word ', pauseMs: 5 }, 1, 40), // its wire opens with a piece of its own
  },
  {
    name: 'model stream, 2,000 deltas',
    limit: 1.2,
    run: () => measure({ text: words }, DELTAS, 25),
  },
];

async function measure(script, deltas, rounds) {
  installModelCatalog({ schemaVersion: 1, providers: {} });
  const server = await startModelServer({ script });
  const baseUrl = server.baseUrl('openai-chat');
  const sdkModel = createOpenAICompatible({ name: 'bench', baseURL: baseUrl, includeUsage: true })(model);
  const alone = () => streamText({ model: sdkModel, prompt: 'go', maxRetries: 0 }).stream;

  const fetch = buildProviderFetch({ vendor: 'ollama', baseUrl });
  const primary = createVendorProvider({ vendor: 'ollama', apiKey: '', model, baseUrl, fetch });
  const provider = new FallbackProvider(primary, [], async () => '');
  const request = { systemPrompt: '', messages: [{ role: 'user', content: 'go' }], model };
  try {
    return await compare(alone, () => provider.streamTurn(request), deltas, rounds);
  } finally {
    await server.close();
  }
}

/** Takes turns, so that whatever else the machine does meets both alike. */
async function compare(alone, through, deltas, rounds) {
  const times = { baseline: [], measured: [] };
  for (let round = -rounds; round < rounds; round += 1) {
    const baseline = await timeOf(alone, deltas);
    const measured = await timeOf(through, deltas);
    if (round < 0) continue; // warming up
    times.baseline.push(baseline);
    times.measured.push(measured);
  }
  return { baseline: median(times.baseline), measured: median(times.measured) };
}

async function timeOf(start, expected) {
  const begin = performance.now();
  let time;
  let deltas = 0;
  for await (const part of start()) {
    if (part.type !== 'text-delta' && part.type !== 'text_delta') continue;
    deltas += 1;
    if (deltas === expected) time = performance.now() - begin;
  }
  if (deltas !== expected) throw new Error(`${deltas} of ${expected} deltas arrived`);
  return time;
}

const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];
