import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CodedError } from '../../shared/coded-error.ts';
import { serializeBootstrapFailure } from './bootstrap-failure.ts';
import { prepareBeforeReady } from './prepare-before-ready.ts';
import {
  PACKAGED_TOAST_ACTIVATOR,
  removeStaleDevelopmentShortcut,
  toastActivatorOf,
  type StartMenuShortcuts,
} from './stale-shortcut.ts';

const folder = mkdtempSync(join(tmpdir(), 'qor-boot-'));
const startFolder = process.cwd();
// The process may still be working inside the folder, and some systems refuse to remove a current
// directory, so it moves out first.
after(() => {
  process.chdir(startFolder);
  rmSync(folder, { recursive: true });
});

/**
 * Each call gets a fresh home, so settings from one case cannot reach the next. The platform is
 * fixed to linux to give the same arguments on every machine, and the assertion checks the move
 * into the workspace along the way.
 */
function prepare(settings: object | undefined, environment: NodeJS.ProcessEnv, isPackaged = false) {
  const home = mkdtempSync(join(folder, 'home-'));
  process.env.QOR_HOME = home;
  if (settings) {
    mkdirSync(join(home, 'config'));
    writeFileSync(join(home, 'config', 'settings.json'), JSON.stringify(settings));
  }
  const prepared = prepareBeforeReady({ isPackaged, platform: 'linux', environment });
  assert.equal(process.cwd(), join(home, 'workspace'));
  return prepared.browserArguments;
}

const wsl = { WSL_DISTRO_NAME: 'Ubuntu' };
// A value that is not a boolean counts like a missing one, so 'yes' leaves the graphics card off.
// A display alone adds no hint; it takes the WSL name as well, and then Wayland wins when both
// displays are there.
for (const [name, settings, environment, expected] of [
  ['no settings', undefined, {}, ['--disable-gpu']],
  ['the graphics card on', { system: { hardwareAcceleration: true } }, {}, []],
  ['a broken value', { system: { hardwareAcceleration: 'yes' } }, {}, ['--disable-gpu']],
  ['the graphics card forced on', undefined, { QOR_KEEP_GPU: '1' }, []],
  ['a display outside WSL', undefined, { DISPLAY: ':0' }, ['--disable-gpu']],
  [
    'both displays of WSL',
    undefined,
    { ...wsl, DISPLAY: ':0', WAYLAND_DISPLAY: 'w' },
    ['--ozone-platform-hint=wayland', '--disable-gpu'],
  ],
  ['one display of WSL', undefined, { ...wsl, DISPLAY: ':0' }, ['--ozone-platform-hint=x11', '--disable-gpu']],
] as const) {
  test(`the browser is started for ${name}`, () => assert.deepEqual(prepare(settings, environment), expected));
}

test('an installed application drops what only developers may set', () => {
  const environment: NodeJS.ProcessEnv = { QOR_DEV: '1', QOR_DEMO_X: '1', PATH: '/bin' };
  prepare(undefined, environment, true);
  // The passed object itself is changed: both QOR_ variables are gone, NODE_ENV is added and the
  // unrelated PATH stays.
  assert.deepEqual(environment, { PATH: '/bin', NODE_ENV: 'production' });
});

test('without a home the process works in a private folder that is gone after it', () => {
  // A regular file used as the parent of the home makes it impossible to create a directory there,
  // which forces the fallback.
  const file = join(folder, 'a-file');
  writeFileSync(file, '');
  const module = import.meta.resolve('./working-directory.ts');
  const script = `import { anchorWorkingDirectory } from ${JSON.stringify(module)}; console.log(anchorWorkingDirectory(), process.cwd());`;
  // Runs in a child process because the private folder should vanish when its process exits, which
  // can only be observed from outside.
  const run = spawnSync(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, QOR_HOME: join(file, 'home'), TMPDIR: folder },
    encoding: 'utf8',
  });
  // The script prints both paths on one line with a space between them, so this split relies on
  // neither containing a space.
  const [anchored, working] = run.stdout.trim().split(' ') as [string, string];
  assert.match(anchored, /qor-workspace-/);
  assert.equal(working, anchored);
  assert.equal(existsSync(anchored), false);
});

// One property group: its size, a signature, the format's id, then the properties.
function shortcutWith(classId: string): Buffer {
  // 13 bytes of head and the 16 bytes of the class id make 29, the size written at the start; the
  // id therefore goes in at offset 13.
  const value = Buffer.alloc(29);
  value.writeUInt32LE(29, 0);
  value.writeUInt32LE(26, 4);
  value.writeUInt16LE(0x48, 9);
  Buffer.from(classId, 'hex').copy(value, 13);
  // A property with another number comes first, so the reader has to step over it by its size of
  // 21 to reach the one it wants.
  const other = Buffer.alloc(21);
  other.writeUInt32LE(21, 0);
  other.writeUInt32LE(5, 4);
  const format = Buffer.from('55284c9f799f394ba8d0e1d42de1d5f3', 'hex');
  return Buffer.concat([Buffer.from('some header'), format, other, value, Buffer.alloc(4)]);
}

test('a shortcut of a source build goes only when it takes the notifications of the installed application', () => {
  // The leading groups of a class id are stored with their low byte first, so the hex digits here
  // stand in a different order from the text form they are compared with.
  const own = toastActivatorOf(shortcutWith('528a1d6c0e3b5e4f9a4751e0c2d7b938'));
  assert.equal(own?.toUpperCase(), PACKAGED_TOAST_ACTIVATOR);
  const removed: string[] = [];
  const shortcuts = (readToastActivator: StartMenuShortcuts['readToastActivator'], exists = true) => ({
    appDataPath: 'C:\\Data',
    exists: () => exists,
    readToastActivator,
    remove: (path: string) => void removed.push(path),
  });
  // The reader fails the test if it is called, which shows that a missing shortcut is not even
  // opened.
  removeStaleDevelopmentShortcut(shortcuts(() => assert.fail('read'), false));
  removeStaleDevelopmentShortcut(shortcuts(() => '{00000000-0000-0000-0000-000000000000}'));
  removeStaleDevelopmentShortcut(shortcuts(() => undefined));
  assert.deepEqual(removed, []);
  removeStaleDevelopmentShortcut(shortcuts(() => own));
  assert.equal(removed.length, 1);
  // A shortcut that exists but cannot be read is neither removed nor passed over: the error
  // surfaces and names the path.
  assert.throws(() => removeStaleDevelopmentShortcut(shortcuts(() => assert.fail('locked'))), /Cannot read C:\\Data/);
});

for (const [name, thrown, expected] of [
  ['a text', 'pwd: abc', { name: 'Error', message: 'pwd: [REDACTED:TOKEN]' }],
  ['a number', 5, { name: 'Error', message: 'Unknown bootstrap failure' }],
  ['a coded error', new CodedError('no-home', 'x'), { name: 'CodedError', message: 'x', code: 'no-home' }],
  ['a code that is no text', Object.assign(new Error('x'), { code: 7 }), { name: 'Error', message: 'x' }],
] as const) {
  test(`a boot failure is reported for ${name}`, () => {
    // The stack differs from machine to machine, so only its presence is checked. Taking the rest
    // also copies the fields into an ordinary object, which the strict comparison needs because it
    // compares prototypes too.
    const { stack, ...rest } = serializeBootstrapFailure(thrown);
    assert.deepEqual(rest, expected);
    assert.ok(stack);
  });
}

test('a boot failure that cannot be read tells nothing', () => {
  // The getter throws as soon as the message is read, which drives the serializer into its
  // fallback.
  const broken = Object.defineProperty(new Error(), 'message', { get: () => assert.fail('broken') });
  const failure = serializeBootstrapFailure(broken);
  assert.equal(failure.message, '[REDACTED:DIAGNOSTIC]');
  assert.equal(Object.getPrototypeOf(failure), null);
});
