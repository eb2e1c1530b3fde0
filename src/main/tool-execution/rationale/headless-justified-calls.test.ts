import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type ModelServerRequest, type Reply, startModelServer } from '../../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../../headless/headless-process.fixture.ts';
import { permissionsFilePath, updatePermissionRulesFile } from '../../permissions/rules/user-rules-file.ts';

const PROMPT = 'Please write odd.txt for me.';

/** The schema says what the answer has to repeat. */
function justify({ body }: ModelServerRequest): Reply {
  const [tool] = body['tools'] as { function: { name: string; parameters: { properties: Record<string, Field> } } }[];
  const { name, parameters } = tool!.function;
  const bound = Object.entries(parameters.properties).flatMap(([member, field]) => {
    const value = member === 'choice' ? undefined : (field.enum?.[0] ?? field.minimum);
    return value === undefined ? [] : [[member, value]];
  });
  const reason = { choice: 'resubmit', rationale: 'The user wants this file.', userQuote: 'write odd.txt' };
  return { toolCalls: [{ name, arguments: { ...Object.fromEntries(bound), ...reason } }] };
}

interface Field {
  readonly enum?: string[];
  readonly minimum?: number;
}

test('a refused call runs once after its reason was heard, and the same call proposed again does not', async (t) => {
  const home = headlessHome(t);
  const open = join(home.home, '..', 'open');
  mkdirSync(open);
  const file = join(open, 'odd.txt');
  const call = (id: string) => ({ id, name: 'write_file', arguments: { path: file, content: 'text' } });
  const steps: string[] = [];
  const server = await startModelServer({
    script(request) {
      const asked = JSON.stringify(request.body);
      const step = (name: string, reply: Reply) => {
        steps.push(name);
        return reply;
      };
      if (asked.includes('security risk classifier'))
        return step('review', { text: '{"level":"high","reason":"odd"}' });
      if (asked.includes('rationale-scope-review')) {
        const level = steps.filter((name) => name === 'second look').length === 0 ? 'low' : 'high';
        const verdict = { level, reason: 'seen', scopeAlignment: 'aligned', scopeReasons: ['asked for'] };
        return step('second look', { text: JSON.stringify(verdict) });
      }
      if (asked.includes('justify_tool_call')) return step('reason', justify(request));
      if (!steps.includes('call')) return step('call', { toolCalls: [call('a')] });
      if (steps.includes('again')) return step('end', { text: 'Done.' });
      steps.push(existsSync(file) ? 'has run' : 'has not run');
      rmSync(file, { force: true });
      return step('again', { toolCalls: [call('b')] });
    },
  });
  t.after(() => server.close());
  home.setModel(server, { permissions: { additionalDirectories: [open] } });
  process.env.QOR_HOME = home.home;
  await updatePermissionRulesFile(permissionsFilePath(), (rules) => {
    rules.mode = 'auto';
  });
  home.environment.TEST_PROMPT = PROMPT;
  const host = startHeadless(home, [], { script: join(import.meta.dirname, 'justified-turn.fixture.ts') });
  await host.says('server-ready');
  host.child.kill('SIGTERM');
  const { code, stderr } = await host.ended;
  assert.equal(code, 0, stderr);
  assert.deepEqual(steps, [
    ...['call', 'review', 'reason', 'second look', 'has run'],
    ...['again', 'reason', 'second look', 'end'], // the reviewer still knows what it said of the call
  ]);
  assert.equal(existsSync(file), false, 'the second call would have written the file again');
  const answers = (server.requests.at(-1)!.body['messages'] as { role: string; content: unknown }[])
    .filter(({ role }) => role === 'tool')
    .map(({ content }) => JSON.stringify(content));
  assert.match(answers[0]!, /"bytes\\":4/);
  assert.match(answers[1]!, /nobody can be asked/);

  const folder = join(home.home, 'audit');
  const rows = readdirSync(folder).find((name) => name.endsWith('.rationale-audit.ndjson'));
  const ends = readFileSync(join(folder, rows!), 'utf8').match(/"state":"(authorized|started|completed|denied)"/g);
  assert.deepEqual(
    ends,
    ['authorized', 'started', 'completed', 'denied'].map((state) => `"state":"${state}"`),
  );
});
