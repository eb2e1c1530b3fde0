/*
 * Runs real commands through the shell fixture on Linux and checks what the sandbox lets through,
 * stops and reports. Before the tests, a temporary project with a git repository is made, a proxy
 * that refuses each connection is started, and the sandbox is set up with the port of that proxy.
 * The tests share the project and depend on their order: the first one writes the file `made`,
 * which later ones try to stage.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { drainManagedChildren, releaseProcessGroupReaper } from '../managed-children/managed-children.ts';
import { EgressProxy } from '../sandbox/egress/egress-proxy.ts';
import { sandboxHomesRoot } from '../sandbox/process-home.ts';
import { sandboxRuntime } from '../sandbox/runtime/runtime-adapter.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { backgroundShellManager } from './background-shells.ts';
import { noteEgressRefusal } from './network-refusals.ts';
import { shellIn } from './shell.fixture.ts';

const skip = process.platform !== 'linux';
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-boxed-')));
process.env.QOR_HOME = join(base, 'home');
const at = (...names: string[]) => join(base, ...names);
for (const folder of ['project/sub', 'opened', 'elsewhere']) mkdirSync(at(folder), { recursive: true });
execFileSync('git', ['init', '-q', at('project')]);
const bash = shellIn(at('project'));

const proxy = await EgressProxy.start({
  async decide(token, { host, port }) {
    // The reason noted here is what the network test finds again in the output of its command,
    // behind `a.test:443`.
    noteEgressRefusal(token, host, port, 'denied by the user');
    return { allow: false, reason: 'denied by the user' };
  },
});
sandboxState.setShellSandboxRequestedAtBoot(true);
if (!skip) await sandboxRuntime.initializeAsrtSandbox({ proxyPort: proxy.port });
after(async () => {
  await drainManagedChildren('test');
  await sandboxRuntime.resetAsrtSandbox();
  await proxy[Symbol.asyncDispose]();
  releaseProcessGroupReaper();
  rmSync(base, { recursive: true });
});

test('an agent works in the project and in folders that the user opened', { skip }, async () => {
  const script = `python3 - <<'EOF'
import os
open('made', 'w').write('1')
open('${at('opened/made')}', 'w').write('1')
open(os.environ['HOME'] + '/cache', 'w').write('1')
open(os.environ['TMPDIR'] + '/x', 'w').write('1')
print(os.getcwd())
EOF
cd sub`;
  const result = await bash(script, { allowedDirectories: [at('opened')] });
  assert.deepEqual([result.output, result.isError], [at('project'), false]);
  assert.ok(existsSync(at('project/made')) && existsSync(at('opened/made')));
  // Neither call names a session, so both run in the fixture's default one. The script ended with
  // `cd sub`, and the next command starts there.
  assert.equal((await bash('pwd')).output, at('project/sub'));
  while (readdirSync(sandboxHomesRoot()).length > 0) await new Promise(setImmediate); // each command's home goes with it
});

test('what the sandbox stopped says so, to the model and to whoever may ask the user', { skip }, async () => {
  const write = await bash(`python3 -c "open('${at('elsewhere/x')}', 'w')"`, { sessionId: 'w' });
  assert.match(write.output, /Read-only file system/);
  // This is the folder in which the command ran, not the one it tried to write to.
  assert.equal(write.blockedFolder, at('project'));
  const commit = await bash('git add made', { sessionId: 'w' });
  assert.match(commit.output, /`\.git` metadata is protected; rerun outside the sandbox after approval/);
  const network = await bash('curl -fsS https://a.test/', { sessionId: 'w' });
  assert.match(network.output, /\[sandbox: no connection to a\.test:443: denied by the user\]/);
  // A refused connection leaves no words about a read-only file system in the output, and only
  // those count as evidence of a blocked folder.
  assert.equal(network.blockedFolder, undefined);
});

test('a repository that would run programs is moved away, and the output says where to', { skip }, async () => {
  const command = 'git init -q evil && git -C evil config core.fsmonitor ./x && echo done';
  // `[^]*` also matches line breaks, so the notice may stand lines below `done`.
  const found = /^done[^]*\/evil\/\.git" -> "/;
  const { output, isError } = await bash(command, { sessionId: 'r' });
  assert.match(output, found);
  assert.ok(!isError && !existsSync(at('project/evil/.git')));
  // In the background the call answers with the id of the shell, so the same notice has to be read
  // from the manager once the command has completed.
  const started = await bash({ command, run_in_background: true }, { sessionId: 'r' });
  const { shellId } = JSON.parse(started.output);
  await backgroundShellManager.waitForOutput('r', shellId, 60_000, undefined, 'completion');
  assert.match(backgroundShellManager.read('r', shellId)!.output, found);
});

test('a confined command ends at its deadline, and nothing of it stays', { skip }, async () => {
  const nap = `sleep 4321.${process.pid}`; // other runs of this test have their own
  // `setsid` takes the sleeper out of the shell's process group, so a signal to that group alone
  // would miss it.
  const result = await bash({ command: `setsid ${nap} & echo started; wait`, timeoutSeconds: 1 }, { sessionId: 't' });
  assert.match(result.output, /timed out after 1 seconds.*started$/s);
  // `pgrep` exits with 1 when it finds no process, and `execFileSync` turns that into an
  // exception.
  assert.throws(() => execFileSync('pgrep', ['-f', `^${nap}$`]));
});

test('a command may leave the sandbox when that was allowed', { skip }, async () => {
  const asked = { command: 'git add made; git diff --cached --name-only', executionMode: 'host', justification: 'git' };
  assert.equal((await bash(asked, { sessionId: 'h' })).output, 'made');
});
