/*
 * Drives one real shell on Linux and checks when the agent may type into the user's terminal, what
 * it may read there, and how the user takes control back. A command is first approved, which
 * yields a scope, and then run with that scope. All tests share one terminal record and its
 * control state, so their order matters: the second ends by handing the terminal back, and the
 * third needs that to be approved.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { runWithHostTerminalTurn } from '../conversation/turn/host-terminal-turn.ts';
import { terminalControlRequest } from './control-request.ts';
import { openTerminalWorld, TAB, until } from './terminal.fixture.ts';
import { hostTerminalApprovalFacts } from './tools/terminal-run.ts';

const skip = process.platform !== 'linux';
const world = openTerminalWorld();
const { approve, run, read, controls, bound, manager } = world;
after(() => world.close());
/**
 * On other platforms no host is opened and this is undefined at run time. The skip option on each
 * test keeps it from being used.
 */
const record = skip ? undefined! : await world.openHost();
bound.set('s', TAB);
const inTurn = <T>(work: () => Promise<T>, turnId = 't') => runWithHostTerminalTurn({ sessionId: 's', turnId }, work);
const isReady = () => until(record, () => record.blocks.promptState() === 'ready');
// A prompt counts as the user's for a moment after each key, and nothing tells when that moment is over.
async function isReadyAfterTyping() {
  while (record.blocks.promptState() !== 'ready') await new Promise((resolve) => setTimeout(resolve, 20));
}

test('in the turn of the user the agent types into their terminal, and reads only that', { skip }, async () => {
  manager.writeTerminalInput(record.ref, 1, 'echo private\r');
  await until(record, () => record.blocks.get(1)?.status === 'done');
  await isReadyAfterTyping();
  // No turn surrounds this call, so approval is refused even though the prompt is ready.
  await assert.rejects(approve({ command: 'ls' }), /Only a message the user typed/);
  await inTurn(async () => {
    // The shell works out 42 itself, so the expected output cannot be mistaken for the echoed
    // command line. The closing false gives exit code 1 for a command that still counts as
    // finished.
    const input = { command: 'echo "from $((40 + 2))"; false' };
    const scope = await approve(input);
    const facts = hostTerminalApprovalFacts(world.runTool, scope, input.command);
    assert.equal(facts.durableApprovalRecordAllowed, false);
    assert.deepEqual([facts.hostTerminal?.tabId, facts.hostTerminal?.command], [TAB, input.command]);
    const { finished, block, terminalSessionId } = await run(input, scope);
    assert.deepEqual([finished, block.exitCode, block.output], [true, 1, 'from 42\r\n']);
    // A scope is good for one run: the first run changed the control of the terminal, so the same
    // scope now yields an error result.
    assert.match((await run(input, scope)).error, /control of terminal .* changed after approval/);
    const about = { tabId: TAB, terminalSessionId };
    assert.equal((await read({ ...about, blockId: block.id })).block.output, 'from 42\r\n');
    // Block 1 is the user's own echo private, which the agent must not see even when it names the
    // right terminal.
    assert.match((await read({ ...about, blockId: 1 })).error, /No matching isolated terminal/);
  });
  // The refused second run left no entry here.
  assert.deepEqual(
    controls.map(({ mode, typed }) => [mode, typed]),
    [
      ['agent', false],
      ['agent', true],
      ['available', undefined],
    ],
  );
});

test('the user stops the command, keeps the terminal, and hands it back at an empty prompt', { skip }, async () => {
  await isReady();
  await inTurn(async () => {
    const input = { command: 'sleep 600', waitSeconds: 100 };
    const running = run(input, await approve(input));
    await until(record, () => record.blocks.promptState() === 'command-running');
    assert.equal(terminalControlRequest(record, 'stop').ok, true);
    const { interrupted, finished } = await running;
    // The stop ends the wait early: run resolves as interrupted instead of waiting out its 100
    // seconds.
    assert.deepEqual([interrupted, finished], ['stop', false]);
    await isReady();
    await assert.rejects(approve({ command: 'ls' }), /the user has control/);
    // Text without Enter stays in the edit line, and handing back is refused until Ctrl+C has
    // emptied it.
    record.write('half');
    await until(record, () => record.blocks.editLineText() === 'half');
    const refused = terminalControlRequest(record, 'hand-back');
    assert.equal(!refused.ok && refused.error, 'hand-back-pending-input');
    record.write('\x03');
    await isReady();
    assert.equal(terminalControlRequest(record, 'hand-back').ok, true);
  });
});

test('a key of the user while a command is prepared keeps Enter from being pressed', { skip }, async () => {
  await isReady();
  // An unchanged next id at the end shows that no command was started.
  const before = record.blocks.nextBlockId();
  await inTurn(async () => {
    const input = { command: 'echo never' };
    const scope = await approve(input);
    const running = run(input, scope);
    // The key must arrive after the command's text stands in the line and before Enter, or the
    // test would miss the case it is about.
    await until(record, () => record.blocks.editLineText() === input.command);
    manager.writeTerminalInput(record.ref, 1, 'x');
    assert.match((await running).error, /nothing was typed into terminal .*user/);
  });
  assert.equal(record.blocks.nextBlockId(), before);
  assert.equal(record.control?.state().mode, 'taken-over');
});
