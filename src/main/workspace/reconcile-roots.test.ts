/*
 * Runs the start-up reconciliation, the removal of a folder and the detaching of sessions against
 * real settings files in a temporary folder. The workspace helper gives each test its own home
 * with a settings file and an audit logger that collects rows, so the tests share no list. Slow,
 * locked or returning folders are played by a replaced statFn, while the rest goes to the real
 * disk. The expected values therefore cover both the returned result and what is left in the file.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { beginWorkspaceRootRemoval, updateAdditionalDirectories } from '../permissions/settings/workspace-removal.ts';
import { detachSessionsFromProject, type SessionDetacher } from './detach-sessions.ts';
import type { StatPath } from './probe-roots.ts';
import { reconcileWorkspaceRootsAtBoot, type ReconcileOptions } from './reconcile-roots.ts';
import { removeWorkspaceRoot } from './root-removal.ts';

/**
 * The temporary folder may itself be reached through a link, as on macOS; taking its real path
 * first keeps the expected paths equal to those the code may resolve.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qor-roots-')));
after(() => rmSync(folder, { recursive: true }));

function workspace(names: readonly string[], permissions: object = {}) {
  const home = mkdtempSync(join(folder, 'home-'));
  const settingsPath = join(home, 'settings.json');
  const path = (name: string) => join(home, name);
  // The chat entry has nothing to do with folders; a later comparison shows that rewriting the
  // permissions leaves it alone.
  const document = { chat: { kept: true }, permissions: { additionalDirectories: names.map(path), ...permissions } };
  writeFileSync(settingsPath, JSON.stringify(document));
  const rows: { type: string; outcome: string; code?: string; path: string }[] = [];
  const auditLogger = {
    // The logger gets its fields as JSON text in input; they are unpacked beside the type, so that
    // a test can compare outcomes directly.
    log: ({ type, input = '{}' }: { type: string; input?: string }) =>
      void rows.push({ type, ...(JSON.parse(input) as { outcome: string; path: string }) }),
  };
  return {
    path,
    settingsPath,
    rows,
    stored: () => JSON.parse(readFileSync(settingsPath, 'utf8')) as typeof document,
    // The options of a test come last and so replace the defaults.
    run: (options: Partial<ReconcileOptions> = {}) =>
      reconcileWorkspaceRootsAtBoot({ settingsPath, source: 'boot', auditLogger, ...options }),
  };
}

test('only folders that are certainly gone are taken off the list', async () => {
  const at = workspace(['here', 'gone', 'file', 'locked', 'relative']);
  mkdirSync(at.path('here'));
  writeFileSync(at.path('file'), '');
  // The helper writes absolute paths only, so the fifth entry is exchanged here for a relative
  // one, which has to end as 'invalid-path'.
  await updateAdditionalDirectories((list) => [...list.slice(0, 4), 'relative/path'], at.settingsPath);
  const statFn: StatPath = async (path) => {
    // The refusal is thrown by hand, because real file modes would not stop a test that runs as
    // root.
    if (path === at.path('locked')) throw Object.assign(new Error('denied'), { code: 'EACCES' });
    return stat(path);
  };
  const pruned: string[] = [];
  const { removed, retained, inactiveRoots, pending } = await at.run({
    statFn,
    permissionManager: {
      prunePathGrantsUnderRoot: (root) => {
        pruned.push(root);
        // The length of this list is what gets counted, hence prunedGrants is 1 for both removed
        // folders.
        return ['one'];
      },
    },
  });
  assert.deepEqual(
    removed.map(({ runtimePath, reason, prunedGrants }) => [runtimePath, reason, prunedGrants]),
    [
      [at.path('gone'), 'missing', 1],
      [at.path('file'), 'not-directory', 1],
    ],
  );
  assert.deepEqual(
    retained.map(({ reason, code }) => [reason, code]),
    [
      ['directory', undefined],
      ['transient-error', 'EACCES'],
      ['invalid-path', 'INVALID_PATH'],
    ],
  );
  // The two removed folders are reported as inactive in the order in which they were pruned, and
  // pending is absent because both cleanups went through.
  assert.deepEqual([inactiveRoots, pending], [pruned, undefined]);
  assert.deepEqual(at.stored(), {
    chat: { kept: true },
    permissions: {
      additionalDirectories: [at.path('here'), at.path('locked'), 'relative/path'],
      pendingWorkspaceRootRemovals: [],
    },
  });
  // Five folders give four rows: the one that is still a directory is kept without a note.
  assert.deepEqual(
    at.rows.map(({ type, outcome }) => `${type} ${outcome}`),
    ['info removed', 'info removed', 'warn retained', 'warn retained'],
  );
});

test('a folder that is back at the second look stays', async () => {
  const at = workspace(['back']);
  const statFn: StatPath = (path) => {
    // This look starts before the folder is made, so it may still fail; the caller below then
    // looks once more and finds it.
    const first = stat(path);
    mkdirSync(path, { recursive: true });
    return first.catch((error: unknown) => Promise.reject(error));
  };
  const missing = Object.assign(new Error('gone'), { code: 'ENOENT' });
  let looks = 0;
  const { removed, retained } = await at.run({
    // The first call reports the folder as missing, which makes it a candidate for removal. The
    // calls after it see the folder that was made in the meantime, so it is retained as
    // 'directory' and no audit row is written.
    statFn: (path) => (++looks === 1 ? Promise.reject(missing) : statFn(path).catch(() => stat(path))),
  });
  assert.deepEqual([removed, retained.map(({ reason }) => reason), at.rows], [[], ['directory'], []]);
});

test('a file system that does not answer costs each worker one call and no folder', async () => {
  const at = workspace(['a', 'b', 'c', 'd']);
  let calls = 0;
  const statFn: StatPath = () => {
    calls += 1;
    // This promise never settles, so only the time limit can end the wait.
    return new Promise(() => {});
  };
  // With two workers, the first two folders use up one call each and time out after 5 ms. The
  // other two are not tried any more and come back as 'unprobed', which makes 2 calls for 4
  // folders that stay listed.
  const { removed, retained } = await at.run({ statFn, timeoutMs: 5, concurrency: 2 });
  assert.deepEqual(
    retained.map(({ reason }) => reason),
    ['timeout', 'timeout', 'unprobed', 'unprobed'],
  );
  assert.deepEqual([removed, calls, at.stored().permissions.additionalDirectories.length], [[], 2, 4]);
});

test('a removal that could not clear everything away is finished at the next start', async () => {
  const at = workspace(['project']);
  mkdirSync(at.path('project'));
  const outcome = await removeWorkspaceRoot(at.path('project'), {
    settingsPath: at.settingsPath,
    source: 'user',
    // This hook runs before the note of the removal is deleted; its failure keeps the note in the
    // settings.
    beforeComplete: () => Promise.reject(Object.assign(new Error('disk'), { code: 'EIO' })),
  });
  assert.deepEqual([outcome?.completed, outcome?.code], [false, 'EIO']);
  assert.deepEqual(at.stored().permissions.additionalDirectories, []);
  // The folder has left the list, yet its removal is still noted, so beginning again finds that
  // note instead of creating a second one.
  assert.equal((await beginWorkspaceRootRemoval(at.path('project'), 'again', at.settingsPath))?.created, false);

  const cleared: string[] = [];
  const { inactiveRoots } = await at.run({ beforeComplete: (root) => void cleared.push(root) });
  assert.deepEqual([inactiveRoots, cleared], [[at.path('project')], [at.path('project')]]);
  assert.deepEqual([at.rows[0]?.type, at.rows[0]?.outcome], ['info', 'cleanup-complete']);
  // With the note gone and the list empty there is nothing to do, and the optional fields are left
  // out of the result.
  assert.deepEqual(await at.run(), { removed: [], retained: [] });
  assert.equal(
    await removeWorkspaceRoot(at.path('project'), { settingsPath: at.settingsPath, source: 'user' }),
    undefined,
  );
});

for (const [name, answers, expected] of [
  ['adds what all stores detached', [2, 3], 5],
  ['refuses a count that is none', [2, -1], 'MEMORY_DETACH_INVALID_RESULT'],
  ['refuses a store that cannot do it', [2, undefined], 'MEMORY_DETACH_UNAVAILABLE'],
  ['refuses to answer for no store', [], 'MEMORY_MANAGER_UNAVAILABLE'],
] as const) {
  test(`detaching ${name}`, async () => {
    // An undefined answer stands for a store that lacks the method altogether.
    const managers = answers.map((count): SessionDetacher =>
      count === undefined ? {} : { detachSessionsFromProject: () => count },
    );
    // Every manager is handed over twice. The expected total for 2 and 3 is still 5 and not 10, so
    // a repeated manager has to count once.
    const detached = detachSessionsFromProject('/project', [...managers, ...managers]);
    if (typeof expected === 'number') assert.equal(await detached, expected);
    else await assert.rejects(detached, { code: expected });
  });
}
