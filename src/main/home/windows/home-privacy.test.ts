/*
 * Checks ensureWindowsHomePrivate without Windows: the folders are real temporary ones, while
 * access lists and PowerShell answers come from two callbacks given to recordedWindows. The first
 * callback maps a path to its list, the second turns the protection request into answers. The
 * cases cover a home that passes with notices, one refusal per kind of bad list, elevation, and
 * which failure is named first.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryHome } from '../temporary-home.fixture.ts';
import type { WindowsAccessList } from '../windows-backend.ts';
import { ADMINISTRATORS_SID, READ_ONLY_RIGHTS } from './access-rules.ts';
import { ensureWindowsHomePrivate } from './home-privacy.ts';
import { entry, EVERYONE, ownerOnly, recordedWindows, USER } from './recorded-windows.fixture.ts';

function windowsHome(t: TestContext): string {
  const home = temporaryHome(t);
  for (const name of ['config', 'runtime', 'workspace']) mkdirSync(join(home, name));
  // The variable belongs to the whole process, so these tests rely on running one after another;
  // the cleanup also covers the test that changes it midway.
  process.env.SystemRoot = 'C:\\Windows';
  t.after(() => delete process.env.SystemRoot);
  return home;
}

/**
 * A bare path without an error counts as closed, so each folder goes on to be judged by its
 * recorded list.
 */
const closed = ({ paths }: Record<string, unknown>) => (paths as string[]).map((path) => ({ path }));
const withEntry = (...aces: WindowsAccessList['aces']): WindowsAccessList => ({
  ...ownerOnly,
  aces: [...ownerOnly.aces, ...aces],
});

test('a home that was closed is reported with what was repaired and who may still pass', (t) => {
  const home = windowsHome(t);
  const tools = recordedWindows(
    (path) => (path === home ? withEntry(entry(EVERYONE, READ_ONLY_RIGHTS)) : ownerOnly),
    (request) => {
      // The rights are spelled out as a number instead of READ_ONLY_RIGHTS, so a change to that
      // constant fails here.
      assert.deepEqual(
        [request.claimableRuntimeRoot, request.repairRoot, request.readOnlyRights],
        [join(home, 'runtime'), false, 1_179_817],
      );
      const [root, config, runtime] = closed(request);
      // Answers must keep the order of the requested paths. The count of 2 has to reappear in the
      // runtime diagnostic below, and the bare config answer must add none.
      return [{ ...root, workspaceState: 'rewritten' }, config, { ...runtime, repaired: true, skippedLinks: 2 }];
    },
  );
  // Foreign read-only access on the home itself is reported but does not refuse it, unlike the
  // reader of config in the table below.
  assert.deepEqual(ensureWindowsHomePrivate(tools, home), {
    enforcement: 'win32-dacl',
    home,
    sid: USER,
    repairs: [join(home, 'runtime')],
    diagnostics: [
      `Directory "${home}" has foreign read-only access: ${EVERYONE}`,
      `Directory "${join(home, 'runtime')}" repair skipped 2 link entries`,
      'Directory "workspace" re-inherited from the protected root',
    ],
  });
  const [{ args, options }] = tools.requests as [(typeof tools.requests)[0]];
  assert.equal(args[0], '-NoLogo');
  assert.equal(options.timeout, 135_000);
  // The script travels through standard input, not through the arguments.
  assert.match(options.input, /HomeDirectoryDacl/);
});

/**
 * Each row changes the list of a single folder and the rest stay owner-only, so the expected
 * category can only come from that folder. The last element is the folder that failedPath must
 * name, relative to the home.
 */
const refusals: readonly [
  name: string,
  access: Partial<Record<'' | 'config' | 'runtime' | 'workspace', WindowsAccessList>>,
  category: string,
  failed: string,
][] = [
  ['an entry on the home that children inherit', { '': withEntry(entry(EVERYONE, 1, 2)) }, 'extra-principals', ''],
  ['a reader of the configuration', { config: withEntry(entry(EVERYONE, 1)) }, 'extra-principals', 'config'],
  ['inherited access', { runtime: { ...ownerOnly, protected: false } }, 'not-protected', 'runtime'],
  ['a foreign owner', { config: { ...ownerOnly, owner: ADMINISTRATORS_SID } }, 'invalid-owner-grant', 'config'],
  ['too little for the user', { config: { ...ownerOnly, aces: [entry(USER, 1, 3)] } }, 'invalid-owner-grant', 'config'],
  [
    'a writer in the workspace',
    { workspace: withEntry(entry(EVERYONE, 0x40000000, 0x13)) },
    'workspace-extra-principals',
    'workspace',
  ],
  ['no access list at all', { config: { ...ownerOnly, nullDacl: true, aces: [] } }, 'read-back-failed', 'config'],
];

for (const [name, access, category, failed] of refusals) {
  test(`a home is not private with ${name}`, (t) => {
    const home = windowsHome(t);
    const lists = new Map(Object.entries(access).map(([folder, list]) => [join(home, folder), list]));
    const result = ensureWindowsHomePrivate(
      recordedWindows((path) => lists.get(path) ?? ownerOnly, closed),
      home,
    );
    // Also narrows the result type, which lets the next line read category and failedPath.
    assert.ok(result.enforcement === 'none');
    assert.deepEqual([result.category, result.failedPath], [category, join(home, failed)]);
  });
}

// The table above refuses this same owner on config; here every folder has it, and only the third
// argument, elevated, makes the difference. The home must pass the owner check before writing as
// well as the final judgement.
test('an elevated process may find a folder that belongs to the administrators', (t) => {
  const home = windowsHome(t);
  const access = { ...ownerOnly, owner: ADMINISTRATORS_SID };
  assert.equal(
    ensureWindowsHomePrivate(
      recordedWindows(() => access, closed, true),
      home,
    ).enforcement,
    'win32-dacl',
  );
});

test('the first folder that was refused is named, and without a system root nothing is started', (t) => {
  const home = windowsHome(t);
  const tools = recordedWindows(
    () => ownerOnly,
    (request) => {
      const [root, config, runtime] = closed(request);
      const error = 'An enclosing directory was refused';
      // Two folders fail here. Config comes before runtime, so its category and path must win,
      // although runtime has an error too.
      return [root, { ...config, category: 'reparse-point', error: 'a link or junction' }, { ...runtime, error }];
    },
  );
  const refused = ensureWindowsHomePrivate(tools, home);
  assert.ok(refused.enforcement === 'none');
  assert.deepEqual([refused.category, refused.failedPath], ['reparse-point', join(home, 'config')]);

  process.env.SystemRoot = '';
  const missing = ensureWindowsHomePrivate(tools, home);
  assert.ok(missing.enforcement === 'none');
  assert.equal(missing.category, 'system-root-missing');
  // Still the one request from the first call: the second call reused the same tools and stopped
  // before reaching PowerShell.
  assert.equal(tools.requests.length, 1);
});
