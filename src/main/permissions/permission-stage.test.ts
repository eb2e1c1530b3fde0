/*
 * Runs the real program headless against a scripted model server and judges it by its stdout and
 * by the requests the server recorded. The first test comes from a table with one row per tool and
 * follows a call from the model to its completion event. The second puts a rules file in place
 * before two runs, then compares the printed rules with the tools offered to the model.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { type ModelServerRequest, startModelServer } from '../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../headless/headless-process.fixture.ts';
import { NO_APPROVER_REASON } from './contracts.ts';

/**
 * A tool message in the history means the call was answered. The script then replies with text, so
 * the model does not ask for the same tool again.
 */
const hasResult = ({ body }: ModelServerRequest) =>
  (body as { messages: { role: string }[] }).messages.some(({ role }) => role === 'tool');

for (const [tool, args, isError, result] of [
  ['agent_list', '{}', false, /"agents"/],
  ['agent_interrupt', '{"agentId":"x"}', true, new RegExp(NO_APPROVER_REASON)],
] as const) {
  test(`from the model's call to its effect: ${tool} ${isError ? 'is refused where nobody can answer' : 'runs'}`, async (t) => {
    const server = await startModelServer({
      script: (request) => (hasResult(request) ? { text: 'Done.' } : { toolCalls: [{ name: tool, arguments: args }] }),
    });
    t.after(() => server.close());
    const home = headlessHome(t);
    home.setModel(server);
    const { stdout } = await startHeadless(home, ['--exec'], { input: 'Go' }).ended;
    // Output is one JSON event per line; the prefix match needs `kind` to be the first key.
    const completed = stdout.split('\n').find((line) => line.startsWith('{"kind":"tool.completed"'))!;
    const row = JSON.parse(completed) as { isError: boolean; ownerDetail: { result: string } };
    assert.equal(row.isError, isError);
    assert.match(row.ownerDetail.result, result);
  });
}

test("the user's rules hold in the running program, and are shown there", async (t) => {
  const server = await startModelServer({ script: () => ({ text: 'Done.' }) });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  const rules = [{ pattern: 'agent_list', action: 'deny' }];
  writeFileSync(join(home.home, 'permissions.json'), JSON.stringify({ version: 1, rules }), { mode: 0o600 });
  const { stdout } = await startHeadless(home, ['--exec'], { input: '/permission rules list' }).ended;
  assert.match(stdout, /- deny agent_list/);
  await startHeadless(home, ['--exec'], { input: 'Go' }).ended;
  // The last request comes from the second run. Finding agent_status there shows that tools were
  // offered at all, so the absence of agent_list is due to the rule.
  const offered = JSON.stringify(server.requests.at(-1)?.body);
  assert.deepEqual([offered.includes('"agent_status"'), offered.includes('"agent_list"')], [true, false]);
});
