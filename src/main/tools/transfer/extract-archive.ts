/*
 * Unpacks a tar archive, compressed with gzip or not, into a new folder. The approval methods work
 * on raw input and share one way to resolve its two paths, while `executeTyped` resolves them
 * again for the transport in use. It then hands the job to a broker or runs `extractTarArchive`
 * inside `runOwnedTransfer`, which supplies the source to read and the sink to write to.
 */
import { z } from 'zod';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import { markCheckpointUnsupported } from '../../checkpoints/capture.ts';
import type {
  ApprovalScopeContext,
  ToolExecutionContext,
  ToolExecutionResult,
  ToolInput,
} from '../../tool-execution/contracts.ts';
import { FileTool } from '../file-tool.ts';
import { type ArchiveFormat, extractTarArchive } from './extract-tar.ts';
import { runOwnedTransfer, transferToolResult } from './owned-transfer.ts';

const extractArchiveInput = z.strictObject({ archivePath: z.string().min(1), destinationPath: z.string().min(1) });

export class ExtractArchiveTool extends FileTool<typeof extractArchiveInput> {
  readonly name = 'extract_archive';
  readonly category = 'write';
  override readonly pathFields = ['archivePath', 'destinationPath'];
  readonly awaitCancellationSettlement = true;
  readonly inputSchema = extractArchiveInput;
  readonly description =
    "Extract a tar or gzip-compressed tar archive to a new directory within admitted workspace roots. The destination parent must exist. Rejects existing destinations, unsafe paths, links, unsupported entries and malformed archives. ZIP and archive creation are unsupported. Uses owner-only POSIX mode bits where supported and preserves only each file member's owner executable bit; does not copy ACLs. Success means the complete archive was processed without skipped members.";

  /**
   * Built from the resolved paths, so an approval for one archive and destination does not serve
   * another pair. The tool's name and the formats are part of the key as well.
   */
  approvalCacheKey(input: ToolInput, context: ApprovalScopeContext): string {
    const { sourcePath: archivePath, destinationPath } = this.#approvalPaths(input, context);
    return JSON.stringify({ operation: this.name, archivePath, destinationPath, formats: ['tar', 'tar.gz'] });
  }

  approvalMemoryScope(input: ToolInput, context: ApprovalScopeContext): ApprovalMemoryScope {
    return { kind: 'transfer', ...this.#approvalPaths(input, context), overwrite: false };
  }

  /**
   * The archive is called `sourcePath` here because the transfer scope expects that name. The
   * input is not typed yet at this point, hence `requireStringField`.
   */
  #approvalPaths(input: ToolInput, context: ApprovalScopeContext) {
    return {
      sourcePath: this.resolveApprovalPath(this.requireStringField(input, 'archivePath'), context),
      destinationPath: this.resolveApprovalPath(this.requireStringField(input, 'destinationPath'), context),
    };
  }

  protected async executeTyped(
    input: z.infer<typeof extractArchiveInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const archive = this.resolveExecutionPath(input.archivePath, context, transport);
    if (!archive.ok) return archive.error;
    const destination = this.resolveExecutionPath(input.destinationPath, context, transport);
    if (!destination.ok) return destination.error;
    const [archivePath, destinationPath] = [archive.value, destination.value];
    // Comes before the two ways part, as neither takes a checkpoint, and after both paths are
    // resolved, so a refused path returns without it.
    await markCheckpointUnsupported();
    if (transport.kind === 'broker')
      return this.send(transport, 'file.extract', { archivePath, destinationPath }, context);

    // Set from within the callback once the whole archive has been read; it stays undefined if the
    // extraction fails before that.
    let archiveFormat: ArchiveFormat | undefined;
    const request = { sourcePath: archivePath, destinationPath, destinationKind: 'directory' } as const;
    const result = await runOwnedTransfer(request, context, async ({ source, sink, limits }) => {
      archiveFormat = (await extractTarArchive(source.read(), sink, limits)).format;
    });
    return transferToolResult(result, { archiveFormat });
  }
}
