/*
 * Finds the shell of a sandboxed terminal in a table of processes, and then whoever else has its
 * terminal open. The first step walks down from the sandbox's root process, through known wrappers
 * and the pty relay, to a single shell, and refuses with a reason at the first thing that does not
 * fit. The second reads the open files of the sandbox's other processes and looks again at the
 * shell's own ones. The table is a snapshot, so that second look is what notices a process that
 * changed meanwhile.
 */
import {
  childrenOf,
  type OpenFile,
  type ProcessStat,
  type ProcessTable,
  quotedCommands,
  type readProcessFds,
  type readProcStat,
} from './process-table.ts';

// Between the pseudo-terminal and the shell of an agent stand the processes of the sandbox. Only in exactly this chain is
// a process called "bash" the terminal's shell.

const MAX_SANDBOX_WRAPPERS = 8;
const SANDBOX_WRAPPER_COMMANDS = ['bwrap', 'bash', 'apply-seccomp'];
const PTY_RELAY_COMMAND = 'script';
/**
 * Counted from the root at 0: the third process of the chain is the one that may have several
 * children.
 */
const BRIDGE_DEPTH = 2;

/**
 * A refusal carries the relay too, but it is empty as long as the walk has not reached it.
 */
export type SandboxChain =
  | {
      readonly ok: true;
      readonly relay: readonly ProcessStat[];
      readonly shell: ProcessStat;
      /** From the root down. */
      readonly launcher: readonly ProcessStat[];
      /** What shares the shell's input with it. */
      readonly busyProcesses: readonly ProcessStat[];
    }
  | { readonly ok: false; readonly reason: string; readonly relay: readonly ProcessStat[] };

const broken = (reason: string, relay: readonly ProcessStat[] = []): SandboxChain => ({ ok: false, reason, relay });

export function verifySandboxWrapperChain(table: ProcessTable, rootPid: number, shellName: string): SandboxChain {
  const root = table.get(rootPid);
  if (root?.command !== 'bwrap') return broken("the terminal's sandbox is not running");
  const launcher: ProcessStat[] = [root];
  let current = root;
  for (let depth = 0; current.command !== PTY_RELAY_COMMAND; depth += 1) {
    // The root is at depth 0, so at most 8 wrappers, the root included, can stand above the relay.
    // A ninth one is entered at depth 8 and refused here.
    if (depth === MAX_SANDBOX_WRAPPERS) {
      return broken("the terminal's sandbox has more wrapper processes than expected");
    }
    const children = childrenOf(table, current.pid);
    let next = children.length === 1 ? children[0] : undefined;
    // Only at this place may a process have more than one child. A bash elsewhere in the chain
    // falls under the rule of the single child.
    if (depth === BRIDGE_DEPTH && current.command === 'bash' && launcher[1]?.command === 'bwrap') {
      // Exactly one child may lead on. With socat and apply-seccomp the walk takes apply-seccomp;
      // with a script process beside them there are two ways, and neither is chosen.
      const going = children.filter(({ command }) => ['apply-seccomp', PTY_RELAY_COMMAND].includes(command));
      if (going.length !== 1) {
        const names = quotedCommands(children);
        return broken(`the sandbox bridge launcher has no unique continuation among ${names}`);
      }
      next = going[0];
      launcher.push(...children.filter((child) => child !== next)); // they carry the connections of the sandbox
    }
    if (!next) {
      const name = JSON.stringify(current.command);
      return broken(`the sandbox process ${name} has ${children.length} children where one was expected`);
    }
    current = next;
    // The relay is kept out of the launcher, and its name is not among the wrappers, so the walk
    // must leave before the check below.
    if (current.command === PTY_RELAY_COMMAND) break;
    launcher.push(current);
    if (!SANDBOX_WRAPPER_COMMANDS.includes(current.command)) {
      return broken(`unexpected process ${JSON.stringify(current.command)} in the terminal's sandbox`);
    }
  }

  const relay = [current];
  let children = childrenOf(table, current.pid);
  // The relay may run as two processes, one the only child of the other. Both then belong to it,
  // and the shell is looked for below the second.
  if (children.length === 1 && children[0]!.command === PTY_RELAY_COMMAND) {
    relay.push(children[0]!);
    children = childrenOf(table, children[0]!.pid);
  }
  const [shell] = children;
  if (!shell || children.length !== 1) {
    return broken(`the terminal's pty relay has ${children.length} children where one shell was expected`, relay);
  }
  if (shell.command !== shellName) {
    const message = `the terminal's pty relay runs ${JSON.stringify(shell.command)}, not its ${shellName} shell`;
    return broken(message, relay);
  }
  // A terminal number of 0 means that the shell has no terminal, so it must not match others
  // without one. Otherwise a process shares the input if it is in the shell's session or in the
  // group that is in the terminal's foreground.
  const sharesInput = (other: ProcessStat) =>
    shell.ttyNr !== 0 && other.ttyNr === shell.ttyNr && (other.session === shell.session || other.pgrp === shell.tpgid);
  // Children of the shell count even without its terminal, and the whole table is searched, since
  // a job may have lost its parent and still be in the session.
  const busyProcesses = [...table.values()].filter(
    (other) => other.pid !== shell.pid && (other.ppid === shell.pid || sharesInput(other)),
  );
  return { ok: true, relay, shell, launcher, busyProcesses };
}

export interface TerminalHolders {
  readonly holders: readonly ProcessStat[];
  /** Why it cannot be said who else has the terminal open. */
  readonly unreadable: string | null;
}

/** Which processes of the sandbox have the shell's terminal open. None outside can. */
export async function findTerminalHolders(
  table: ProcessTable,
  rootPid: number,
  ownPids: readonly number[],
  device: OpenFile,
  readFds: typeof readProcessFds,
  readStat: typeof readProcStat,
): Promise<TerminalHolders> {
  // Holders found before the search breaks off are returned with the reason, so an empty list
  // proves nothing unless unreadable is null.
  const holders: ProcessStat[] = [];
  const named = (pid: number) => JSON.stringify(table.get(pid)?.command ?? 'unknown');
  for (const pid of withDescendants(table, rootPid)) {
    if (ownPids.includes(pid)) continue;
    const files = await readFds(pid);
    if (files === 'gone') continue;
    if (files === 'denied') {
      return { holders, unreadable: `the open files of ${named(pid)} (pid ${pid}) could not be read` };
    }
    // Both numbers must match: rdev tells the device, dev the file system with its node. Separate
    // mounts of pseudo-terminals can give out the same device number.
    const isOpen = files.some((file) => file.isCharacterDevice && file.dev === device.dev && file.rdev === device.rdev);
    if (isOpen) holders.push(table.get(pid)!);
  }
  // The shell's own processes were left out above, which holds only if they are still the same
  // ones. A pid can be used again, but then the start time differs. A status that cannot be read
  // counts as a change.
  for (const pid of ownPids) {
    const [before, now] = [table.get(pid), await readStat(pid).catch(() => undefined)];
    const isSame = now && (['starttime', 'ppid', 'command'] as const).every((field) => now[field] === before?.[field]);
    if (!isSame) {
      const what = `the shell's own process ${named(pid)} (pid ${pid})`;
      return { holders, unreadable: `${what} changed while the terminal was checked` };
    }
  }
  return { holders, unreadable: null };
}

function withDescendants(table: ProcessTable, rootPid: number): number[] {
  const found = [rootPid];
  for (const pid of found) found.push(...childrenOf(table, pid).map((child) => child.pid)); // grows while it is walked
  return found;
}
