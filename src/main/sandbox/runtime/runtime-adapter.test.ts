/*
 * Runs real commands through the adapter and checks what they could write, read and reach. The
 * tests share one sandbox, one set of folders and one proxy that refuses each host and notes who
 * asked, so files that one test leaves in the project are there for the next. Tests of the sandbox
 * itself run on Linux only; those of failing probes at the end are not skipped.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { buildSafeChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import type { PerCommandFilesystemRequest } from '../contracts.ts';
import { EgressProxy } from '../egress/egress-proxy.ts';
import { getBuiltinShellReadPolicy } from '../filesystem/deny-lists.ts';
import { SandboxState } from '../sandbox-state.ts';
import { SandboxRuntimeAdapter } from './runtime-adapter.ts';
import { AsrtRuntimeProbeError, runConfiguredWrapperProbe } from './runtime-probe.ts';

/**
 * The temporary folder can lie behind a link. Resolved once here, the paths in scripts and in the
 * policy have the same spelling.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-wrap-')));
process.env.QOR_HOME = join(base, 'app');
const at = (...names: string[]) => join(base, ...names);
for (const folder of ['app/secrets', 'app/workspace/first/.git/hooks', 'project/sub/.git', 'elsewhere']) {
  mkdirSync(at(folder), { recursive: true });
}
writeFileSync(at('app/secrets/key'), 'top secret');

const isLinux = process.platform === 'linux';
const asked: string[] = [];
const state = new SandboxState();
const sandbox = new SandboxRuntimeAdapter(state);
const proxy = await EgressProxy.start({
  decide: async (token, { host }) => {
    asked.push(`${token} ${host}`);
    return { allow: false, reason: 'not here' };
  },
});
// The proxy comes first because its port is part of the settings. Waiting here means that no test
// starts before the probe has passed.
if (isLinux) await sandbox.initializeAsrtSandbox({ proxyPort: proxy.port });
// The sandbox ends before the proxy that it points to, and the folders go last, when nothing uses
// them any more.
after(async () => {
  await sandbox.resetAsrtSandbox();
  await proxy[Symbol.asyncDispose]();
  rmSync(base, { recursive: true });
});

/**
 * Wraps, starts and awaits one command as a caller of the adapter must: the environment of the
 * wrapper is added to the child's, and finish comes only after the command has ended, since it
 * gives up the places held for it.
 */
async function run(
  script: string,
  { cwd = at('project'), socketHolder }: { cwd?: string; socketHolder?: object } = {},
) {
  const filesystem: PerCommandFilesystemRequest = { allowWrite: [cwd], ...getBuiltinShellReadPolicy() };
  const wrapped = await sandbox.wrapToolCommand(script, {
    commandId: 'token-of-this-command',
    filesystem,
    ...(socketHolder && { socketHolder }),
  });
  const [program, ...args] = wrapped.argv;
  // Arguments can be read by other users, so the token may travel only in the environment.
  assert.ok(!args.join(' ').includes('token-of-this-command'));
  const child = spawn(program!, args, {
    cwd,
    env: { ...buildSafeChildEnv(), ...wrapped.env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const texts = ['', '']; // two pipes: nobody knows whose text comes first
  for (const [index, stream] of [child.stdout, child.stderr].entries()) {
    stream.setEncoding('utf8').on('data', (text) => (texts[index] += text));
  }
  // Unlike exit, close waits for both pipes to end, so no output is missing from the texts.
  const code = await new Promise((resolve) => child.once('close', resolve));
  await wrapped.finish();
  return { code, output: texts.join(''), notices: wrapped.notices };
}

test(
  'a confined command writes in its project and nowhere else, and reads no secrets',
  { skip: !isLinux },
  async () => {
    assert.equal(state.getHostShellExecutionPlan('host').mode, 'plain');
    const { code, output } = await run(`
    echo mine > made && cat made
    echo no > ${at('elsewhere/made')}
    cat ${at('app/secrets/key')}
    echo no > ${at('app/secrets/made')}
    echo no > .qor/made
    echo no > sub/.git/config
    echo "$QOR_SCRIPT" "$(id -u)" it\\'s fine; exit 3`);
    assert.equal(code, 3);
    assert.match(output, /^mine$/m);
    assert.equal(output.match(/Read-only file system/g)?.length, 3);
    assert.doesNotMatch(output, /top secret/);
    // The escaped quote arrives intact because the script travels in a variable, not inside the
    // quoted command line.
    assert.match(output, / \d+ it's fine$/m);
    // By now finish has run, so nothing may be left of the cover over .qor, which did not exist
    // before.
    assert.deepEqual(readdirSync(at('project')).toSorted(), ['made', 'sub']);
    assert.ok(!existsSync(at('elsewhere/made')));
  },
);

test('the first project lies among what is closed, and can be worked in', { skip: !isLinux }, async () => {
  const cwd = at('app/workspace/first');
  const { output } = await run('echo a > made; echo b > .git/hooks/pre-commit; ls ../../secrets; cat made', { cwd });
  assert.match(output, /hooks\/pre-commit: Read-only file system/);
  assert.match(output, /^a$/m);
});

test('two commands at once each hold what must not be made', { skip: !isLinux }, async () => {
  // The first command stays alive while the second starts, fails and finishes. Its own mkdir comes
  // only after that, so it would succeed if the end of the second had given up the cover that both
  // need.
  const long = run('echo > started; until [ -e go ]; do sleep 0.05; done; mkdir .qor/made');
  while (!existsSync(at('project/started'))) await new Promise(setImmediate);
  assert.match((await run('mkdir .qor/made')).output, /Read-only/);
  writeFileSync(at('project/go'), '');
  assert.match((await long).output, /Read-only/);
  assert.ok(!existsSync(at('project/.qor')));
});

test('the only way to the network asks first', { skip: !isLinux }, async () => {
  asked.length = 0;
  const { output } = await run(
    'curl -sS http://a.test/; curl -sS --noproxy "*" -m 2 http://127.0.0.1:' + proxy.port + '/ || echo closed',
  );
  assert.match(output, /^not here$/m);
  assert.match(output, /closed$/m);
  // One entry proves that only the first curl got through, and that the proxy learned the
  // command's token from the address in its variables.
  assert.deepEqual(asked, ['token-of-this-command a.test']);
});

test('sockets of this computer open only for who registered a folder of them', { skip: !isLinux }, async () => {
  const path = at('elsewhere/s');
  const server = createServer((socket) => socket.end('reached'))
    .listen(path)
    .unref();
  const script = `socat -t1 - UNIX-CONNECT:${path} </dev/null; true`;
  const holder = {};
  sandbox.registerWorkerUnixSocketDir(at('elsewhere'), holder);
  // On Linux the switch for sockets sits in the configuration that all commands share. Wrapping
  // both at once shows that the holder's turn opens nothing for the other.
  const [closed, open] = await Promise.all([run(script), run(script, { socketHolder: holder })]);
  server.close();
  assert.doesNotMatch(closed.output, /reached/);
  assert.match(open.output, /reached/);
});

test('a folder that holds a home is no project', { skip: !isLinux }, async () => {
  // This folder is the parent of the one that QOR_HOME names. Asking to write in it does not
  // throw: the command runs without that right, and a notice tells why.
  const { output, notices } = await run('touch made', { cwd: base });
  assert.match(output, /Read-only file system/);
  assert.match(notices[0] ?? '', /it holds the user's home folder/);
});

for (const [argv, message] of [
  [['/bin/sh', '-c', 'exit 1'], /exited with status 1$/],
  [['/bin/sh', '-c', 'kill -9 $$'], /terminated by SIGKILL$/],
  [['/nowhere'], /could not be spawned$/],
  [[], /returned no executable$/],
  [['/bin/sleep', '60'], /timed out after 50ms$/],
] as const) {
  test(`a wrapper "${argv.join(' ')}" does not pass for a sandbox`, async () => {
    // The sleeper gets 50 ms, so that it must time out. The others get 50 * 200 = 10,000 ms, so
    // that a slow computer still shows their own failure and not a timeout.
    await assert.rejects(
      runConfiguredWrapperProbe({ argv, env: {} }, 50 * (argv[0] === '/bin/sleep' ? 1 : 200)),
      (error) => {
        assert.ok(error instanceof AsrtRuntimeProbeError);
        assert.match(error.message, message);
        return true;
      },
    );
  });
}
