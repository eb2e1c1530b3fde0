/*
 * Checks which memory events reach a page and how optional arguments are sent. Events are fired
 * through a fake host, and requests are read back from its record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installFakeHost } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';

const entry = { id: 'm1', filename: 'a.md', title: 'A', scope: 'project' };
const saved = { status: 'saved', op: 'deleted', entry };

test('a window hears what was remembered only when it can tell the user what that was', () => {
  const host = installFakeHost();
  const heard: unknown[] = [];
  host.globals.qorApi.onMemorySaveResult((event) => heard.push(event));
  // These must arrive as they are: unknown fields such as more are kept, and a skipped result is
  // not judged by its entry.
  const whole = [
    { sessionId: 's1', result: saved },
    { sessionId: 's1', anchorMessageId: 'u1', result: { ...saved, op: 'created', undoToken: 't', more: 1 } },
    { sessionId: 's1', result: { status: 'skipped', reason: 'shutdown', entry: 5 } },
  ];
  // Each of these has one fault, such as a missing session, an unknown op or an unknown reason.
  const broken = [
    null,
    { result: saved },
    { sessionId: 's1', anchorMessageId: 3, result: saved },
    { sessionId: 's1', result: { ...saved, op: 'moved' } },
    { sessionId: 's1', result: { ...saved, undoToken: 3 } },
    { sessionId: 's1', result: { ...saved, entry: { ...entry, scope: 'all' } } },
    { sessionId: 's1', result: { status: 'skipped', reason: 'no-time' } },
  ];
  for (const event of [...broken, ...whole]) host.fire(CHANNELS.memory.saveResult, event as never);
  assert.deepEqual(heard, whole);
});

test('requests about memory carry options only when there are some', async () => {
  const host = installFakeHost();
  const { qorApi: api } = host.globals;
  const project = { projectRoot: '/p' };
  // No answers are set up, so the calls are allowed to fail; only what was sent matters.
  await Promise.allSettled([
    api.memoryGetSummaries(),
    api.memoryDeleteEntry('a.md'),
    api.memorySearchEntries('x', project),
  ]);
  assert.deepEqual(
    host.sent.slice(-3).map(({ args }) => args),
    [[], ['a.md'], ['x', project]],
  );
});
