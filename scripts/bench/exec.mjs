// One prompt from a command line, from the start of the program to its end, against the smallest program that the model
// SDK allows: the same local server streams the answer to both. Then the memory that it takes.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { performance } from 'node:perf_hooks';

const ROUNDS = 15;
const MEMORY_MB = 150;
const root = join(import.meta.dirname, '..', '..');

export const rows = [
  { name: 'headless: a prompt, from launch to exit', limit: 1.5, run: () => medians('ms') },
  {
    name: `headless: memory of a prompt (MB, for ms)`,
    limit: 1,
    // The baseline of the runs gives way to a fixed 150 MB, so the ratio is the share of that
    // allowance: 75 MB prints as 0.50, and the limit of 1 means 150 MB.
    run: async () => ({ ...(await medians('mb')), baseline: MEMORY_MB }),
  },
];

const SMALLEST = `
import { streamText } from 'ai';
import { createOpenAICompatible } from '@ai-sdk/openai-compatible';
const model = createOpenAICompatible({ name: 'bench', baseURL: process.argv[2], includeUsage: true })('test-model');
for await (const text of streamText({ model, prompt: 'go' }).textStream) process.stdout.write(text);
`;

/**
 * Holds the promise of the one series of runs, so that both rows read the same launches and the
 * second costs no time of its own.
 */
let measured;

async function medians(unit) {
  measured ??= measure();
  const { baseline, program } = await measured;
  // With 15 runs the index is 7, the eighth of the sorted values, so a few slow launches do not
  // move the figure.
  const median = (list) => list.map((run) => run[unit]).toSorted((a, b) => a - b)[list.length >> 1];
  return { baseline: median(baseline), measured: median(program) };
}

async function measure() {
  const [{ startModelServer }, { headlessHome }] = await Promise.all([
    import('../../test/model-server/model-server.ts'),
    import('../../src/main/headless/headless-process.fixture.ts'),
  ]);
  const cleanUps = [];
  // The fixture registers its cleaning through `after`, as with a test context; here the functions
  // are collected and called in the `finally` below.
  const home = headlessHome({ after: (cleanUp) => cleanUps.push(cleanUp) });
  const server = await startModelServer({ script: { text: 'Here is the answer.' } });
  home.setModel(server);
  const smallest = join(root, 'node_modules', '.cache', `smallest-${process.pid}.mjs`); // where it finds the SDK
  mkdirSync(dirname(smallest), { recursive: true });
  writeFileSync(smallest, SMALLEST);
  const env = { ...home.environment, NODE_COMPILE_CACHE: join(home.home, '..', 'compiled') };
  const options = { env, cwd: home.workspace };
  const runs = { baseline: [], program: [] };
  try {
    // Rounds -3 to -1 are run and dropped, 0 to 14 are kept. The two programs take turns within a
    // round, so a change in the machine's load meets both.
    for (let round = -3; round < ROUNDS; round += 1) {
      const baseline = await launch(process.execPath, [smallest, server.baseUrl('openai-chat')], options);
      const program = await launch(join(root, 'bin', 'qor-headless'), ['--exec=go'], options);
      if (round < 0) continue; // the first runs fill the caches
      runs.baseline.push(baseline);
      runs.program.push(program);
    }
  } finally {
    await server.close();
    cleanUps.forEach((cleanUp) => cleanUp());
    rmSync(smallest, { force: true });
  }
  return runs;
}

async function launch(command, args, options) {
  const begin = performance.now();
  const child = spawn(command, args, { ...options, stdio: ['ignore', 'pipe', 'ignore'] });
  let answer = '';
  let mb = 0;
  child.stdout.setEncoding('utf8').on('data', (text) => {
    answer += text;
    // Sampled at each piece of output, because the entry in `/proc` is gone once the process has
    // ended. A failed reading keeps the last value, and what the program takes after its last
    // output is not seen.
    mb = peakMemory(child.pid) ?? mb;
  });
  // 'close' comes after the output streams have ended, whereas 'exit' may come before the last
  // text has been read.
  const [code] = await once(child, 'close');
  const ms = performance.now() - begin;
  if (code !== 0 || !answer.includes('answer')) throw new Error(`${command} ended with ${code}: ${answer}`);
  return { ms, mb };
}

function peakMemory(pid) {
  try {
    // VmHWM is the highest resident memory so far, in kB: 153600 gives 150.
    return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024;
  } catch {
    return undefined; // it has ended, or this is no Linux
  }
}
