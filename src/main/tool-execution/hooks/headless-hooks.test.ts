/*
 * Runs a whole host against a scripted model server, with hook scripts in a throwaway home, and
 * checks what reaches the model and the scripts. The first run has a tool call refused and still
 * ends well, after which the script for the end of the turn must have left its input in a file.
 * The second run has its prompt refused before the model is asked. Scripts are written first and
 * accepted afterwards, since acceptance goes by contents.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../../headless/headless-process.fixture.ts';
import { acceptHookTrust } from './hook-trust-commands.ts';

test("the user's scripts refuse a call and a prompt in a whole host, and hear of the end of a turn", async (t) => {
  const listing = { id: 'listing', name: 'agent_list', arguments: {} };
  const server = await startModelServer({ script: [{ toolCalls: [listing] }, { text: 'I may not look.' }] });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  const hooksDir = join(home.workspace, '../../.config/qor/hooks');
  // The host looks for hooks under its home folder, so HOME must be the folder that hooksDir was
  // built from.
  home.environment['HOME'] = join(home.workspace, '../..');
  mkdirSync(hooksDir, { recursive: true });
  const write = (name: string, text: string) => writeFileSync(join(hooksDir, name), text, { mode: 0o700 });
  write('pre-agents.sh', '#!/bin/sh\n# qor-hook-matcher: agent_list\necho "no agents today" >&2\nexit 2\n');
  // When grep finds the word, the negation fails and the braces run, ending with 2; any other
  // prompt ends with 0.
  write('prompt.sh', '#!/bin/sh\n! grep -q password || { echo "no passwords" >&2; exit 2; }\n');
  const ending = join(home.workspace, 'ending.json');
  write('stop.sh', `#!/bin/sh\nsleep 1\ncat > '${ending}'\n`); // the host would be gone by then
  const handler = (command: string) => [{ hooks: [{ type: 'command', command }] }];
  const hooks = { UserPromptSubmit: handler('./prompt.sh'), Stop: handler('./stop.sh') };
  write('hooks.json', JSON.stringify({ hooks }));
  // The two scripts that hooks.json names are not accepted by name here, only the configuration
  // itself.
  for (const name of ['pre-agents.sh', 'hooks.json']) assert.ok((await acceptHookTrust(name, { hooksDir })).ok);

  const { code, stderr } = await startHeadless(home, ['--exec=Who is here?']).ended;
  assert.equal(code, 0, stderr);
  const answer = JSON.stringify(server.requests.at(-1)!.body['messages']);
  assert.match(answer, /A hook refused the call of agent_list: hook blocked \(exit 2\): no agents today/);

  // The script sleeps before it writes, so this file exists only if the host waited for it.
  const { hook_event_name: event, stop_reason: reason, tool_count: count } = JSON.parse(readFileSync(ending, 'utf8'));
  // The refused call is counted too, hence 1.
  assert.deepEqual([event, reason, count], ['Stop', 'end_turn', 1]);

  const asked = server.requests.length;
  const refused = await startHeadless(home, ['--exec=My password is 1234']).ended;
  assert.notEqual(refused.code, 0);
  assert.match(refused.stdout + refused.stderr, /no passwords/);
  // An unchanged count shows that the prompt never got to the model.
  assert.equal(server.requests.length, asked);
});
