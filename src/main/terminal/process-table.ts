// What Linux tells of its processes.
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';

export interface ProcessStat {
  readonly pid: number;
  readonly command: string;
  readonly ppid: number;
  readonly pgrp: number;
  readonly session: number;
  /**
   * Zero when the process has no controlling terminal.
   */
  readonly ttyNr: number;
  /** The group in the foreground of its terminal. */
  readonly tpgid: number;
  /**
   * In clock ticks since boot. Process ids are reused, so only the two together tell one process
   * from a later one.
   */
  readonly starttime: number;
  /** Still a copy of the process that made it. */
  readonly isCopy: boolean;
}

export type ProcessTable = ReadonlyMap<number, ProcessStat>;

const FORKED_WITHOUT_EXEC = 0x40;

/** A login shell has a dash before its name. */
export const normalizedCommand = (command: string): string => basename(command.trim()).replace(/^-/, '');

/**
 * The name stands in parentheses and may itself hold spaces and parentheses, so it reaches from
 * the first opening to the last closing one: "12 (a) b) S 1" gives the command "a) b". The fields
 * after it are counted from the state letter, which becomes NaN and is skipped.
 */
export function parseProcStat(pid: number, text: string): ProcessStat {
  const [open, close] = [text.indexOf('('), text.lastIndexOf(')')];
  if (open < 0 || close < open) throw new Error(`/proc/${pid}/stat is not in the expected format`);
  const fields = text
    .slice(close + 2)
    .split(' ')
    .map(Number);
  const starttime = fields[19] ?? Number.NaN;
  // A missing field is NaN and is refused here, whereas the other fields fall back to defaults.
  if (!Number.isSafeInteger(starttime) || starttime < 0) throw new Error(`/proc/${pid}/stat has no start time`);
  const [, ppid = 0, pgrp = 0, session = 0, ttyNr = 0, tpgid = -1, flags = 0] = fields;
  const isCopy = (flags & FORKED_WITHOUT_EXEC) !== 0;
  return { pid, command: text.slice(open + 1, close), ppid, pgrp, session, ttyNr, tpgid, starttime, isCopy };
}

/**
 * A process that ends between opening and reading its file gives ESRCH instead of ENOENT.
 */
const isGone = (error: unknown) => ['ENOENT', 'ESRCH'].includes((error as NodeJS.ErrnoException).code ?? '');
const isDenied = (error: unknown) => ['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? '');

export const readProcStat = async (pid: number): Promise<ProcessStat> =>
  parseProcStat(pid, await readFile(`/proc/${pid}/stat`, 'utf8'));

/**
 * Not a snapshot of one moment: processes that end during the reading are left out, and later ones
 * are not seen. Any other failure rejects the whole table.
 */
export async function readProcessTable(): Promise<ProcessTable> {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(Number);
  const read = (pid: number) =>
    readProcStat(pid).catch((error: unknown) => {
      if (isGone(error)) return undefined;
      throw error;
    });
  const found = await Promise.all(pids.map(read));
  return new Map(found.flatMap((process) => (process ? [[process.pid, process]] : [])));
}

export interface OpenFile {
  readonly isCharacterDevice: boolean;
  readonly dev: number;
  readonly rdev: number;
}

/**
 * stat follows links, so for an entry under /proc/<pid>/fd it describes the open file, not the
 * link.
 */
export async function readFileStat(path: string): Promise<OpenFile> {
  const status = await stat(path);
  return { isCharacterDevice: status.isCharacterDevice(), dev: status.dev, rdev: status.rdev };
}

/**
 * A descriptor closed meanwhile is skipped. If access is denied partway, the files found so far
 * are dropped, so a partial list is not taken for a full one.
 */
export async function readProcessFds(pid: number): Promise<'gone' | 'denied' | readonly OpenFile[]> {
  const files: OpenFile[] = [];
  try {
    for (const name of await readdir(`/proc/${pid}/fd`)) {
      const file = await readFileStat(`/proc/${pid}/fd/${name}`).catch((error: unknown) => {
        if (isGone(error)) return undefined;
        throw error;
      });
      if (file) files.push(file);
    }
  } catch (error) {
    if (isGone(error)) return 'gone';
    if (isDenied(error)) return 'denied';
    throw error;
  }
  return files;
}

/**
 * Direct children only; grandchildren take a further call for each child.
 */
export const childrenOf = (table: ProcessTable, pid: number): ProcessStat[] =>
  [...table.values()].filter(({ ppid }) => ppid === pid);

/**
 * JSON quoting keeps quotes and control characters in a process name from garbling the message.
 */
export const quotedCommands = (processes: readonly Pick<ProcessStat, 'command'>[]): string =>
  processes.map(({ command }) => JSON.stringify(command)).join(', ');
