/*
 * Checks how paths of system programs are built and refused, and how a script and its request are
 * packed into a PowerShell command. Nothing is started, so the tests need no Windows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { powerShellCommand } from './power-shell.ts';
import { win32SystemBinary } from './system-binary.ts';

// An expected value of undefined means the call must throw. The second row shows that slashes are
// normalized and .exe is appended while the drive letter keeps its case.
for (const [name, root, expected] of [
  ['cmd', 'C:\\Windows', 'C:\\Windows\\System32\\cmd.exe'],
  [
    'WindowsPowerShell/v1.0/powershell',
    'c:/Windows/',
    'c:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  ],
  ['..\\cmd', 'C:\\Windows', undefined],
  ['C:cmd', 'C:\\Windows', undefined],
  ['cmd', '\\\\server\\share', undefined],
  ['cmd', 'C:\\Win:dows', undefined],
  ['cmd', '', undefined],
] as const) {
  test(`the system's program "${name}" below "${root}" is ${expected ?? 'refused'}`, () => {
    const find = () => win32SystemBinary(name, { SystemRoot: root });
    if (expected) assert.equal(find(), expected);
    else assert.throws(find);
  });
}

test('a script reaches PowerShell through its input, without the modules of another one', () => {
  // Two spellings of the module path, because the filter has to ignore letter case.
  const environment = { SystemRoot: 'C:\\Windows', PSModulePath: 'x', psmodulepath: 'y', Path: 'z' };
  const { args, options } = powerShellCommand('$request.path', { path: "it's" }, { environment });
  assert.deepEqual(Object.keys(options.env).toSorted(), ['Path', 'QOR_DACL_REQUEST', 'SystemRoot']);
  assert.deepEqual(JSON.parse(options.env.QOR_DACL_REQUEST!), { path: "it's" });
  // PowerShell takes an encoded command as base64 over UTF-16LE, hence this decoding.
  assert.match(Buffer.from(args.at(-1)!, 'base64').toString('utf16le'), /\[Console\]::In\.ReadToEnd/);
  assert.ok(options.input.endsWith('$request.path'));
});
