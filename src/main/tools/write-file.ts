/*
 * Creates or overwrites a text file, either on this host or through the container's transport.
 * `executeTyped` picks the way; the local one goes through permission, inspection, a check that
 * the file was read, the checkpointed write and the ledger entry, in that order. The digest and
 * time taken at inspection go along to the write, which can then refuse a file that changed in
 * between. At the end it stores both texts of a large change for display.
 */
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import { markCheckpointUnsupported } from '../checkpoints/capture.ts';
import { fileDigest } from '../files/file-digest.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { toolErrorResult, toolSessionId } from '../tool-execution/registry/tool-record.ts';
import { type ExpectedFile, FileChangedError, recordFileWrite, writeCheckpointedText } from './checkpointed-write.ts';
import { PathWritingTool } from './file-tool.ts';
import { decodeTextFile, inspectIfPresent } from './inspect-file.ts';
import { TOOL_LIMITS } from './limits.ts';
import { assertWriteTarget } from './path-guard.ts';
import { requireFreshRead } from './read-ledger.ts';
import { isLongText, writeDiffSidecar } from './write-diff-cache.ts';

/**
 * Empty content is allowed and makes an empty file; an empty path or an unknown field is refused.
 */
const writeFileInput = z.strictObject({ path: z.string().min(1), content: z.string() });

export class WriteFileTool extends PathWritingTool<typeof writeFileInput> {
  readonly name = 'write_file';
  readonly inputSchema = writeFileInput;
  readonly description =
    'Create or overwrite a UTF-8 text file. Parent directories are created automatically. Overwriting an existing file requires reading it with read_file in this session first. In the disposable workload write_file cannot tell whether the file exists, so it does not require a read there.';

  protected async executeTyped(
    input: z.infer<typeof writeFileInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    // Settled before the path, because the path is resolved for the transport that was chosen.
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const path = this.resolveExecutionPath(input.path, context, transport);
    if (!path.ok) return path.error;
    if (transport.kind === 'local') return this.#writeLocally(path.value, input.content, context);
    // Said before the operation is sent, so it holds even if sending fails.
    await markCheckpointUnsupported();
    return this.send(transport, 'file.write', { path: path.value, content: input.content }, context);
  }

  async #writeLocally(path: string, content: string, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    const refused = this.ensureAllowed(path, context, 'write');
    if (refused) return refused;
    const found = await inspectIfPresent(this.name, path);
    if (!found.ok) return found.error;
    // Null says that no file was there when it was looked at.
    let expected: ExpectedFile = null;
    if (found.value) {
      if (!found.value.isFile()) return toolErrorResult(`write_file requires a regular file target: ${path}`);
      // One snapshot serves both checks, the one for a fresh read and the one at the write, so
      // they speak of the same state of the file.
      expected = { sha256: (await fileDigest(path)).sha256, mtimeMs: found.value.mtimeMs };
      const fresh = await requireFreshRead(this.name, path, context, expected);
      if (!fresh.ok) return fresh.error;
    }
    const isLarge = (found.value?.size ?? 0) > TOOL_LIMITS.maxEditBytes;
    // Read now, since the write replaces it. An empty string means that there was no file or an
    // empty one; undefined means that the old text is not available, because the file is too large
    // or holds a zero byte.
    const before = found.value && !isLarge ? decodePrior(await readFile(path)) : isLarge ? undefined : '';

    // The write and the ledger use the canonical path, while the result names the path as it was
    // resolved from the input.
    const target = canonicalPathOf(path);
    assertWriteTarget(target);
    try {
      await writeCheckpointedText({ toolName: this.name, path: target, content, expected });
    } catch (error) {
      // A file that changed meanwhile is an answer for the model; any other error goes on to the
      // caller.
      if (error instanceof FileChangedError) return toolErrorResult(error.message);
      throw error;
    }
    // Only after the write succeeded, so the ledger never records content that was not written.
    await recordFileWrite(toolSessionId(context), target, content);

    const { sessionId, toolUseId } = context.metadata;
    // Without the old text or one of the ids there is nothing to store or no name for it. Warnings
    // are dropped, as the false already says that no pair can be shown.
    const hasSidecar =
      before !== undefined &&
      !!sessionId &&
      !!toolUseId &&
      (await writeDiffSidecar(sessionId, toolUseId, before, content, () => {}));
    const isLong = isLongText(content) || isLongText(before ?? '');
    // Short writes carry neither field. For long ones, `hasSidecar` tells whether the full texts
    // can be fetched from the cache.
    const facts = isLong ? { truncated: true, hasSidecar } : {};
    return {
      output: JSON.stringify({ path, bytes: Buffer.byteLength(content), ...facts }),
      isError: false,
      metadata: { path, ...facts },
    };
  }
}

/** Nothing for what is no text. */
const decodePrior = (bytes: Buffer): string | undefined => (bytes.includes(0) ? undefined : decodeTextFile(bytes));
