/*
 * Starts a whole headless host against a local model server that follows a script, then checks
 * what the model was told and what was left on disk. In its first turn the model calls one tool
 * that exists and one that does not; in its second it ends the run with plain text.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readRecentAuditEntries } from '../permissions/audit/audit-reader.ts';
import { startModelServer } from '../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../headless/headless-process.fixture.ts';

test("a model's calls run in a whole host: what it was offered is answered, the rest refused, all of it recorded", async (t) => {
  const server = await startModelServer({
    script: [
      {
        toolCalls: [
          { id: 'listing', name: 'agent_list', arguments: {} },
          { id: 'invented', name: 'launch_rocket', arguments: {} },
        ],
      },
      { text: 'Nobody else is here.' },
    ],
  });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  const { code, stdout, stderr } = await startHeadless(home, ['--exec=Who is here?', '--exec-output=json']).ended;
  // The error output serves as the message, so a host that fails shows its own reason.
  assert.equal(code, 0, stderr);
  assert.equal((JSON.parse(stdout) as { text: string }).text, 'Nobody else is here.');

  // The last request carries the conversation so far, with the tool answers in the order of the
  // calls.
  const answers = (server.requests.at(-1)!.body['messages'] as { role: string; content: unknown }[])
    .filter(({ role }) => role === 'tool')
    .map(({ content }) => JSON.stringify(content));
  assert.match(answers[0]!, /agents/);
  assert.match(answers[1]!, /There is no tool named launch_rocket/);

  const folder = join(home.home, 'audit');
  // The name must be a day and nothing more, so other files in the folder are passed over.
  const plain = readdirSync(folder).find((name) => /^\d{4}-\d{2}-\d{2}\.jsonl$/.test(name));
  const rows = readFileSync(join(folder, plain!), 'utf8');
  assert.match(rows, /"name":"agent_list","isError":false/);
  assert.match(rows, /"name":"launch_rocket","isError":true/);
  // The invented tool has a row in the log but none here: no permission was ever decided for it.
  const decisions = readRecentAuditEntries(folder, 9).map(({ decision, tool }) => [tool, decision]);
  assert.deepEqual(decisions, [['agent_list', 'allow']]);
});
