import { readFileSync } from 'node:fs';
import { parseProcStat } from './process-table.ts';

// A shell that ends takes with it what listens to its signals. The command that the user looks at must end with its
// terminal even when it does not; what was sent to the background deaf, as with "nohup", was meant to stay.

/** Nothing while the shell itself waits for input, or where the system does not tell. */
export function foregroundGroupOf(shellPid: number): number | undefined {
  try {
    const { tpgid } = parseProcStat(shellPid, readFileSync(`/proc/${shellPid}/stat`, 'utf8'));
    return tpgid > 1 && tpgid !== shellPid ? tpgid : undefined;
  } catch {
    return undefined;
  }
}

export function killGroup(groupId: number | undefined): void {
  if (groupId === undefined) return;
  try {
    process.kill(-groupId, 'SIGKILL');
  } catch {
    // it has ended
  }
}
