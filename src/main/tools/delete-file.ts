/*
 * Removes one regular file, on this host or by passing the request to the container broker. The
 * transport is settled first, because it decides how the path is resolved and which checks run
 * here. A local call then goes through the access check, the inspection and the link test before
 * its canonical target is removed, and each of these can end the call with the file still in
 * place.
 */
import { lstat } from 'node:fs/promises';
import { z } from 'zod';
import { markCheckpointUnsupported } from '../checkpoints/capture.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { toolErrorResult } from '../tool-execution/registry/tool-record.ts';
import { removeCheckpointedFile } from './checkpointed-write.ts';
import { PathWritingTool } from './file-tool.ts';
import { inspectFile } from './inspect-file.ts';
import { assertWriteTarget } from './path-guard.ts';

const deleteFileInput = z.strictObject({ path: z.string().min(1) });

export class DeleteFileTool extends PathWritingTool<typeof deleteFileInput> {
  readonly name = 'delete_file';
  readonly inputSchema = deleteFileInput;
  readonly description = 'Delete a regular file from the workspace.';

  protected async executeTyped(
    input: z.infer<typeof deleteFileInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolveExecutionPath(input.path, context, transport);
    if (!resolved.ok) return resolved.error;
    const path = resolved.value;
    if (transport.kind === 'broker') {
      // The broker route does not reach removeCheckpointedFile, so this is noted before the
      // request goes out, whatever the answer will be.
      await markCheckpointUnsupported();
      return this.send(transport, 'file.delete', { path }, context);
    }
    const refused = this.ensureAllowed(path, context, 'write');
    if (refused) return refused;
    const found = await inspectFile(this.name, path);
    if (!found.ok) return found.error;
    // The link would go and its file stay, or the other way round: neither is what was asked for.
    if (!found.value.isFile() || (await lstat(path)).isSymbolicLink()) {
      return toolErrorResult(`delete_file requires a regular file: ${path}`);
    }
    // lstat looked only at the last part of the path, so a parent directory may still be a link.
    // The guard and the removal both take the canonical path and so speak of the same target.
    const target = canonicalPathOf(path);
    assertWriteTarget(target);
    await removeCheckpointedFile(this.name, target);
    const metadata = { path, deleted: true };
    return { output: JSON.stringify(metadata), isError: false, metadata };
  }
}
