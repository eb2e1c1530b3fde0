import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../../headless/headless-process.fixture.ts';
import { acceptHookTrust } from './hook-trust-commands.ts';

test("the user's scripts refuse a call and a prompt in a whole host", async (t) => {
  const listing = { id: 'listing', name: 'agent_list', arguments: {} };
  const server = await startModelServer({ script: [{ toolCalls: [listing] }, { text: 'I may not look.' }] });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  const hooksDir = join(home.workspace, '../../.config/qor/hooks');
  home.environment['HOME'] = join(home.workspace, '../..');
  mkdirSync(hooksDir, { recursive: true });
  const write = (name: string, text: string) => writeFileSync(join(hooksDir, name), text, { mode: 0o700 });
  write('pre-agents.sh', '#!/bin/sh\n# qor-hook-matcher: agent_list\necho "no agents today" >&2\nexit 2\n');
  write('prompt.sh', '#!/bin/sh\n! grep -q password || { echo "no passwords" >&2; exit 2; }\n');
  const handler = { type: 'command', command: './prompt.sh' };
  write('hooks.json', JSON.stringify({ hooks: { UserPromptSubmit: [{ hooks: [handler] }] } }));
  for (const name of ['pre-agents.sh', 'hooks.json']) assert.ok((await acceptHookTrust(name, { hooksDir })).ok);

  const { code, stderr } = await startHeadless(home, ['--exec=Who is here?']).ended;
  assert.equal(code, 0, stderr);
  const answer = JSON.stringify(server.requests.at(-1)!.body['messages']);
  assert.match(answer, /A hook refused the call of agent_list: hook blocked \(exit 2\): no agents today/);

  const asked = server.requests.length;
  const refused = await startHeadless(home, ['--exec=My password is 1234']).ended;
  assert.notEqual(refused.code, 0);
  assert.match(refused.stdout + refused.stderr, /no passwords/);
  assert.equal(server.requests.length, asked);
});
