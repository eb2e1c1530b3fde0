import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { execFileSync } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { buildSafeChildEnv } from './child-environment.ts';
import { findShell, getBashCapabilities, resolveShell, type ShellHost } from './shell-resolution.ts';
import {
  hostPathForShellPath,
  shellCommandForHookPath,
  shellEnvForChild,
  shellPathForHostPath,
} from './shell-paths.ts';
import { shellQuote } from '../../../shared/shell-quote.ts';

const OK = '__qor_shell_ok__';

test('the Bash of this machine is found, reads no start file, and is measured in its language', () => {
  const home = mkdtempSync(join(tmpdir(), 'qor-shell-'));
  writeFileSync(join(home, '.bashrc'), 'echo greeting; cat() { echo other; }\n');
  const shell = resolveShell('bash');
  assert.equal(resolveShell('bash'), shell);
  const environment = { ...buildSafeChildEnv(), HOME: home, LANG: 'C.UTF-8', LC_ALL: 'C.UTF-8' };
  const output = execFileSync(shell.cmd, shell.shellArgs('echo a | cat'), { env: environment, encoding: 'utf8' });
  assert.equal(output, 'a\n');
  assert.deepEqual(getBashCapabilities(shell, environment, home), {
    unicodeEscapes: true,
    prefixAssignmentRhs: 'sequential',
  });
  assert.equal(getBashCapabilities(shell, { ...environment, LC_ALL: 'C' }, home).unicodeEscapes, false);
});

test('a shell that only goes by the name is passed over, and nothing usable is a reason', () => {
  const on = (platform: NodeJS.Platform, outputs: Record<string, string>): ShellHost => ({
    platform,
    run(file, [option]) {
      const output = outputs[file] ?? outputs[`${file} ${option}`];
      if (output === undefined) throw new Error(`no ${file}`);
      return output;
    },
  });
  assert.equal(findShell('bash', on('linux', { '/bin/bash': '', '/usr/bin/bash': OK })).cmd, '/usr/bin/bash');
  assert.throws(() => findShell('bash', on('linux', { '/bin/bash': 'hello' })), {
    name: 'ShellMismatchError',
    code: 'SHELL_MISMATCH',
    message: 'The bash tool requires Bash. Install Bash at /bin/bash or /usr/bin/bash. (no /usr/bin/bash)',
  });
  const git = 'C:\\Program Files\\Git\\bin\\bash.exe';
  const { cmd, windowsFlavor } = findShell('bash', on('win32', { [git]: OK }));
  assert.deepEqual([cmd, windowsFlavor], [git, 'msys']);
  assert.equal(findShell('posix', on('linux', {})).cmd, 'sh');
});

test('paths and words reach the shell as it writes them', () => {
  const msys = { cmd: 'C:\\Git\\bin\\bash.exe', windowsFlavor: 'msys' } as const;
  const wsl = { cmd: 'bash', windowsFlavor: 'wsl' } as const;
  assert.equal(shellQuote("it's"), `'it'\\''s'`);
  for (const [shell, own] of [
    [msys, '/c/Users/a'],
    [wsl, '/mnt/c/Users/a'],
  ] as const) {
    assert.equal(shellPathForHostPath(shell, 'C:\\Users\\a'), own);
    assert.equal(hostPathForShellPath(shell, own), 'C:\\Users\\a');
  }
  assert.equal(hostPathForShellPath(wsl, '/usr/bin'), undefined);
  assert.equal(shellPathForHostPath({ cmd: 'sh' }, '/a\\b'), '/a\\b');
  assert.equal(shellCommandForHookPath(msys, 'C:\\a b\\h.sh'), "/usr/bin/sh '/c/a b/h.sh'");
  assert.equal(shellCommandForHookPath({ cmd: 'sh' }, '/a b/h.sh'), "'/a b/h.sh'");
  assert.match(shellEnvForChild(msys, { Path: 'D:\\x' }).Path!, /^C:\\Git\\usr\\bin.C:\\Git\\bin.D:\\x$/);
  assert.deepEqual(shellEnvForChild(wsl, { Path: 'D:\\x' }), { Path: 'D:\\x' });
});
