import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

// What the operating system knows about groups and descendants. Killed processes stay visible as zombies until their
// new parent collects them, which takes seconds in some containers: on Linux they do not count as alive.
interface ProcessFacts {
  readonly pid: number;
  readonly parent: number;
  readonly group: number;
  readonly zombie: boolean;
}

export function isProcessGroupAlive(groupId: number): boolean {
  try {
    process.kill(-groupId, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
  const processes = process.platform === 'linux' ? listProcFs() : undefined;
  return processes?.some((one) => one.group === groupId && !one.zombie) ?? true;
}

// A group carries its leader's id, so a group of that name exists only if the process leads one.
export function leadsProcessGroup(pid: number): boolean {
  try {
    process.kill(-pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

// Parents come before their children.
export function listDescendants(pid: number, budgetMs: number): number[] {
  const processes = (process.platform === 'linux' ? listProcFs() : undefined) ?? listWithPs(budgetMs);
  const family = [pid];
  for (const ancestor of family) {
    for (const one of processes) if (one.parent === ancestor && !family.includes(one.pid)) family.push(one.pid);
  }
  return family.slice(1);
}

function listProcFs(): ProcessFacts[] | undefined {
  try {
    return readdirSync('/proc').flatMap((name) => {
      if (!/^\d+$/.test(name)) return [];
      try {
        // The program's name stands in parentheses and may hold anything, also blanks and parentheses.
        const stat = readFileSync(`/proc/${name}/stat`, 'latin1');
        const [state, parent, group] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
        return [
          { pid: Number(name), parent: Number(parent), group: Number(group), zombie: state === 'Z' || state === 'X' },
        ];
      } catch {
        return []; // it ended while the list was read
      }
    });
  } catch {
    return undefined;
  }
}

function listWithPs(budgetMs: number): ProcessFacts[] {
  const { stdout } = spawnSync('/bin/ps', ['-A', '-o', 'pid=,ppid=,pgid='], { encoding: 'utf8', timeout: budgetMs });
  return (stdout ?? '').split('\n').flatMap((line) => {
    const [pid, parent, group] = line.trim().split(/\s+/).map(Number);
    return pid && parent !== undefined && group !== undefined ? [{ pid, parent, group, zombie: false }] : [];
  });
}
