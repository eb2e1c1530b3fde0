/*
 * Replaces exact text in an existing file, once or as an ordered series. EditingTool carries the
 * common path: transport, access check, read check, the edit itself, the checkpointed write and
 * the record of the new content. A subclass's edit only computes, giving a new text or a refusal,
 * so a refusal leaves the file untouched. On the container route the edit is sent as a broker
 * operation and the subclass's edit does not run here.
 */
import type { Stats } from 'node:fs';
import { z } from 'zod';
import { markCheckpointUnsupported } from '../checkpoints/capture.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext, ToolExecutionResult, ToolInput } from '../tool-execution/contracts.ts';
import { toolErrorResult, toolSessionId } from '../tool-execution/registry/tool-record.ts';
import { FileChangedError, readWholeFile, recordFileWrite, writeCheckpointedText } from './checkpointed-write.ts';
import { failed, type Fallible, PathWritingTool } from './file-tool.ts';
import { decodeTextFile, inspectFile, isBinaryFile } from './inspect-file.ts';
import { TOOL_LIMITS } from './limits.ts';
import { type FileState, requireBrokeredRead, requireFreshRead } from './read-ledger.ts';
import { countOccurrences, editCandidates, replaceText } from './text-edit.ts';

/**
 * The text together with the hash and time it was read at. The write later receives these as what
 * it expects to find.
 */
export interface EditableFile extends FileState {
  readonly text: string;
}

/** A text that the agent has read as it is now. */
export async function readEditableFile(
  toolName: string,
  path: string,
  status: Stats,
  context: ToolExecutionContext,
): Promise<Fallible<EditableFile>> {
  const { maxEditBytes } = TOOL_LIMITS;
  // Decided from the status alone, so an oversized file is never loaded. A file of exactly the
  // limit is still accepted.
  if (status.size > maxEditBytes) return failed(`${toolName} refused large file > ${maxEditBytes} bytes: ${path}`);
  // Asked before the whole file is loaded. The decoding below can still refuse bytes that pass
  // here.
  if (await isBinaryFile(path)) return failed(`${toolName} refused binary file: ${path}`);
  const { bytes, sha256 } = await readWholeFile(path);
  const { mtimeMs } = status;
  // The hash is of the bytes just read, the same ones that are decoded and edited below, so the
  // text checked and the text changed cannot differ.
  const fresh = await requireFreshRead(toolName, path, context, { sha256, mtimeMs });
  if (!fresh.ok) return fresh;
  // Written back as UTF-8, a text in another encoding would be lost.
  const text = decodeTextFile(bytes);
  // Compared with undefined rather than tested for truth, so the empty text of an empty file is
  // not taken for binary.
  return text === undefined
    ? failed(`${toolName} refused binary file: ${path}`)
    : { ok: true, value: { text, sha256, mtimeMs } };
}

type Edited = { text: string; replacements: number } | { refusal: ToolExecutionResult };

abstract class EditingTool<Schema extends z.ZodType> extends PathWritingTool<Schema> {
  protected abstract readonly brokerOperation: string;
  protected abstract edit(text: string, input: z.infer<Schema>, path: string): Edited;

  protected async executeTyped(input: z.infer<Schema>, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    // The generic schema does not tell the compiler that there is a path; both schemas below have
    // one.
    const fields = input as ToolInput & { path: string };
    const transport = await this.executionTransport(fields, context);
    if (transport.kind === 'failure') return transport.result;
    const path = this.resolveExecutionPath(fields.path, context, transport);
    if (!path.ok) return path.error;
    if (transport.kind === 'local') return this.#editLocally(path.value, input, context);

    // No hash or time is passed here, unlike on the local route: only the record of a read is
    // consulted. It comes before the checkpoint mark and the request, so a refused call causes
    // neither.
    const unread = requireBrokeredRead(this.name, path.value, context);
    if (unread) return unread;
    await markCheckpointUnsupported();
    // The resolved path is spread last and so replaces the one the agent gave.
    return this.send(transport, this.brokerOperation, { ...fields, path: path.value }, context);
  }

  async #editLocally(
    path: string,
    input: z.infer<Schema>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const refused = this.ensureAllowed(path, context, 'write');
    if (refused) return refused;
    const found = await inspectFile(this.name, path);
    if (!found.ok) return found.error;
    if (!found.value.isFile()) return toolErrorResult(`${this.name} requires a regular file: ${path}`);
    const file = await readEditableFile(this.name, path, found.value, context);
    if (!file.ok) return file.error;
    const edited = this.edit(file.value.text, input, path);
    if ('refusal' in edited) return edited.refusal;

    const { text: content, replacements } = edited;
    // The write and the session's record both use the canonical path, so they name the same file.
    // Messages and metadata keep the path as it was resolved.
    const target = canonicalPathOf(path);
    try {
      // Passing the state from the read lets a change made to the file in between surface as
      // FileChangedError instead of being overwritten unnoticed.
      await writeCheckpointedText({ toolName: this.name, path: target, content, expected: file.value });
    } catch (error) {
      // The one failure that is turned into an answer for the agent here; any other goes on to the
      // caller.
      if (error instanceof FileChangedError) return toolErrorResult(error.message);
      throw error;
    }
    // Runs only after the write succeeded. Recorded earlier, a failed write would leave the
    // session with content that was never on disk.
    await recordFileWrite(toolSessionId(context), target, content);
    const metadata = { path, replacements };
    return { output: JSON.stringify(metadata), isError: false, metadata };
  }
}

/**
 * Shared by both schemas so that their fields stay alike. oldText may not be empty, as an empty
 * text would match at every position; an empty newText deletes the match.
 */
const replacement = {
  oldText: z.string().min(1).describe('Exact text to replace'),
  newText: z.string(),
  replaceAll: z.boolean().default(false),
};

const editFileInput = z.strictObject({ path: z.string().min(1), ...replacement });

export class EditFileTool extends EditingTool<typeof editFileInput> {
  readonly name = 'edit_file';
  readonly inputSchema = editFileInput;
  protected readonly brokerOperation = 'file.edit';
  readonly description =
    "Replace exact text in an existing UTF-8 file. Fails when the match is missing or ambiguous. The file must have been read with read_file in this session and be unchanged since (in the disposable workload only the read is checked); do not include read_file's line-number prefixes in oldText or newText.";

  protected edit(text: string, input: z.infer<typeof editFileInput>, path: string): Edited {
    const { replaceAll } = input;
    // The returned pair may differ from the input, so the count below uses edit.oldText, the text
    // that will really be replaced.
    const edit = editCandidates(text, input.oldText, input.newText);
    const count = countOccurrences(text, edit.oldText);
    if (count === 0) return { refusal: toolErrorResult(`edit_file oldText not found in ${path}`) };
    if (count > 1 && !replaceAll) {
      const output = `edit_file oldText matched ${count} times in ${path}; set replaceAll=true for intentional global replacement`;
      return { refusal: { output, isError: true } };
    }
    // Without replaceAll the count can only be 1 at this point, so it is the number of
    // replacements in either case.
    return { text: replaceText(text, edit, replaceAll), replacements: count };
  }
}

const multiEditInput = z.strictObject({
  path: z.string().min(1),
  replacements: z.array(z.strictObject(replacement)).min(1),
});

export class MultiEditTool extends EditingTool<typeof multiEditInput> {
  readonly name = 'multi_edit';
  readonly inputSchema = multiEditInput;
  protected readonly brokerOperation = 'file.patch';
  readonly description =
    "Apply one or more exact text replacements to an existing UTF-8 file, in order. Fails before writing when any replacement is missing or ambiguous. The file must have been read with read_file in this session and be unchanged since (in the disposable workload only the read is checked); do not include read_file's line-number prefixes in the text.";

  protected edit(original: string, input: z.infer<typeof multiEditInput>, path: string): Edited {
    // Each replacement works on the result of the one before. With "a b", replacing a by b gives
    // "b b"; replacing b by c then finds two matches and needs replaceAll, which gives "c c" and a
    // total of 1 + 2 = 3.
    let text = original;
    let replacements = 0;
    for (const [index, { oldText, newText, replaceAll }] of input.replacements.entries()) {
      const edit = editCandidates(text, oldText, newText);
      const count = countOccurrences(text, edit.oldText);
      // Names the replacement by its place counted from one. Returning it drops the changes made
      // so far, which exist only in `text`.
      const refuse = (reason: string) => ({
        refusal: toolErrorResult(`multi_edit replacement ${index + 1} oldText ${reason}`),
      });
      if (count === 0) return refuse(`not found in ${path}`);
      if (count > 1 && !replaceAll) {
        return refuse(`matched ${count} times in ${path}; set replaceAll=true for intentional global replacement`);
      }
      text = replaceText(text, edit, replaceAll);
      replacements += count;
    }
    return { text, replacements };
  }
}
