/*
 * Checks how the chain of processes from a sandbox down to its shell is verified, who else is
 * found to have that shell's terminal open, and how a line of process status is read. It all works
 * on made-up tables, so no sandbox has to run. The cases start from one usual chain and take away,
 * swap or add a process or two, while open files and fresh status come from plain callbacks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseProcStat, type ProcessStat } from './process-table.ts';
import { findTerminalHolders, verifySandboxWrapperChain } from './sandbox-chain.ts';

const process = (pid: number, ppid: number, command: string, ttyNr = 0): ProcessStat => ({
  ...{ pid, ppid, command, ttyNr, pgrp: pid, session: pid, tpgid: ttyNr ? 9 : -1, starttime: pid, isCopy: false },
});
/**
 * Process 3 is where the chain forks: socat hangs beside the way on, which leads through 5, 6 and
 * 7 to the shell. Only the shell has a terminal number here.
 */
const usual = [
  process(1, 0, 'bwrap'),
  process(2, 1, 'bwrap'),
  process(3, 2, 'bash'),
  process(4, 3, 'socat'),
  process(5, 3, 'apply-seccomp'),
  process(6, 5, 'apply-seccomp'),
  process(7, 6, 'script'),
  process(9, 7, 'zsh', 34816),
];
const tableOf = (processes: readonly ProcessStat[]) => new Map(processes.map((entry) => [entry.pid, entry]));

test('the shell is the one process at the end of the usual chain', () => {
  const chain = verifySandboxWrapperChain(tableOf(usual), 1, 'zsh');
  assert.ok(chain.ok);
  assert.deepEqual([chain.shell.pid, chain.launcher.map(({ pid }) => pid)], [9, [1, 2, 3, 4, 5, 6]]);
  // Its parent is 0 and its group is 10, while the shell's foreground group is 9. So it counts as
  // busy through the session alone, on the same terminal.
  const job = { ...process(10, 0, 'vim', 34816), session: 9 };
  const busy = verifySandboxWrapperChain(tableOf([...usual, job]), 1, 'zsh');
  assert.deepEqual(busy.ok && busy.busyProcesses.map(({ command }) => command), ['vim']);
});

// Each case differs from the usual chain by one process.
for (const [name, processes, reason] of [
  ['no sandbox', usual.slice(1), /is not running/],
  ['a stranger in between', usual.map((p) => (p.pid === 6 ? process(6, 5, 'nc') : p)), /unexpected process "nc"/],
  ['two shells', [...usual, process(11, 7, 'zsh')], /has 2 children where one shell was expected/],
  ['another shell', usual.map((p) => (p.pid === 9 ? process(9, 7, 'fish') : p)), /runs "fish", not its zsh shell/],
  [
    'two ways on',
    [...usual, process(11, 3, 'script')],
    /no unique continuation among "socat", "apply-seccomp", "script"/,
  ],
] as const) {
  test(`${name}: not the terminal's shell`, () => {
    const chain = verifySandboxWrapperChain(tableOf(processes), 1, 'zsh');
    assert.match(chain.ok ? '' : chain.reason, reason);
  });
}

test('whoever else has the terminal open is found, and what cannot be read is no proof', async () => {
  const device = { isCharacterDevice: true, dev: 5, rdev: 34816 };
  const table = tableOf([...usual, process(12, 2, 'spy'), process(13, 2, 'gone')]);
  const own = usual.map(({ pid }) => pid);
  const readStat = async (pid: number) => table.get(pid)!;
  const found = (fds: Parameters<typeof findTerminalHolders>[4], stat = readStat) =>
    findTerminalHolders(table, 1, own, device, fds, stat);
  const { holders, unreadable } = await found(async (pid) => (pid === 12 ? [device] : 'gone'));
  assert.deepEqual([holders.map(({ command }) => command), unreadable], [['spy'], null]);
  assert.match((await found(async () => 'denied')).unreadable!, /open files of "spy" \(pid 12\)/);
  // In the table a start time equals the pid, so 0 looks like a pid that was given to another
  // process.
  const moved = async (pid: number) => ({ ...table.get(pid)!, starttime: 0 });
  assert.match((await found(async () => [], moved)).unreadable!, /changed while the terminal was checked/);
});

test('a name of a process may hold anything', () => {
  // The name ends at the last closing parenthesis, and counting starts behind it: the state,
  // parent 1, then 2, 3, 4, foreground group 5, thirteen zeros and the start time 99.
  const text = `7 (a) b (c) S 1 2 3 4 5 ${'0 '.repeat(13)}99 0`;
  const { command, ppid, tpgid, starttime } = parseProcStat(7, text);
  assert.deepEqual([command, ppid, tpgid, starttime], ['a) b (c', 1, 5, 99]);
  assert.throws(() => parseProcStat(7, '7 x'), /not in the expected format/);
  assert.throws(() => parseProcStat(7, '7 (x) S 1'), /has no start time/);
});
