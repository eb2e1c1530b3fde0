/*
 * Answers two questions about the file tree: what lies in a folder, and which paths match a glob.
 * Both tools first settle where the call runs, then resolve the path, and either hand the request
 * to the broker or check read access and walk the disk here. Whatever the local walk yields goes
 * through one shared renderer, which shortens the list until its JSON fits. Each stage can cut the
 * result, so the flag in the answer joins the cuts of all of them.
 */
import { z } from 'zod';
import { compileGlobMatcher } from '../../shared/glob.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { FileTool } from './file-tool.ts';
import { fitsIntoAnswer, largestThat } from './fit-answer.ts';
import { TOOL_LIMITS } from './limits.ts';
import { collectSearchFiles, listDirectory } from './walk.ts';

const { listDepth, listEntries, globMatches } = TOOL_LIMITS;

const listFilesInput = z.strictObject({
  path: z.string().min(1).default('.'),
  depth: z.int().min(1).max(listDepth.max).default(listDepth.default).describe('Levels of folders to list'),
  limit: z.int().min(1).max(listEntries.max).default(listEntries.default).describe('Largest number of entries'),
});

/** Both answer lists that end where the model would no longer see them whole. */
function renderList<T>(items: readonly T[], render: (items: readonly T[], isCut: boolean) => object) {
  // The flag for a cut is part of the text being measured, so the answer that is tested for size
  // is the very one that is returned.
  const text = (count: number) => JSON.stringify(render(items.slice(0, count), count < items.length));
  const whole = text(items.length);
  // Each further item lengthens the text, which the bisection relies on. With five items of which
  // three fit, it tries 3 (fits), then 4 (too long), and settles on 3. If not even one fits, the
  // list comes back empty and marked as cut.
  const count = fitsIntoAnswer(whole) ? items.length : largestThat(items.length, (some) => fitsIntoAnswer(text(some)));
  return { output: text(count), count, isCut: count < items.length };
}

export class ListFilesTool extends FileTool<typeof listFilesInput> {
  readonly name = 'list_files';
  readonly category = 'read';
  readonly inputSchema = listFilesInput;
  readonly description = 'List files and directories under a workspace path. Returns bounded, depth-limited entries.';

  override isReadOnly(): boolean {
    return true;
  }

  protected async executeTyped(
    input: z.infer<typeof listFilesInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolveExecutionPath(input.path, context, transport);
    if (!resolved.ok) return resolved.error;
    const path = resolved.value;
    const { depth, limit } = input;
    // The local access check and the walk below are skipped here; the broker gets the resolved
    // path and the bounds.
    if (transport.kind === 'broker') return this.send(transport, 'file.list', { path, depth, limit }, context);
    const refused = this.ensureAllowed(path, context, 'read');
    if (refused) return refused;
    const listed = await listDirectory(path, depth, limit);
    if (!listed.ok) return listed.error;
    const { entries, truncated, skippedUnreadable } = listed.value;
    // Two separate cuts end in one flag: the walk may have stopped at `limit` or the text may have
    // grown too long. Spreading `false` adds no key, so `skippedUnreadable` shows up only when
    // something was skipped.
    const { output, isCut } = renderList(entries, (shown, isShortened) => ({
      path,
      entries: shown,
      truncated: truncated || isShortened,
      ...(skippedUnreadable > 0 && { skippedUnreadable }),
    }));
    return { output, isError: false, metadata: { path, truncated: truncated || isCut } };
  }
}

const globFilesInput = z.strictObject({
  pattern: z
    .string()
    .min(1)
    .max(1_000)
    .describe('Glob matched against the path below the folder: * and ? within a name, ** across folders'),
  path: z.string().min(1).optional().describe('Folder to search; the working folder when absent'),
  limit: z.int().min(1).max(globMatches.max).default(globMatches.default).describe('Largest number of matches'),
});

export class GlobFilesTool extends FileTool<typeof globFilesInput> {
  readonly name = 'glob_files';
  readonly category = 'read';
  readonly inputSchema = globFilesInput;
  readonly description = 'Find files by glob pattern under the workspace. Searches paths, not file contents.';

  override isReadOnly(): boolean {
    return true;
  }

  protected async executeTyped(
    input: z.infer<typeof globFilesInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolveExecutionPath(input.path ?? '.', context, transport);
    if (!resolved.ok) return resolved.error;
    const path = resolved.value;
    const { pattern, limit } = input;
    if (transport.kind === 'broker') return this.send(transport, 'file.glob', { path, pattern, limit }, context);
    const refused = this.ensureAllowed(path, context, 'read');
    if (refused) return refused;
    // This bound is on the files looked at, not on the matches. A walk that ends early may have
    // missed matches even if fewer than `limit` were found.
    const collected = await collectSearchFiles(path, TOOL_LIMITS.globScannedFiles);
    if (!collected.ok) return collected.error;
    const { entries, truncated, skippedUnreadable } = collected.value;
    const matches = compileGlobMatcher(pattern);
    // The pattern sees the path below the folder, while the answer gives the entry's own path.
    const matching = entries.filter(({ relativePath }) => matches(relativePath)).map((entry) => entry.path);
    // Must be settled before the slice, because `renderList` sees only what the slice leaves. With
    // 111 matches and a limit of 3 it would find three items that fit and report no cut.
    const isIncomplete = truncated || matching.length > limit;
    const { output, count } = renderList(matching.slice(0, limit), (shown, isShortened) => ({
      path,
      pattern,
      matches: shown,
      truncated: isIncomplete || isShortened,
      ...(skippedUnreadable > 0 && { skippedUnreadable }),
    }));
    // `matchCount` is the number of matches shown, after both the limit and the shortening.
    return { output, isError: false, metadata: { path, pattern, matchCount: count } };
  }
}
