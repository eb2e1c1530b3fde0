/*
 * Asks the operating system which process has a terminal's foreground and in which folder it is,
 * and judges whether that is the idle shell one expects. The Linux and macOS readers take the same
 * path: find the foreground group, check that its leader is on the same terminal, make sure a
 * shell in front is alone, then read the command and folder. hostShellVerdict compares such a
 * reading with the expected pid, name and reported folder. Nothing is kept between calls, so a
 * reading holds only for the moment it was taken.
 */
import { execFile } from 'node:child_process';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { promisify } from 'node:util';
import { normalizedCommand, readProcessTable, readProcStat } from './process-table.ts';
import { refuseShell, type ShellVerdict, unreadable, type VerifyOptions } from './shell-verdict.ts';
import { isSameFolder } from './terminal-cwd.ts';

/**
 * The busy mark separates a shell that was found to have company from one that could not be read.
 * hostShellVerdict turns the first into shell-busy and the second into cwd-unverified.
 */
export type HostForegroundReading =
  | { readonly ok: true; readonly foreground: { readonly pid: number; readonly command: string; readonly cwd: string } }
  | { readonly ok: false; readonly reason: string; readonly busy?: true };

const failed = (reason: string): HostForegroundReading => ({ ok: false, reason });
const busy = (reason: string): HostForegroundReading => ({ ok: false, reason, busy: true });

/** What has the terminal of a shell that runs outside any sandbox. */
export async function readHostShellForeground(
  shellPid: number,
  options: VerifyOptions = {},
): Promise<HostForegroundReading> {
  try {
    if (process.platform === 'linux') return await readOnLinux(shellPid);
    if (process.platform === 'darwin') return await readOnMac(shellPid, options);
  } catch (error) {
    return unreadable(error);
  }
  return failed(`the shell's directory cannot be read from the operating system on ${process.platform}`);
}

async function readOnLinux(shellPid: number): Promise<HostForegroundReading> {
  const shell = await readProcStat(shellPid);
  const { tpgid, ttyNr, session } = shell;
  if (tpgid <= 0) return failed('the terminal has no foreground process');
  // A group's id is the pid of its leader, so tpgid can be read like any process.
  if ((await readProcStat(tpgid)).ttyNr !== ttyNr) return failed('the foreground process is on another terminal');
  if (tpgid === shellPid) {
    // Linux lists children per thread, under the thread that made them, so reading only the main
    // thread could miss some.
    for (const thread of await readdir(`/proc/${shellPid}/task`)) {
      const children = await readFile(`/proc/${shellPid}/task/${thread}/children`, 'utf8');
      if (children.trim()) return busy('the terminal shell has child processes');
    }
    // The number of a terminal counts only within one container, and a terminal has one session.
    const others = [...(await readProcessTable()).values()].filter(
      (other) => other.ttyNr === ttyNr && other.session === session && other.pid !== shellPid,
    );
    // Finds what the list of children does not: a process whose parent has ended gets a new parent
    // but stays in the session, as with the sleep of "(sleep 100 &)".
    if (others.length > 0) return busy(othersOnTerminal(others));
  }
  const command = normalizedCommand(await readFile(`/proc/${tpgid}/comm`, 'utf8'));
  return { ok: true, foreground: { pid: tpgid, command, cwd: await readlink(`/proc/${tpgid}/cwd`) } };
}

/** Whether the terminal is with the shell itself, or with a copy of it that has yet to become a program. */
export async function isStartingProgram(shellPid: number): Promise<boolean> {
  if (process.platform !== 'linux') {
    // Number ignores the padding and line break that ps prints around the value. Copies of the
    // shell are not looked for on this path.
    return Number(await run('/bin/ps', '-o', 'tpgid=', '-p', String(shellPid))) === shellPid;
  }
  const table = await readProcessTable();
  const foreground = table.get(shellPid)?.tpgid;
  // A program that is being started is first a copy of the shell, often already in a group of its
  // own, so the shell alone would be too narrow a test. If the shell is not in the table,
  // foreground is undefined and the answer is false.
  return foreground === shellPid || [...table.values()].some(({ pgrp, isCopy }) => pgrp === foreground && isCopy);
}

const othersOnTerminal = (others: readonly { command: string; pid: number }[]): string =>
  `other processes run on it (${others.map(({ command, pid }) => `${JSON.stringify(command)}, pid ${pid}`).join('; ')})`;

async function run(program: string, ...args: string[]): Promise<string> {
  // The arguments go to the program directly, without a shell. A failing exit code or five seconds
  // without an end reject the promise; readHostShellForeground turns that into a reading, while
  // isStartingProgram passes it on.
  const { stdout } = await promisify(execFile)(program, args, { timeout: 5000, encoding: 'utf8' });
  return stdout;
}

async function readOnMac(shellPid: number, { exclusive }: VerifyOptions): Promise<HostForegroundReading> {
  const ps = (...args: string[]) => run('/bin/ps', ...args);
  // A row such as "ttys003  512" gives the terminal's name and the foreground group. With no
  // output both stay empty.
  const [tty = '', group = ''] = (await ps('-o', 'tty=,tpgid=', '-p', String(shellPid))).trim().split(/\s+/);
  const tpgid = Number(group);
  // Written as a negated comparison so that NaN is refused too. ps prints "??" for a process
  // without a terminal.
  if (!tty || tty === '??' || !(tpgid > 0)) return failed('the terminal has no foreground process');
  // The command comes last and may contain spaces, so everything after the terminal's name is
  // collected and joined again below.
  const [leaderTty, ...words] = (await ps('-o', 'tty=,comm=', '-p', group)).trim().split(/\s+/);
  if (leaderTty !== tty) return failed('the foreground process is on another terminal');
  if (tpgid === shellPid) {
    const processes = parsePsRows(await ps('-axo', 'pid=,ppid=,tty=,comm='));
    // Looks at the parent alone, whatever the terminal, so a child that has left the terminal
    // still counts.
    if (processes.some(({ ppid }) => ppid === shellPid)) return busy('the terminal shell has child processes');
    const others = processes.filter((other) => other.tty === tty && other.pid !== shellPid);
    if (others.length > 0) return busy(othersOnTerminal(others));
    // Done only on request: it also finds processes that hold the device open without having it as
    // their terminal. The shell and this process are expected among them and left out.
    if (exclusive) {
      const holders = (await run('/usr/sbin/lsof', '-w', '-t', `/dev/${tty}`)).split('\n').filter(Boolean).map(Number);
      const strangers = holders.filter((pid) => pid !== shellPid && pid !== process.pid);
      if (strangers.length > 0) return busy(`another process holds the terminal open (pid ${strangers.join(', ')})`);
    }
  }
  // Without -a, lsof would join the conditions by "or" and list far more than this one folder.
  // With -Fn each line starts with a letter for its field, so "n/tmp/a" means the folder /tmp/a.
  const files = await run('/usr/sbin/lsof', '-a', '-n', '-P', '-w', '-p', group, '-d', 'cwd', '-Fn');
  const cwd = files.split('\n').find((line) => line.startsWith('n'));
  if (!cwd) return failed("the operating system did not report the foreground process's directory");
  return { ok: true, foreground: { pid: tpgid, command: normalizedCommand(words.join(' ')), cwd: cwd.slice(1) } };
}

const parsePsRows = (text: string) =>
  text.split('\n').flatMap((line) => {
    // Lines that do not fit, such as the empty one at the end, give no row. The last group takes
    // the rest of the line, so a command with spaces stays whole.
    const [, pid, ppid, tty, command] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? [];
    return pid ? [{ pid: Number(pid), ppid: Number(ppid), tty, command: command ?? '' }] : [];
  });

export function hostShellVerdict(
  reading: HostForegroundReading,
  shellPid: number,
  shellName: string,
  reportedCwd: string,
): ShellVerdict {
  if (!reading.ok) {
    return reading.busy
      ? refuseShell('shell-busy', `the terminal's shell is not alone on its terminal: ${reading.reason}`)
      : refuseShell('cwd-unverified', `the terminal's shell could not be checked: ${reading.reason}`);
  }
  const { pid, command, cwd } = reading.foreground;
  // The pid alone is not enough: a shell that replaces itself by exec keeps its pid while another
  // program runs under it.
  if (pid !== shellPid || command !== shellName) {
    const message = `the terminal's foreground process is ${JSON.stringify(command)}, not its ${shellName} shell`;
    return refuseShell('foreground-not-shell', message);
  }
  // Hands out the folder the system gave, not the reported one, even though both were found to be
  // the same.
  if (isSameFolder(reportedCwd, cwd)) return { ok: true, cwd };
  const places = [reportedCwd, cwd].map((path) => JSON.stringify(path));
  return refuseShell(
    'cwd-mismatch',
    `the terminal reported ${places[0]} as its directory, but its shell is in ${places[1]}`,
  );
}
