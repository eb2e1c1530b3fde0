/*
 * Builds a ripgrep command line, runs it as a managed child and turns the output into typed
 * entries while it streams in. `runRipgrep` ties the parts together: the flags from
 * `buildRipgrepArgs` fix the record shape that `parseRipgrepRecord` expects, so the two have to
 * change together. An entry with a path must pass the admission test before it counts, and one
 * result beyond `offset + limit` ends the search early. The offset itself is not applied here:
 * `entries` begins with the first result found.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { CodedError } from '../../shared/coded-error.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { runtimeAssetPath } from '../host-resources/runtime-paths.ts';
import { spawnManagedChild, stopManagedChild } from '../managed-children/managed-children.ts';
import { createFileMatchers } from '../shell-analysis/paths/file-admission.ts';
import { TOOL_LIMITS } from './limits.ts';

// Searching in files is left to a program that is made for it. It is told what to leave out, and what it finds in secret
// files all the same is dropped here.

export type GrepOutputMode = 'files_with_matches' | 'count' | 'content';

export interface GrepInput {
  readonly pattern: string;
  readonly include?: string | undefined;
  readonly type?: string | undefined;
  readonly caseSensitive: boolean;
  readonly multiline: boolean;
  readonly outputMode: GrepOutputMode;
  readonly context?: number | undefined;
  readonly contextBefore?: number | undefined;
  readonly contextAfter?: number | undefined;
  readonly offset: number;
  /**
   * Counts results, and a context line is one just as a match is; a gap is not.
   */
  readonly limit: number;
}

export type GrepEntry =
  | { readonly kind: 'file'; readonly path: string }
  | { readonly kind: 'count'; readonly path: string; readonly count: number }
  | {
      readonly kind: 'line';
      readonly path: string;
      readonly value: { readonly line: number; readonly kind: 'match' | 'context'; readonly text: string };
    }
  /** Lines are missing between the one before and the next. */
  | { readonly kind: 'gap' };

/** The program beside the application, or else the one that the user has. */
export function locateRipgrep(environment: NodeJS.ProcessEnv = process.env): string {
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg';
  // Relative folders in PATH are dropped, so "." cannot bring in a program from the working
  // directory. An unset PATH gives one empty string, which falls out here too.
  const folders = (environment.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder));
  const found = [runtimeAssetPath('bin'), ...folders].map((folder) => join(folder, name)).find(isExecutable);
  if (found === undefined) {
    throw new CodedError(
      'ripgrep-missing',
      'grep_files needs the program "rg" (ripgrep), and it is not installed here.',
    );
  }
  return found;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function buildRipgrepArgs(path: string, input: GrepInput): string[] {
  const { pattern, include, type, caseSensitive, multiline, outputMode } = input;
  // `--null` ends each path with a NUL, so a colon in a path cannot be taken for the separator
  // behind a line number. `--with-filename` is needed because ripgrep leaves the path out when it
  // searches a single file. Sorting by path keeps the order stable, without which an offset would
  // mean nothing from one call to the next.
  const args = ['--no-config', '--color=never', '--hidden', '--sort=path', '--with-filename', '--null'];
  if (!caseSensitive) args.push('--ignore-case');
  if (multiline) args.push('--multiline', '--multiline-dotall');
  if (include !== undefined) args.push(`--glob=${include}`);
  args.push('--glob=!.git'); // the last one holds, and version control keeps addresses with tokens in there
  if (type !== undefined) args.push(`--type=${type}`);
  switch (outputMode) {
    case 'files_with_matches':
      args.push('--files-with-matches');
      break;
    case 'count':
      args.push('--count');
      break;
    case 'content': {
      args.push('--no-heading', '--line-number', `--max-columns=${TOOL_LIMITS.grepColumns}`, '--max-columns-preview');
      const { context, contextBefore, contextAfter } = input;
      if (context !== undefined) args.push(`--context=${context}`);
      if (contextBefore !== undefined) args.push(`--before-context=${contextBefore}`);
      if (contextAfter !== undefined) args.push(`--after-context=${contextAfter}`);
    }
  }
  // `--regexp` and `--` let a pattern or a path begin with a dash without being read as a flag.
  return [...args, '--regexp', pattern, '--', path];
}

export function parseRipgrepRecord(record: string, outputMode: GrepOutputMode): GrepEntry | undefined {
  if (outputMode === 'files_with_matches') return record === '' ? undefined : { kind: 'file', path: record };
  // This line has no NUL, so the check below would drop it.
  if (outputMode === 'content' && record === '--') return { kind: 'gap' };
  const end = record.indexOf('\0');
  if (end < 1) return undefined;
  const path = record.slice(0, end);
  const rest = record.slice(end + 1);
  if (outputMode === 'count') {
    const count = /^\d+$/.test(rest) ? Number(rest) : undefined;
    // Digits beyond the safe integer range are refused like text that is no number, and that makes
    // the `count!` hold.
    return Number.isSafeInteger(count) ? { kind: 'count', path, count: count! } : undefined;
  }
  const line = /^(\d+)([:-])([^]*)$/.exec(rest);
  if (!line) return undefined;
  const [, number, separator, text] = line;
  const kind = separator === ':' ? 'match' : 'context';
  return { kind: 'line', path, value: { line: Number(number), kind, text: text!.replace(/\r$/, '') } };
}

export interface RipgrepRun {
  readonly entries: readonly GrepEntry[];
  /** There is more than was asked for. */
  readonly more: boolean;
  /**
   * Zero where enough results ended the search early, since the child was stopped then; otherwise
   * its own code, or null after a signal.
   */
  readonly exitCode: number | null;
  readonly stderr: string;
}

export interface RipgrepOptions {
  readonly executable: string;
  readonly path: string;
  readonly cwd: string;
  readonly input: GrepInput;
  readonly signal: AbortSignal;
}

export async function runRipgrep({ executable, path, cwd, input, signal }: RipgrepOptions): Promise<RipgrepRun> {
  signal.throwIfAborted();
  const { outputMode, offset, limit } = input;
  // With offset 20 and limit 10 the search stops at result 31. That one stays in `entries` and
  // proves that there is more.
  const wanted = offset + limit + 1;
  const isAdmitted = admissionOf(path);
  const child = spawnManagedChild(
    executable,
    buildRipgrepArgs(path, input),
    { cwd, env: searchEnvironment(), stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true },
    { label: 'grep-files-ripgrep' },
  );
  const { promise, resolve, reject } = Promise.withResolvers<RipgrepRun>();
  const entries: GrepEntry[] = [];
  const decoder = new StringDecoder('utf8');
  const terminator = outputMode === 'files_with_matches' ? '\0' : '\n';
  let results = 0;
  let rest = '';
  let more = false;
  let stderr = '';
  let stopReason: Error | undefined;
  let stopping: Promise<void> | undefined;

  // The first reason is kept and the child is stopped once. After a stop without a reason, an
  // abort can still supply one, and the run then fails.
  const stop = (reason?: Error) => {
    stopReason ??= reason;
    stopping ??= stopManagedChild(child, 'grep-files-stop');
  };
  const take = (record: string) => {
    const entry = parseRipgrepRecord(record, outputMode);
    // One chunk can hold further records after the last one wanted.
    if (!entry || more) return;
    if (entry.kind !== 'gap') {
      if (!isAdmitted(entry.path)) return;
      results += 1;
    }
    entries.push(entry);
    if (results < wanted) return;
    more = true;
    stop();
  };

  child.stdout!.on('data', (chunk: Buffer) => {
    if (more || stopReason) return;
    const records = (rest + decoder.write(chunk)).split(terminator);
    // The last piece has no terminator yet and waits for the next chunk; it is empty if the chunk
    // ended with one.
    rest = records.pop()!;
    records.forEach(take);
    if (rest.length > TOOL_LIMITS.grepRecordChars) {
      stop(new Error('grep_files: ripgrep produced an unbounded output record.'));
    }
  });
  child.stderr!.setEncoding('utf8').on('data', (text: string) => {
    stderr = (stderr + text).slice(0, TOOL_LIMITS.grepErrorChars);
  });
  const onAbort = () => stop(signal.reason instanceof Error ? signal.reason : new Error('grep_files was cancelled.'));
  signal.addEventListener('abort', onAbort, { once: true });
  child.once('error', (error) => reject(new Error(`grep_files could not start ripgrep: ${error.message}`)));
  // `close` comes after the output streams have ended, so no chunk can follow. Waiting for
  // `stopping` keeps the caller from going on while the child is still being stopped.
  child.once('close', async (exitCode) => {
    await stopping;
    if (stopReason) return reject(stopReason);
    // The last record may lack its terminator. An empty rest parses to undefined and adds nothing.
    if (!more) take(rest + decoder.end());
    resolve({ entries, more, exitCode: more ? 0 : exitCode, stderr: stderr.trim() });
  });
  try {
    return await promise;
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}

/** Nothing of the host's own: a search needs its folder and its language, and no key. */
function searchEnvironment(): NodeJS.ProcessEnv {
  const { PATH, SystemRoot, LANG, LC_ALL, TMPDIR } = process.env;
  return Object.fromEntries(
    Object.entries({ PATH, SystemRoot, LANG, LC_ALL, TMPDIR }).filter(([, value]) => value !== undefined),
  );
}

/** Secrets stay out of an answer, unless the search itself began among them. */
function admissionOf(root: string): (path: string) => boolean {
  const { sensitive, admissionDenied } = createFileMatchers('read');
  const isSecretRoot = sensitive(root) !== null;
  const known = new Map<string, boolean>(); // a file of many lines is looked at once
  return (path) => {
    let answer = known.get(path);
    if (answer === undefined) {
      // A denied path is dropped wherever the search began. A sensitive one passes only if the
      // root is sensitive too and the path lies within it.
      answer =
        admissionDenied(path) === null && (sensitive(path) === null || (isSecretRoot && isPathWithin(root, path)));
      known.set(path, answer);
    }
    return answer;
  };
}
