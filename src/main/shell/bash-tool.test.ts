/*
 * Runs the bash tool and its background companions with real shells in a temporary project folder
 * and checks answers, folders, processes and files. The tests run one after the other and share
 * that folder, the background shell manager and the folder remembered for each session, so their
 * order matters. Whether a process has ended is read from /proc, which ties these tests to Linux.
 * At the end the managed children are drained before the folder is deleted.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { drainManagedChildren, releaseProcessGroupReaper } from '../managed-children/managed-children.ts';
import { backgroundShellManager } from './background-shells.ts';
import { createBashKillTool, createBashOutputTool } from './background-tools.ts';
import { MAX_OUTPUT_CHARS } from './output-text.ts';
import { SessionFolders } from './session-folders.ts';
import { shellIn } from './shell.fixture.ts';
import { controlShellTask, endShellSessions, listShellTasks } from './shell-tasks.ts';

// Without any sandbox: the shell itself.

const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-shell-')));
// The static imports have run by now, so this reaches only code that reads the variable later.
process.env.QOR_HOME = join(base, 'home');
const project = join(base, 'project');
mkdirSync(join(project, 'sub'), { recursive: true });
const bash = shellIn(project);
after(async () => {
  await drainManagedChildren('test');
  releaseProcessGroupReaper();
  rmSync(base, { recursive: true });
});

/**
 * A process that has ended but was not yet reaped still has its folder in /proc. Its state, the
 * letter after the name in parentheses, is then Z, and it counts as dead.
 */
const isAlive = (pid: string) => existsSync(`/proc/${pid}`) && !/\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
const pidIn = (text: string) => /\d+/.exec(text)![0];

test('a command is answered with its output and how it ended', async () => {
  const good = await bash('echo out; echo err >&2');
  // The metadata is compared as a whole: a plain success must not carry keys such as timedOut or
  // aborted.
  assert.deepEqual([good.output, good.isError, good.metadata], ['out\nerr', false, { returncode: 0 }]);
  const bad = await bash('echo a; exit 3');
  assert.deepEqual([bad.output, bad.isError], ['a\n[exit code 3]', true]);
  assert.equal((await bash('true')).output, '(no output)');
  // `$$` is the shell itself, so this covers a shell without an exit code, not one that reports a
  // killed child.
  assert.match((await bash('kill -9 $$')).output, /\[ended by SIGKILL\]$/);
});

test('the next command starts where the last one ended, as long as there is such a place', async () => {
  await bash('mkdir made; cd made');
  assert.equal((await bash('pwd')).output, join(project, 'made'));
  assert.equal((await bash('pwd', { sessionId: 'other' })).output, project);
  // The session stands in project/made, from where ../sub is project/sub. Taken from the project
  // folder it would lie outside the project.
  assert.equal((await bash({ command: 'pwd', cwd: '../sub' })).output, join(project, 'sub'));
  // The command before ended in sub. This one brings the session back into made, so that the
  // folder deleted next is the current one.
  await bash({ command: 'cd made', cwd: project });
  rmSync(join(project, 'made'), { recursive: true });
  const reset = await bash('pwd');
  // Notes follow the output after a blank line, so the first part is what pwd printed.
  assert.equal(reset.output.split('\n\n')[0], project);
  assert.match(reset.output, /Shell working directory reset to .*\/project: .*\/made no longer exists\.$/);
  const place = { workspace: project, allowedDirectories: [] };
  assert.match(new SessionFolders().follow('s', '/usr', project, place)!, /\/usr is outside the workspace/);
});

test('a command that takes too long ends with all that it started, and its output is kept', async () => {
  // `echo $!` prints the pid of the sleep, a second process beside the shell, and `wait` keeps the
  // shell there until the deadline.
  const result = await bash({ command: 'sleep 600 & echo $!; wait', timeoutSeconds: 1 });
  assert.match(result.output, /^Command timed out after 1 seconds\..*\n\nPartial output:\n\d+$/s);
  // The message itself contains a number, "after 1 seconds", so the pid is looked for behind
  // "output:".
  assert.ok(!isAlive(pidIn(result.output.split('output:')[1]!)));
});

test('a stopped turn stops its command', async () => {
  const controller = new AbortController();
  const result = await bash('echo started; sleep 600', {
    signal: controller.signal,
    // Aborting on the first output makes sure that the command is running and has something to
    // keep.
    showOutput: () => controller.abort(),
  });
  assert.deepEqual([result.output, result.metadata?.['aborted']], ['Shell command cancelled.\nstarted', true]);
});

test('what a finished command leaves on its pipes does not hold up the answer', async () => {
  // The shell ends at once while the sleep holds its stdout. With 60 seconds allowed, an answer
  // without an error shows that the leftovers were stopped and not that the deadline struck.
  const result = await bash({ command: 'sleep 600 & echo $!', timeoutSeconds: 60 });
  assert.equal(result.isError, false);
  assert.ok(!isAlive(result.output));
});

test('a background command is read, waited for and ended, and belongs to its conversation', async () => {
  const { output } = await bash({
    command: 'echo one; sleep 0.2; echo two; sleep 600 & echo $!; wait',
    run_in_background: true,
  });
  const { shellId } = JSON.parse(output) as { shellId: string };
  const context = { cwd: project, abortSignal: new AbortController().signal, metadata: { sessionId: 's' } };
  const call = async (tool: ReturnType<typeof createBashOutputTool>, input: object, metadata = context.metadata) => {
    const answer = await tool.execute({ shellId, ...input }, { ...context, metadata });
    return { ...answer, record: JSON.parse(answer.output) as Record<string, unknown> };
  };
  let text = '';
  // Each read returns new text only, so the pieces are joined. The newline after the digits is
  // awaited too, or half a pid could be taken for the whole.
  while (!/two\n\d+\n/.test(text)) text += (await call(createBashOutputTool(), { waitMs: 10_000 })).record['output'];
  assert.match(text, /^one\ntwo\n/);
  assert.match((await call(createBashOutputTool(), {}, { sessionId: 'x' })).output, /no such shell/);
  const [, pid] = text.split('two\n');
  // The pid belongs to the sleep, a child of the shell, so the check after the kill shows that
  // descendants end as well.
  assert.ok(isAlive(pid!.trim()));
  const { record } = await call(createBashKillTool(), {});
  assert.equal(record['status'], 'killed');
  assert.ok(!isAlive(pid!.trim()));
});

test('a running command is moved to the background with what it has printed, and ends with its conversation', async () => {
  const printed = Promise.withResolvers<void>();
  // The loop holds back "late" until the file `go` exists. That way "early" is printed before the
  // move and "late" after it, which covers both the snapshot and the forwarding.
  const call = bash('echo early; echo $$; until [ -e go ]; do sleep 0.05; done; echo late; sleep 600', {
    sessionId: 'm',
    showOutput: () => printed.resolve(),
  });
  await printed.promise;
  assert.deepEqual(
    listShellTasks('m').map(({ status, canBackground }) => [status, canBackground]),
    [['running', true]],
  );
  assert.deepEqual(controlShellTask('other', 'background'), { ok: false, error: 'shell-not-found' });
  const moved = controlShellTask('m', 'background');
  assert.ok(moved.ok);
  assert.equal((JSON.parse((await call).output) as { shellId: string }).shellId, moved.shellId);
  const early = backgroundShellManager.read('m', moved.shellId)!;
  assert.match(early.output, /^early\n/);
  // Runs in the default session, which has to stand in the project folder, because the loop looks
  // for `go` there.
  await bash('touch go');
  await backgroundShellManager.waitForOutput('m', moved.shellId, 10_000, undefined, 'output');
  // The first read took everything up to the move, so this one must not repeat it.
  assert.equal(backgroundShellManager.read('m', moved.shellId)?.output, 'late\n');
  // Gives the session a folder other than the project, so that the last pwd can show that it was
  // forgotten.
  await bash('cd sub', { sessionId: 'm' });
  await endShellSessions((sessionId) => sessionId === 'm');
  assert.ok(!isAlive(pidIn(early.output)));
  assert.equal((await bash('pwd', { sessionId: 'm' })).output, project);
  assert.deepEqual(listShellTasks('m'), []);
});

test('a background command that prints without end still shows its latest output', async () => {
  const { output } = await bash({ command: 'seq 1 100000', run_in_background: true });
  const { shellId } = JSON.parse(output) as { shellId: string };
  await backgroundShellManager.waitForOutput('s', shellId, 10_000, undefined, 'completion');
  const record = backgroundShellManager.read('s', shellId)!;
  // seq prints 588895 characters here. What is kept is exactly MAX_OUTPUT_CHARS of them, and the
  // last line shows that it is the tail.
  assert.deepEqual([record.truncated, record.output.length], [true, MAX_OUTPUT_CHARS]);
  assert.ok(record.output.endsWith('\n100000\n'));
});

const host = { executionMode: 'host', justification: 'it needs the network' };

test('a command outside the sandbox runs once it was allowed, in the folder that was meant', async () => {
  // The quote and the spaces would break a path that reaches a shell unquoted.
  const folder = join(project, "it's a folder");
  mkdirSync(folder);
  const allowed = await bash({ command: 'pwd; exit 4', cwd: folder, ...host });
  assert.deepEqual([allowed.output, allowed.metadata?.['returncode']], [`${folder}\n[exit code 4]`, 4]);
  // Both cases put another folder at the same path, which a comparison of paths alone would not
  // notice. The microtask runs after the hook has returned, so the second swap comes later than
  // the first.
  for (const [when, change] of [
    ['before it starts', { beforeStart: () => swap(folder) }],
    ['after its last check', { beforeStart: () => queueMicrotask(() => swap(folder)) }],
  ] as const) {
    const refused = await bash({ command: 'touch ran', cwd: folder, ...host }, change);
    assert.match(refused.output, /^spawn failed: the folder, the rules or the person/, when);
    assert.ok(!existsSync(join(folder, 'ran')));
  }
});

function swap(folder: string): void {
  // The second round finds the renamed folder of the first, which would be in the way of the
  // rename.
  rmSync(`${folder}-old`, { recursive: true, force: true });
  renameSync(folder, `${folder}-old`);
  mkdirSync(folder);
}
