/*
 * Reads a window of lines from a text file and records the read, which later edits of that file
 * depend on. A local file is checked, digested, read and then fitted into the size of an answer.
 * In a container the broker does the reading, and its answer is passed on as it is. The fitting is
 * kept apart from the file access: it works on lines already read and reports how many it kept and
 * how many it cut.
 */
import { z } from 'zod';
import { isUnicodeBoundary } from '../../shared/text-window.ts';
import { fileDigest } from '../files/file-digest.ts';
import { readLineWindow } from '../files/line-window.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { toolErrorResult, toolSessionId } from '../tool-execution/registry/tool-record.ts';
import { FileTool } from './file-tool.ts';
import { fitsIntoAnswer, largestThat } from './fit-answer.ts';
import { inspectFile, isBinaryFile } from './inspect-file.ts';
import { TOOL_LIMITS } from './limits.ts';
import { brokeredReadLedgerKey, readLedger, readLedgerKey } from './read-ledger.ts';

const { readLines, maxLineChars } = TOOL_LIMITS;

const readFileInput = z.strictObject({
  path: z.string().min(1),
  offset: z.int().min(0).default(0).describe('Zero-based index of the first line to return'),
  limit: z.int().min(1).max(readLines.max).default(readLines.default).describe('Largest number of lines to return'),
});

export class ReadFileTool extends FileTool<typeof readFileInput> {
  readonly name = 'read_file';
  readonly category = 'read';
  readonly inputSchema = readFileInput;
  readonly description =
    'Read a UTF-8 text file from the workspace. Returns a header line (path, line range, total lines) followed by the lines, each prefixed with its 1-based line number and a tab; the prefix is not part of the file. Use the zero-based offset and limit to page through large files; a result that would exceed the size limit stops early and names the offset to continue from, and a very long line is cut with a note on reading the rest. A file must be read in this session before edit_file, multi_edit, apply_patch or write_file may change it, and must be unchanged since. In the disposable workload the read is still required, but a change made there after the read is not detected.';

  override isReadOnly(): boolean {
    return true;
  }

  protected async executeTyped(
    input: z.infer<typeof readFileInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const path = this.resolveExecutionPath(input.path, context, transport);
    if (!path.ok) return path.error;
    if (transport.kind === 'local') return this.#readLocally(path.value, input, context);

    const { offset, limit } = input;
    const answer = await this.send(transport, 'file.read', { path: path.value, offset, limit }, context);
    const sessionId = toolSessionId(context);
    // A failed read must not count as one. The bytes stay in the container, so the record has no
    // digest, and its zeros are mere fillers: requireBrokeredRead asks only whether a record
    // exists.
    if (!answer.isError && sessionId !== undefined) {
      readLedger.record(sessionId, brokeredReadLedgerKey(path.value), { mtimeMs: 0, size: 0, sha256: null });
    }
    return answer;
  }

  async #readLocally(
    path: string,
    { offset, limit }: z.infer<typeof readFileInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    // Comes before anything touches the file, so a refused path does not even reveal whether it
    // exists.
    const refused = this.ensureAllowed(path, context, 'read');
    if (refused) return refused;
    const found = await inspectFile(this.name, path);
    if (!found.ok) return found.error;
    // Has to precede the next check, which opens the file: opening a named pipe, for example, can
    // wait for a writer without end.
    if (!found.value.isFile()) return toolErrorResult(`read_file requires a regular file: ${path}`);
    if (await isBinaryFile(path)) return toolErrorResult(`read_file refused binary file: ${path}`);
    // In this order a change in between is noticed at the next edit instead of counting as seen.
    const { sha256, lineCount: totalLines, size } = await fileDigest(path);
    const window = await readLineWindow(path, offset, limit);
    // May keep fewer lines than were read, so the metadata below counts what is shown and not what
    // the window holds.
    const { output, shown, cut } = fitReadWindow({ path, offset, totalLines, lines: window.lines });
    const sessionId = toolSessionId(context);
    // The digest covers the whole file, whatever window was asked for, so requireFreshRead notices
    // a change in any line. The modification time serves only its message. Without a session
    // nothing is recorded, and a later edit is refused.
    if (sessionId !== undefined) {
      readLedger.record(sessionId, await readLedgerKey(path), { mtimeMs: found.value.mtimeMs, size, sha256 });
    }
    // True if the window was already reported as truncated or if rows were dropped to fit. Lines
    // that merely lost their end are counted apart in linesCut, which is absent when there are
    // none.
    const truncated = window.truncated || shown < window.lines.length;
    const metadata = { path, truncated, lineCount: shown, totalLines, ...(cut > 0 && { linesCut: cut }) };
    return { output, isError: false, metadata };
  }
}

/**
 * The first entry of lines is the line with the zero-based index offset, while totalLines counts
 * the whole file.
 */
export interface ReadWindow {
  readonly path: string;
  readonly offset: number;
  readonly totalLines: number;
  readonly lines: readonly string[];
}

function renderWindow(window: ReadWindow, shown: number, lineCap: number, continues: boolean): string {
  const { path, offset, totalLines, lines } = window;
  const range = shown === 0 ? 'no lines' : `lines ${offset + 1}-${offset + shown}`;
  const rows = lines.slice(0, shown).map((line, index) => `${offset + index + 1}\t${cutLine(line, lineCap)}`);
  const next = offset + shown;
  const note = continues
    ? [`[Stopped at the result size limit after line ${next}; continue with offset=${next}.]`]
    : [];
  return [`${path} (${range} of ${totalLines})`, ...rows, ...note].join('\n');
}

function cutLine(line: string, cap: number): string {
  if (line.length <= cap) return line;
  // Steps back by one where the cap would split a character that takes two units of the string. A
  // cap of 2000 then keeps 1999, and the note names the real number.
  const end = isUnicodeBoundary(line, cap) ? cap : cap - 1;
  return `${line.slice(0, end)} [line cut after ${end} of ${line.length} characters; print the rest with a shell command]`;
}

/** As much of the window as a model gets to see whole. */
export function fitReadWindow(window: ReadWindow): { output: string; shown: number; cut: number } {
  // Tries three things in turn: all lines, then as many leading lines as fit, then the first line
  // alone under a smaller cap.
  const { lines } = window;
  // Uses the same threshold as cutLine, so the count agrees with the rows that carry a note.
  const cutAmong = (shown: number) => lines.slice(0, shown).filter(({ length }) => length > maxLineChars).length;

  const whole = renderWindow(window, lines.length, maxLineChars, false);
  if (fitsIntoAnswer(whole)) return { output: whole, shown: lines.length, cut: cutAmong(lines.length) };
  const some = (shown: number) => renderWindow(window, shown, maxLineChars, true);
  // All lines together have just failed, so the search ends one below. Each trial includes the
  // closing note, which therefore counts towards the size as well.
  const shown = largestThat(lines.length - 1, (count) => fitsIntoAnswer(some(count)));
  if (shown > 0) return { output: some(shown), shown, cut: cutAmong(shown) };

  // Reached when not even one row fits at the usual cap. The note on continuing appears only if
  // more lines were read than this one.
  const first = (cap: number) => renderWindow(window, 1, cap, lines.length > 1);
  const cap = largestThat(maxLineChars, (length) => fitsIntoAnswer(first(length)));
  // A cap of 0 is raised to 1, so an answer comes out even when no cap fits. At the usual cap the
  // line was too long, so a smaller cap helps only by cutting it, hence the count of 1.
  return { output: first(Math.max(cap, 1)), shown: 1, cut: 1 };
}
