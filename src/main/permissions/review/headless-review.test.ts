/*
 * Runs a whole headless process against a model server that plays both the agent and its reviewer.
 * In auto mode the agent asks for two writes, of which the reviewer grades one low and one high.
 * The audit log and the disk then show that the first ran and the second did not.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from '../../headless/headless-process.fixture.ts';
import { readRecentAuditEntries } from '../audit/audit-reader.ts';
import { permissionsFilePath, updatePermissionRulesFile } from '../rules/user-rules-file.ts';

test('where nobody can be asked, the model that reviews calls lets harmless ones run and no others', async (t) => {
  const home = headlessHome(t);
  const open = join(home.home, '..', 'open');
  mkdirSync(open);
  const write = (id: string, name: string) => ({
    id,
    name: 'write_file',
    arguments: { path: join(open, name), content: 'text' },
  });
  let turn = 0;
  const server = await startModelServer({
    script({ body }) {
      const asked = JSON.stringify(body);
      // Both roles reach the same server, so the reviewer's request is known by a phrase in it,
      // and it must not count as a turn of the agent.
      if (asked.includes('security risk classifier')) {
        const level = asked.includes('odd.txt') ? 'high' : 'low';
        // The words before the JSON show that the reviewer's answer need not be bare JSON.
        return { text: `Sure: {"level": "${level}", "reason": "seen"}` };
      }
      turn += 1;
      return turn === 1 ? { toolCalls: [write('a', 'plain.txt'), write('b', 'odd.txt')] } : { text: 'Done.' };
    },
  });
  t.after(() => server.close());
  home.setModel(server, { permissions: { additionalDirectories: [open] } });
  process.env.QOR_HOME = home.home;
  await updatePermissionRulesFile(permissionsFilePath(), (file) => {
    file.mode = 'auto';
  });
  const { code, stderr } = await startHeadless(home, ['--exec=Write both files.', '--exec-output=json']).ended;
  assert.equal(code, 0, stderr);
  // The judge's entries carry just the word judge as their outer decision, so what was decided is
  // taken from the record inside.
  const decisions = readRecentAuditEntries(join(home.home, 'audit'), 20)
    .toReversed()
    .map(({ decision, judgeRecord }) => (judgeRecord ? (judgeRecord as { decision: string }).decision : decision));
  assert.deepEqual(decisions, ['allow', 'allow', 'ask', 'deny'], 'what the reviewer said, and what became of it');
  assert.deepEqual(
    ['plain.txt', 'odd.txt'].map((name) => existsSync(join(open, name))),
    [true, false],
  );
});
