import { parseArgs } from 'node:util';
import { startModelServer } from './model-server.ts';
import { TRIAL_WORDS, trialReply } from './trial-script.ts';

// node test/model-server/main.ts [--port 11434]
// A model to try Qor with, without an account. It takes the place of a local server that Qor knows by its usual port.
const USUAL_PORT = 11_434;
const { values } = parseArgs({ options: { port: { type: 'string' } } });
const options = { script: trialReply, models: ['trial-model', 'trial-model-mini'] };

const server = values.port
  ? await startModelServer({ ...options, port: Number(values.port) })
  : await startModelServer({ ...options, port: USUAL_PORT }).catch(() => startModelServer(options));

const address = server.baseUrl('openai-chat');
console.log(`A model answers at ${address}

In Qor open Settings, Models, and choose the provider "Ollama".
${server.port === USUAL_PORT ? 'Its address is already right' : `Set its address to ${address}`}; it needs no key. Update the model list, choose "trial-model", and write to it.

What you write decides what happens:
${TRIAL_WORDS.map(([word, effect]) => `  ${word.padEnd(20)} ${effect}`).join('\n')}

The other wires: Claude and OpenAI at ${server.baseUrl('claude')}, Gemini at ${server.baseUrl('gemini')}, with any key.
Ctrl+C ends it.`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void server.close());
