import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { ApprovalGate } from '../../permissions/approval/approval-gate.ts';
import { ApprovalSurfaceRegistry } from '../../permissions/approval/approval-surfaces.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { pathAccessOptions, registerSentenceHandler } from './sentence-handler.ts';

const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
const parent = '/home/someone/notes';
const candidate = `${parent}/a.txt`;

test('a sentence points at an answer that the card offers, and gives none', async (t) => {
  const windows = openTestWindows();
  const surfaces = new ApprovalSurfaceRegistry();
  surfaces.register('s', windows.main.contents);
  const approvalGate = new ApprovalGate({ surfaces: surfaces.resolver });
  t.after(() => approvalGate.disposeAll());
  let outcome: string | undefined;
  const select = async ({ options }: { options: readonly unknown[] }) => ({ outcome, option: options[1] });
  const getApprovalSentenceSelector = () => outcome && { select };
  registerSentenceHandler({ ...windows.context, approvalGate, getApprovalSentenceSelector } as never);
  void approvalGate.requestAndWait({
    id: 'r',
    category: 'tool',
    kind: 'out-of-allowed-dir',
    outOfAllowedDir: { candidatePath: candidate, suggestedParent: parent },
    toolName: 'read_file',
    toolCategory: 'read',
    sessionId: 's',
    args: { path: candidate },
    reason: 'It lies outside.',
    createdAt: 0,
  } as never);
  await new Promise(setImmediate);

  const ask = async (input: string, requestId = 'r', from = windows.main) => {
    const answer = await windows.askRaw(PERMISSIONS.approvalSentenceSelect, [{ input, requestId, intent }], from);
    const { choice, error } = answer as { choice?: string; error?: string };
    return choice ?? error;
  };
  assert.equal(await ask('/allow the folder'), 'allow-selector-unavailable');
  outcome = 'selected';
  assert.equal(await ask('/allow the folder'), 'allow-session');
  assert.equal(approvalGate.listPending(windows.main.contents).length, 1);
  assert.equal(await ask('the folder'), 'allow-parse-error');
  assert.equal(await ask('/allow the folder', 'another'), 'allow-no-pending-request');
  assert.equal(await ask('/allow the folder', 'r', windows.second), 'unauthorized-frame');
  outcome = 'declined';
  assert.equal(await ask('/allow the folder'), 'allow-no-match');
});

test('only what is allowed and has a folder is offered', () => {
  const offered = (...args: Parameters<typeof pathAccessOptions>) =>
    pathAccessOptions(...args).map(({ id, choice, path }) => [id, choice, path]);
  const once = ['o1', 'allow-once', candidate];
  assert.deepEqual(offered(candidate, undefined), [once, ['o2', 'deny-once', undefined]]);
  assert.deepEqual(offered(candidate, parent, ['allow-once', 'allow-always']), [once, ['o2', 'allow-always', parent]]);
});
