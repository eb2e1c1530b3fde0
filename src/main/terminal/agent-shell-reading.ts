/*
 * Reads from `/proc` what the shell of a sandboxed terminal is doing, then judges whether that
 * shell is free and in the reported folder. `readAgentShellState` does the reading and gives
 * either a snapshot or a reason why none could be taken. `agentShellVerdict` touches no files: it
 * compares the snapshot with what the terminal reported and refuses at the first check that fails.
 * Both take the reported folder and must get the same one, because the first compares it and the
 * second answers with it.
 */
import { readFile, readlink, stat } from 'node:fs/promises';
import {
  type ProcessStat,
  quotedCommands,
  readFileStat,
  readProcessFds,
  readProcessTable,
  readProcStat,
} from './process-table.ts';
import { findTerminalHolders, type TerminalHolders, verifySandboxWrapperChain } from './sandbox-chain.ts';
import { refuseShell, type ShellVerdict, unreadable, type VerifyOptions } from './shell-verdict.ts';

interface AgentShell {
  readonly pid: number;
  /** As the shell sees itself inside its sandbox. */
  readonly nsPid: number;
  readonly command: string;
  readonly foreground: { readonly pgid: number; readonly command: string | null };
  readonly children: readonly Pick<ProcessStat, 'pid' | 'command'>[];
  readonly holders: readonly Pick<ProcessStat, 'pid' | 'command'>[];
  readonly holdersUnreadable: string | null;
  readonly cwd: string;
  readonly cwdIsReported: boolean;
}

export type AgentShellState =
  | { readonly ok: true; readonly shell: AgentShell }
  | { readonly ok: false; readonly reason: string };

const failed = (reason: string): AgentShellState => ({ ok: false, reason });

/**
 * Device and inode name a folder whatever path leads to it, so a reported path through a symlink
 * still equals `/proc/<pid>/cwd`. The bigint form keeps large inode numbers exact.
 */
async function folderIdentity(path: string): Promise<string | undefined> {
  const status = await stat(path, { bigint: true }).catch(() => undefined);
  return status && `${status.dev}:${status.ino}`;
}

/** `rootPid` is the outermost process of the sandbox, the child of the pseudo-terminal. */
export async function readAgentShellState(
  rootPid: number,
  shellName: string,
  reportedCwd: string,
  { exclusive }: VerifyOptions = {},
): Promise<AgentShellState> {
  try {
    const table = await readProcessTable();
    const chain = verifySandboxWrapperChain(table, rootPid, shellName);
    if (!chain.ok) return failed(chain.reason);
    const { shell, relay, launcher, busyProcesses } = chain;
    const place = `/proc/${shell.pid}`;
    // The line lists the pid in each nested namespace, the innermost last, and `$` makes the
    // pattern take that one: `NSpid: 4242 7` gives 7.
    const nsPid = /^NSpid:.*?(\d+)$/m.exec(await readFile(`${place}/status`, 'utf8'))?.[1];
    if (!nsPid) return failed("the operating system did not report the shell's namespace pid");
    const [own, reported, cwd] = await Promise.all([
      folderIdentity(`${place}/cwd`),
      folderIdentity(reportedCwd),
      readlink(`${place}/cwd`),
    ]);
    // Only the shell's own folder is required. A reported folder that cannot be read stays
    // undefined, differs from `own` and ends as a mismatch in the verdict.
    if (!own) return failed("the operating system did not report the shell's directory");
    let held: TerminalHolders = { holders: [], unreadable: null };
    if (exclusive) {
      const device = await readFileStat(`${place}/fd/0`);
      const ownPids = [...launcher, ...relay, shell].map(({ pid }) => pid);
      held = device.isCharacterDevice
        ? await findTerminalHolders(table, rootPid, ownPids, device, readProcessFds, readProcStat)
        : { holders: [], unreadable: "the shell's input is not a terminal" };
    }
    // The steps above take time, in which a command may start or the pid may pass to another
    // process. A second reading that differs in start time, parent, name or foreground group
    // discards the snapshot, so that facts from two moments are never combined.
    const now = await readProcStat(shell.pid);
    const fields = ['starttime', 'ppid', 'command', 'tpgid'] as const;
    if (fields.some((field) => now[field] !== shell[field])) {
      return failed("the terminal's shell changed while it was being checked");
    }
    const { pid, command, tpgid } = shell;
    return {
      ok: true,
      shell: {
        ...{ pid, nsPid: Number(nsPid), command, cwd, cwdIsReported: own === reported },
        foreground: { pgid: tpgid, command: table.get(tpgid)?.command ?? null },
        children: busyProcesses,
        holders: held.holders,
        holdersUnreadable: held.unreadable,
      },
    };
  } catch (error) {
    return unreadable(error);
  }
}

export function agentShellVerdict(
  state: AgentShellState,
  reportedCwd: string,
  reportedPid: number | undefined,
): ShellVerdict {
  if (!state.ok) {
    return refuseShell('cwd-unverified', `the terminal's shell could not be checked: ${state.reason}`);
  }
  const { pid, nsPid, command, foreground, children, holders, holdersUnreadable, cwd, cwdIsReported } = state.shell;
  // The report carries the pid that the shell sees for itself, hence the comparison with `nsPid`
  // and not `pid`. A missing report is undefined and is refused here too.
  if (reportedPid !== nsPid) {
    const message = `the shell that reported the prompt (pid ${reportedPid ?? 'unknown'}) is not the terminal's ${command} shell (pid ${nsPid} in its sandbox)`;
    return refuseShell('foreground-not-shell', message);
  }
  // A job in the foreground has a process group of its own; the group carries the shell's pid only
  // while the shell itself has the terminal.
  if (foreground.pgid !== pid) {
    const name = JSON.stringify(foreground.command ?? 'unknown');
    return refuseShell(
      'foreground-not-shell',
      `the terminal's foreground process is ${name}, not its ${command} shell`,
    );
  }
  if (children.length > 0) {
    const message = `the terminal's shell has processes sharing its input (${quotedCommands(children)}): a command still finishing or a background job`;
    return refuseShell('shell-busy', message);
  }
  // Holders that could not be read count as a refusal, not as an empty list. When the caller did
  // not ask for `exclusive`, this is null and the list is empty, so both checks pass.
  if (holdersUnreadable !== null) {
    return refuseShell('shell-busy', `the terminal's shell is not proven alone on its terminal: ${holdersUnreadable}`);
  }
  if (holders.length > 0) {
    const names = holders.map((holder) => `${JSON.stringify(holder.command)}, pid ${holder.pid}`).join(', ');
    const message = `the terminal's shell is not alone on its terminal: another process holds it open (${names})`;
    return refuseShell('shell-busy', message);
  }
  if (cwdIsReported) return { ok: true, cwd: reportedCwd };
  const places = [reportedCwd, cwd].map((path) => JSON.stringify(path));
  return refuseShell(
    'cwd-mismatch',
    `the terminal reported ${places[0]} as its directory, but its shell is in another directory (${places[1]}), or one only its sandbox has`,
  );
}
