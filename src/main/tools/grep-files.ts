/*
 * Searches file contents with ripgrep and turns what it finds into one page of text. The tool
 * class settles where the call runs; under the broker it refuses options the broker does not take,
 * otherwise it checks access and calls the search function. That function runs ripgrep once, then
 * cuts pages of different sizes from the same entries until one fits into an answer. Matches and
 * context lines count as results throughout, gaps do not, and offsets are counted in results.
 */
import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { z } from 'zod';
import { errorMessageOf } from '../../shared/error-message.ts';
import { admissionDeniedFilePattern } from '../shell-analysis/paths/file-admission.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { toolErrorResult } from '../tool-execution/registry/tool-record.ts';
import { FileTool } from './file-tool.ts';
import { fitsIntoAnswer, largestThat } from './fit-answer.ts';
import { TOOL_LIMITS } from './limits.ts';
import { type GrepEntry, type GrepInput, type GrepOutputMode, locateRipgrep, runRipgrep } from './ripgrep.ts';

const { grepResults, grepContextLines } = TOOL_LIMITS;

const contextLines = z.int().min(0).max(grepContextLines).optional();

const grepFilesInput = z.strictObject({
  pattern: z.string().min(1).max(10_000).describe('Regular expression'),
  path: z.string().min(1).optional().describe('File or folder to search; the working folder when absent'),
  include: z.string().min(1).max(1_000).optional().describe('Glob that the names of searched files match'),
  type: z
    .string()
    .regex(/^[a-z0-9+_-]{1,64}$/i)
    .optional()
    .describe('File type, such as "ts" or "py"'),
  caseSensitive: z.boolean().default(false),
  multiline: z.boolean().default(false).describe('Let the pattern match across lines'),
  outputMode: z.enum(['files_with_matches', 'count', 'content']).default('files_with_matches'),
  context: contextLines,
  contextBefore: contextLines,
  contextAfter: contextLines,
  offset: z.int().min(0).max(100_000).default(0).describe('Results to skip'),
  limit: z.int().min(1).max(grepResults.max).default(grepResults.default).describe('Results to return'),
});

type Input = z.infer<typeof grepFilesInput>;

export class GrepFilesTool extends FileTool<typeof grepFilesInput> {
  readonly name = 'grep_files';
  readonly category = 'read';
  readonly inputSchema = grepFilesInput;
  readonly description =
    'Search file contents with a regular expression. Answers the names of matching files by default, the number of matching lines per file with outputMode "count", or the lines themselves with "content" and optional context lines. Files that version control ignores are left out. Page through many results with offset and limit.';

  override isReadOnly(): boolean {
    return true;
  }

  protected async executeTyped(input: Input, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolveExecutionPath(input.path ?? '.', context, transport);
    if (!resolved.ok) return resolved.error;
    const path = resolved.value;
    // Options the broker cannot honour are refused by name rather than dropped, since a dropped
    // `offset` or `outputMode` would give an answer to another question.
    if (transport.kind === 'broker') {
      const { pattern, include, caseSensitive, limit } = input;
      const unavailable = optionsBeyondBroker(input);
      if (unavailable.length > 0) {
        return toolErrorResult(
          `grep_files options not available under the workload broker: ${unavailable.join(', ')}. ` +
            'Retry with pattern, path, include, caseSensitive and limit only.',
        );
      }
      const payload = { path, pattern, ...(include !== undefined && { include }), caseSensitive, limit };
      return this.send(transport, 'file.grep', payload, context);
    }
    // The search starts only if the access check returns no refusal. `locateRipgrep` is passed
    // uncalled, so that a failure to find the program is caught where the search runs.
    return this.ensureAllowed(path, context, 'read') ?? grepFiles(path, input, context.abortSignal, locateRipgrep);
  }
}

const BROKERED = new Set(['pattern', 'path', 'include', 'caseSensitive', 'limit']);

/**
 * Parsing the smallest valid input yields the defaults of the schema, so they need not be repeated
 * here. An option left at its default passes: `offset: 0` is fine, `offset: 10` is named.
 * `context` has no default, so even `context: 0` is named.
 */
function optionsBeyondBroker(input: Input): string[] {
  const defaults: Record<string, unknown> = grepFilesInput.parse({ pattern: input.pattern });
  return Object.entries(input)
    .filter(([name, value]) => !BROKERED.has(name) && value !== undefined && value !== defaults[name])
    .map(([name]) => name);
}

export async function grepFiles(
  path: string,
  input: GrepInput,
  signal: AbortSignal,
  locate: () => string,
): Promise<ToolExecutionResult> {
  // Comes before the disk is touched, so a denied path gets the same answer whether or not it
  // exists.
  if (admissionDeniedFilePattern(path) !== null) {
    const output = `Searched ${path}.\n\nNo matches found.`;
    return { output, isError: false, metadata: { path, matchCount: 0 } };
  }
  let status;
  try {
    status = await stat(path);
  } catch (error) {
    return toolErrorResult(`grep_files: cannot search ${path}: ${errorMessageOf(error)}`);
  }
  const isFolder = status.isDirectory();
  if (!isFolder && !status.isFile()) return toolErrorResult(`grep_files requires a file or directory: ${path}`);
  let run;
  try {
    // A process needs a folder to start in, so a single file is searched from the folder that
    // holds it.
    const cwd = isFolder ? path : dirname(path);
    // `locate()` is called inside the `try`, so a missing program becomes a tool error like any
    // other failed run.
    run = await runRipgrep({ executable: locate(), path, cwd, input, signal });
  } catch (error) {
    return toolErrorResult(errorMessageOf(error));
  }
  const { entries, more, exitCode, stderr } = run;
  const results = entries.filter(({ kind }) => kind !== 'gap').length;
  // ripgrep exits with 1 when nothing matched, which is a valid answer. Other codes are a failure
  // only when there are no results; with results, those are shown.
  if (results === 0 && exitCode !== 0 && exitCode !== 1) {
    return toolErrorResult(`grep_files failed: ${stderr || `ripgrep exited with code ${exitCode}`}`);
  }

  const { offset, limit } = input;
  // Exit code 2 next to usable results means that part of the search failed. The note keeps the
  // page from passing as complete.
  const problem = exitCode === 2 ? `[Some paths could not be searched: ${firstLine(stderr)}]` : undefined;
  // Builds the whole answer for a page size, so that a smaller page also gets its own head line,
  // note and next offset.
  const page = (size: number) => {
    const shown = pageOf(entries, offset, size);
    const matchCount = shown.filter(({ kind }) => kind !== 'gap').length;
    // Results can remain beyond what was collected (`more`) or within it. With three files, offset
    // 0 and size 2, two are shown, 3 > 2 holds, and the next page starts at 2.
    const isMore = more || results > offset + matchCount;
    const next = offset + matchCount;
    const notes = [
      isMore &&
        `[Truncated: more results exist. Pass offset=${next} for the next page, or narrow the search with path, include or type.]`,
      problem,
    ].filter(Boolean);
    // An offset past the end is told apart from a search without matches, so that the caller does
    // not take the pattern for a failure.
    const body =
      matchCount > 0
        ? formatGrepEntries(shown)
        : offset > 0 && results > 0
          ? `No results at offset ${offset}.`
          : 'No matches found.';
    const output = [headLine(path, shown, input.outputMode, offset), body, ...notes].join('\n\n');
    const metadata = { path, matchCount, truncated: isMore, ...(isMore && { nextOffset: next }) };
    return { output, isError: false, metadata };
  };
  const whole = page(limit);
  if (fitsIntoAnswer(whole.output)) return whole;
  // One result is shown even if it is too long by itself. A page of none would give the same
  // offset as the next one, and paging would not get past it.
  return page(
    Math.max(
      1,
      largestThat(limit, (size) => fitsIntoAnswer(page(size).output)),
    ),
  );
}

const firstLine = (text: string) => text.split('\n', 1)[0] || 'ripgrep reported an error';

/** Results `offset` to `offset + size`, with the gaps between them. */
function pageOf(entries: readonly GrepEntry[], offset: number, size: number): GrepEntry[] {
  // Counts the results passed so far, whether shown or not; the filter depends on visiting the
  // entries in order.
  let number = 0;
  return entries.filter(({ kind }) => {
    // A gap stays only between two results of the page. With three lines before it, a page of
    // three from offset 0 drops it at its end (3 < 3 fails), and a page from offset 3 drops it at
    // its start (3 > 3 fails).
    if (kind === 'gap') return number > offset && number < offset + size;
    number += 1;
    return number > offset && number <= offset + size;
  });
}

/**
 * The numbers describe the page shown, not the whole search, and in content mode context lines are
 * counted, too.
 */
function headLine(path: string, shown: readonly GrepEntry[], mode: GrepOutputMode, offset: number): string {
  const results = shown.filter((entry) => entry.kind !== 'gap');
  if (results.length === 0) return `Searched ${path}.`;
  const files = new Set(results.map((entry) => entry.path)).size;
  const counted = (count: number, one: string) => `${count} ${one}${count === 1 ? '' : 's'}`;
  const summary =
    mode === 'content' ? `${counted(results.length, 'line')} in ${counted(files, 'file')}` : counted(files, 'file');
  return `Searched ${path}: ${summary}${offset > 0 ? ` (from offset ${offset})` : ''}.`;
}

/**
 * Lines of one file must stand next to each other: its name is written whenever the path changes,
 * so scattered entries would repeat it.
 */
export function formatGrepEntries(entries: readonly GrepEntry[]): string {
  const lines: string[] = [];
  let path: string | undefined;
  let hasGap = false;
  for (const entry of entries) {
    switch (entry.kind) {
      case 'file':
        lines.push(entry.path);
        break;
      case 'count':
        lines.push(`${entry.path}: ${entry.count}`);
        break;
      case 'gap':
        hasGap = true;
        break;
      case 'line': {
        // A new file gets a blank line before it, except for the first. A gap that falls between
        // two files is dropped, because the new heading already parts them.
        if (entry.path !== path) {
          if (path !== undefined) lines.push('');
          lines.push(entry.path);
        } else if (hasGap) {
          lines.push('  --');
        }
        path = entry.path;
        hasGap = false;
        const { line, kind, text } = entry.value;
        // A colon marks a matching line, a hyphen one that is there as context.
        lines.push(`  ${line}${kind === 'match' ? ':' : '-'} ${text}`);
      }
    }
  }
  return lines.join('\n');
}
