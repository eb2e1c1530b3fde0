/*
 * Drives the channels that list, add, prepare and remove project folders, as two windows would
 * call them, over real folders in a temporary home. A request goes through the registered handlers
 * to the real root store; the tests then compare the answer, the settings file, the recorded
 * session calls and the audit rows. All tests share one pair of windows. The hook before each test
 * resets settings, calls, rows and folders, but not the grants, counts, faults, picked folders or
 * given paths, so a test that switches a fault on must switch it off again.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { after, beforeEach, test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import { at, leave, openWindows, storedPermissions } from './workspace-ipc.fixture.ts';

const { listRoots, pickRoot, dropPrepare, previewRemoveRoot, removeRoot } = CHANNELS.workspace;
const own = at('.own/workspace');
const window = openWindows();
const { ask, askAs, from, picked, second } = window;

after(leave);
beforeEach(() => {
  writeFileSync(at('.own/settings.json'), '{}');
  // Emptied in place, because the fixture's closures keep pushing to these same arrays; a new
  // array would not reach them.
  window.calls.length = 0;
  window.rows.length = 0;
  for (const name of ['web', 'web/inner', '.ssh']) mkdirSync(at(name), { recursive: true });
  writeFileSync(at('file'), '');
  // The link survives from the test before, and symlinkSync throws when its path exists. With
  // force, the first run passes although there is no link yet.
  rmSync(at('link'), { force: true });
  symlinkSync(at('web'), at('link'));
});

/**
 * The folder has to be set before the request, since the fake dialog answers with whatever is
 * picked at that moment.
 */
const pick = (path: string) => {
  picked.folders = [path];
  return ask(pickRoot);
};

test('a picked folder is a project, once, under its real path', async () => {
  const web = { projectRoot: at('web'), projectName: 'web', isDefault: false };
  const roots = [{ projectRoot: own, projectName: 'default', isDefault: true }, web];
  assert.deepEqual(await pick(at('link')), { ok: true, added: at('web'), roots, warnings: [] });
  // The link was stored as its target, so picking the target itself finds the project present:
  // same answer, and the list does not grow.
  assert.deepEqual(await pick(at('web')), { ok: true, added: at('web'), roots, warnings: [] });
  assert.deepEqual(await ask(listRoots), { ok: true, roots });
  assert.deepEqual(storedPermissions().additionalDirectories, [at('web')]);
  // Two picks give one reattach, since the second added nothing, yet both leave an audit row.
  assert.deepEqual(window.calls, [`reattach ${at('web')}`]);
  assert.deepEqual(
    window.rows.map(({ sessionId, type }) => `${sessionId} ${type}`),
    ['workspace-pick-root info', 'workspace-pick-root info'],
  );
  // An empty choice is how a cancelled dialog looks. It is a success that still carries the
  // current roots.
  picked.folders = [];
  assert.deepEqual(await ask(pickRoot), { ok: true, canceled: true, roots });
});

// Each path must be refused with its own error, so a change in the order of the checks can show up
// here as a different error for the same path.
for (const [name, path, error] of [
  ['the whole disk', '/', 'root-too-broad'],
  ["everybody's folders", '/home', 'root-too-broad'],
  ['a folder of the system', '/etc', 'root-is-system-folder'],
  ["the application's own folder", at('.own/skills'), 'root-is-application-folder'],
  ['a folder of keys', at('.ssh'), 'root-is-sensitive'],
  ['a file', at('file'), 'not-a-dir'],
  ['a folder that is gone', at('gone'), 'not-found'],
  ['a relative path', 'web', 'invalid-path'],
] as const) {
  test(`${name} cannot be added`, async () => {
    assert.deepEqual(await pick(path), { ok: false, error, warnings: [] });
    // The one root left is the default project, so a refused pick stored nothing.
    assert.equal((await ask(listRoots)).roots.length, 1);
  });
}

test('a folder with warnings is added only once the user of that window has agreed', async () => {
  const first = await pick(homedir());
  assert.deepEqual([first.requiresAcknowledgement, first.pendingPath, first.roots.length], [true, homedir(), 1]);
  assert.ok(first.warnings.length > 0);
  assert.match(first.ackToken, /^[\w-]{43}$/);
  // A token belongs to the window that received it. Presenting it from the second window fails and
  // also uses it up, which is why the rightful window is refused on the next line.
  assert.equal((await askAs(from(second), pickRoot, { ackToken: first.ackToken })).error, 'ack-unknown');
  assert.equal((await ask(pickRoot, { ackToken: first.ackToken })).error, 'ack-unknown', 'it was presented already');

  // The first token is spent, so only a new pick can give one that works. The two roots are then
  // the default project and the home folder.
  const { ackToken } = await pick(homedir());
  const added = await ask(pickRoot, { ackToken });
  assert.deepEqual([added.ok, added.roots.length], [true, 2]);
});

test('a page can prepare only folders that were dropped on it', async () => {
  assert.deepEqual(await ask(dropPrepare, at('web')), { ok: false, error: 'path-not-authorized' });
  // Being dropped on the page only lifts the authorization error. The file and the system folder
  // still meet the same checks as a picked path.
  window.main.contents.givenPaths.add(at('web')).add(at('file')).add('/etc');
  assert.equal((await ask(dropPrepare, at('file'))).error, 'not-a-dir');
  assert.equal((await ask(dropPrepare, '/etc')).error, 'root-is-system-folder');
  // Even without warnings, preparing only hands out a token; the folder is added when that token
  // goes to pickRoot.
  const { ackToken, warnings } = await ask(dropPrepare, at('web'));
  assert.deepEqual(warnings, []);
  assert.equal((await ask(listRoots)).roots.length, 1, 'nothing is added yet');
  assert.equal((await ask(pickRoot, { ackToken })).added, at('web'));
});

test('a removal tells what ends with the project, ends it, and can be undone', async () => {
  await pick(at('web'));
  await pick(at('web/inner'));
  // This grant lies under the project, so it is the 1 in pathGrants. The 3 sessions and 1 turn
  // come back as detachableSessions and streamingSessions.
  window.grants.push({ toolName: 'write_file', tier: 'always', path: at('web/a') });
  Object.assign(window.counts, { sessions: 3, turns: 1 });
  const counts = { streamingSessions: 1, pathGrants: 1, routines: 0, detachableSessions: 3 };
  assert.deepEqual(await ask(previewRemoveRoot, at('link')), { ok: true, counts });

  // Drops the reattach entries of the two picks, so that the list below holds only what the
  // removal did.
  window.calls.length = 0;
  const { undoToken, ...removed } = await ask(removeRoot, at('link'));
  assert.deepEqual([removed.removed, removed.prunedGrants, removed.cleanupPending], [at('web'), 1, undefined]);
  assert.deepEqual(window.calls, [`detach ${at('web')}`]);
  // The nested project has an entry of its own and stays, although its parent folder is removed.
  assert.deepEqual(storedPermissions().additionalDirectories, [at('web/inner')]);
  // The audit input is JSON text. Its 2 revoked scopes are the one session directory and one turn
  // directory that the fake owner reports.
  const { detachedSessions, liveScopesRevoked, prunedPatterns } = JSON.parse(window.rows.at(-1)!.input!);
  assert.deepEqual([detachedSessions, liveScopesRevoked, prunedPatterns.length], [3, 2, 1]);

  // Undoing has no channel of its own: the undo token is presented to pickRoot like an
  // acknowledgement.
  assert.equal((await ask(pickRoot, { ackToken: undoToken })).added, at('web'));
  assert.equal(window.calls.at(-1), `reattach ${at('web')}`, 'new conversations keep the project');
});

test('a folder whose removal is not finished is finished first when it is added again', async () => {
  await pick(at('web'));
  window.faults.detach = true;
  const { cleanupPending, undoToken } = await ask(removeRoot, at('web'));
  // With sessions still attached the removal counts as pending, and no undo is offered.
  assert.deepEqual([cleanupPending, undoToken], [true, undefined]);
  // Adding the folder again first retries the open removal. While detaching still fails, the add
  // fails too; once it works, the folder is added and the pending list is empty.
  assert.equal((await pick(at('web'))).error, 'persist-failed');
  window.faults.detach = false;
  assert.equal((await pick(at('web'))).added, at('web'));
  const { additionalDirectories, pendingWorkspaceRootRemovals } = storedPermissions();
  assert.deepEqual([additionalDirectories, pendingWorkspaceRootRemovals], [[at('web')], []]);
});

test('the next start finishes a removal that could not clear everything away', async () => {
  await pick(at('web'));
  window.faults.detach = true;
  await ask(removeRoot, at('web'));
  window.faults.detach = false;
  await window.workspaceRoots.reconcile(window.auditLogger);
  // The failed attempt threw before it was recorded, so this entry can only come from reconcile.
  assert.deepEqual(window.calls.at(-1), `detach ${at('web')}`);
  assert.deepEqual(storedPermissions().pendingWorkspaceRootRemovals, []);
});

// The web folder exists here but was not added in this test, so it is no project. Preview and
// removal must refuse with the same error.
for (const [name, path, error] of [
  ['the default project', own, 'cannot-remove-default'],
  ['a folder that is no project', at('web'), 'not-an-additional-root'],
  ['no path', '', 'invalid-path'],
] as const) {
  test(`${name} cannot be removed`, async () => {
    assert.equal((await ask(previewRemoveRoot, path)).error, error);
    assert.equal((await ask(removeRoot, path)).error, error);
  });
}

test('settings that cannot be read are told, and left alone', async () => {
  // Cut off in the middle, so parsing fails. Listing and adding both have to report that instead
  // of treating the settings as empty.
  writeFileSync(at('.own/settings.json'), '{"permissions":');
  assert.deepEqual(await ask(listRoots), { ok: false, error: 'settings-unreadable' });
  assert.equal((await pick(at('web'))).error, 'settings-unreadable');
});
