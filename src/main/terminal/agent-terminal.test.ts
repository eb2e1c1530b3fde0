/*
 * Runs agent commands in a real sandboxed terminal and follows it from its opening to its end. The
 * tests share one world and, through the session `s`, one shell, so their order matters: the
 * second finds its repository under `sub` because the first went there, and the job left by the
 * fifth is still running when the last ends the terminal. They are skipped on platforms other than
 * Linux.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { EgressProxy } from '../sandbox/egress/egress-proxy.ts';
import { sandboxRuntime } from '../sandbox/runtime/runtime-adapter.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { isContained, spawnAgentTerminalPty } from './agent-lane.ts';
import { openTerminalWorld, until } from './terminal.fixture.ts';

const skip = process.platform !== 'linux';
const world = openTerminalWorld({ spawn: spawnAgentTerminalPty, isContained });
const { conversations, project, approve, run, read } = world;
/**
 * Denies each request, so that no command gets network access through it.
 */
const proxy = await EgressProxy.start({ decide: async () => ({ allow: false, reason: 'not here' }) });
sandboxState.setShellSandboxRequestedAtBoot(true);
if (!skip) await sandboxRuntime.initializeAsrtSandbox({ proxyPort: proxy.port });
// The reverse of the setup: the terminals close first, then the sandbox is reset, and the proxy
// whose port it was given goes last.
after(async () => {
  await world.close();
  await sandboxRuntime.resetAsrtSandbox();
  await proxy[Symbol.asyncDispose]();
});

const recordOf = async (sessionId = 's') =>
  conversations.containedRecord(await conversations.openConversationTerminal(sessionId, 1, project), 1)!;

test('a conversation has one terminal, which keeps its state and cannot leave the project', { skip }, async () => {
  assert.deepEqual((await read({})).terminals, []);
  // Two requests at the same time must yield the very same object; a second terminal opened in a
  // race would fail here.
  const [one, two] = await Promise.all([recordOf(), recordOf()]);
  assert.equal(one, two);
  await assert.rejects(conversations.openConversationTerminal('s', 2), /belongs to another window/);

  const first = { command: 'export A="x y"; mkdir -p sub && cd sub' };
  assert.equal((await run(first, await approve(first))).finished, true);
  // `$A` and the folder come from the first command, so this fails in a fresh shell. `../made`
  // lands in the project, while `touch` outside it is refused. The exit code is still 0, as `pwd`
  // runs last.
  const second = { command: `echo "$A" > ../made; touch '${join(world.base, 'outside')}'; pwd` };
  const { block, finished, isError } = await run(second, await approve(second));
  assert.deepEqual([finished, isError, block.exitCode], [true, false, 0]);
  assert.match(block.output, /Read-only file system[^]*\/project\/sub\n$/);
  assert.ok(existsSync(join(project, 'made')) && !existsSync(join(world.base, 'outside')));
  const [terminal] = (await read({})).terminals;
  assert.deepEqual(
    terminal.recentBlocks.map(({ command }: { command: string }) => command),
    [second.command, first.command],
  );
});

test('a repository that would run programs leaves the project when its command has ended', { skip }, async () => {
  const command = 'git init -q evil && git -C evil config core.fsmonitor ./x';
  const { sandboxNotice, isError } = await run({ command }, await approve({ command }));
  assert.match(sandboxNotice, /sub\/evil\/\.git" -> /);
  assert.deepEqual([isError, existsSync(join(project, 'sub/evil/.git'))], [false, false]);
});

test('a command that goes on is read later, and nothing is typed meanwhile', { skip }, async () => {
  const record = await recordOf();
  // With no time to wait, `run` answers while `read` still wants its line. The continuation it
  // returns is what finds the block again later.
  const long = { command: 'read -r LINE; echo "got $LINE"', waitSeconds: 0 };
  const { finished, continuation } = await run(long, await approve(long));
  assert.equal(finished, false);
  // Without this wait the refusal below could come for another reason than a running command.
  await until(record, () => record.blocks.promptState() === 'command-running');
  await assert.rejects(approve({ command: 'ls' }), /not waiting at an empty prompt: a command is still running/);
  record.write('it\r');
  await until(record, () => record.blocks.get(continuation.blockId)?.status === 'done');
  assert.match((await read(continuation)).block.output, /got it/);
});

test('an approval holds for its command, its folder and its terminal', { skip }, async () => {
  const record = await recordOf();
  // The block of the previous test may be done before the shell has drawn its next prompt, and
  // approval needs an empty one.
  await until(record, () => record.blocks.promptState() === 'ready');
  const scope = await approve({ command: 'ls' });
  // One approval is tried three times, each with a single thing changed: the command, the folder,
  // then the generation of the sandbox.
  assert.match((await run({ command: 'rm x' }, scope)).error, /was not authorized/);
  assert.match((await run({ command: 'ls' }, { ...scope, cwd: '/' })).error, /moved from \/ to /);
  assert.match((await run({ command: 'ls' }, { ...scope, sandboxGeneration: 'old' })).error, /agent terminal changed/);
  await assert.rejects(approve({ command: 'ls', tabId: 'terminal:00000000-9' }), /cannot target a host terminal/);
  await assert.rejects(approve({ command: 'exit' }), /would change the interactive shell/);
  await assert.rejects(approve({ command: 'ls' }, 'nowhere'), /available only to a conversation in an app window/);
});

test('nothing is typed beside a job in the background', { skip }, async () => {
  // The shell is back at its prompt at once, so only the list of its processes shows that `sleep`
  // still shares its input.
  const job = { command: 'sleep 600 &' };
  await run(job, await approve(job));
  await assert.rejects(approve({ command: 'ls' }), /processes sharing its input \("sleep"\)/);
});

test('the terminal ends with its conversation, and others read nothing of it', { skip }, async () => {
  const record = await recordOf();
  const { terminalSessionId, tabId } = record.ref;
  // The ids are the right ones; the session that asks is not the owner.
  assert.match((await read({ terminalSessionId, tabId }, 'other')).error, /No matching isolated terminal/);
  conversations.endConversationTerminals((sessionId) => sessionId === 's');
  await conversations.whenEnded('s');
  assert.ok(record.exited);
  assert.deepEqual((await read({})).terminals, []);
  // One binding and one release over all tests: the conversation never got a second terminal.
  assert.deepEqual(world.surfaces, ['bind-terminal-session', 'release-terminal']);
});
