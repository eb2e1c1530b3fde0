/*
 * Copies a file or a folder tree to a new destination, through a broker or on this machine, as
 * `executionTransport` decides. A local copy runs inside `runOwnedTransfer`, which hands
 * `copyEntry` the source, the sink and the limits; that function walks the tree depth first and
 * compares the state of each entry again after reading it. A checkpoint is taken only for a single
 * file that goes to a free destination.
 */
import type { BigIntStats } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { markCheckpointUnsupported, withCheckpointedMutation } from '../../checkpoints/capture.ts';
import { canonicalPathOf } from '../../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { runOwnedTransfer, type TransferRequest, transferToolResult, type TransferWork } from './owned-transfer.ts';
import { changed, TransferError } from './transfer-error.ts';
import { isCopyable, isSameState } from './transfer-source.ts';
import { TwoPathTool } from './two-path-tool.ts';

const copyPathInput = z.strictObject({ sourcePath: z.string().min(1), destinationPath: z.string().min(1) });

export class CopyPathTool extends TwoPathTool<typeof copyPathInput> {
  readonly name = 'copy_path';
  readonly category = 'write';
  readonly awaitCancellationSettlement = true;
  readonly inputSchema = copyPathInput;
  readonly description =
    "Copy a regular binary/text file or a complete directory tree to a new destination within admitted workspace roots. The destination parent must exist; existing destinations, links and special entries are rejected. Uses owner-only POSIX mode bits where supported and preserves the source owner's executable bit; does not copy ACLs. The destination may be visible during work; success means the complete copy finished.";

  protected async executeTyped(
    input: z.infer<typeof copyPathInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolvePaths(input, context, transport);
    if (!resolved.ok) return resolved.error;
    const paths = resolved.value;
    if (transport.kind === 'broker') {
      await markCheckpointUnsupported();
      return this.send(transport, 'file.copy', paths, context);
    }

    // `lstat` does not follow a link, so a link is neither file nor directory here. A failure is
    // not reported at this point: `status` stays undefined and the request still goes on to
    // `copy`.
    const status = await lstat(paths.sourcePath, { bigint: true }).catch(() => undefined);
    if (!status?.isFile()) {
      if (status?.isDirectory()) await markCheckpointUnsupported();
      return copy({ ...paths, destinationKind: 'directory' }, context);
    }
    const [path, copyFrom] = [canonicalPathOf(paths.destinationPath), canonicalPathOf(paths.sourcePath)];
    // What is there is refused below; nothing of it has to be kept before.
    const isFree = (await lstat(path).catch(() => undefined)) === undefined;
    if (!isFree) return copy({ ...paths, destinationKind: 'file' }, context);
    // `status` goes along so that `copy` can tell whether the file that is opened later is still
    // the one seen here.
    return withCheckpointedMutation([{ path, copyFrom }], (onCreated) =>
      copy({ ...paths, destinationKind: 'file', onCreated }, context, status),
    );
  }
}

/** `expected`: the source as it was when its checkpoint was taken. */
async function copy(
  request: TransferRequest,
  context: ToolExecutionContext,
  expected?: BigIntStats,
): Promise<ToolExecutionResult> {
  const result = await runOwnedTransfer(request, context, async (work) => {
    const { path, status } = work.source;
    if (expected && !isSameState(status, expected)) throw changed('Copy source changed after checkpoint admission');
    await copyEntry(work, path, '', status);
  });
  return transferToolResult(result);
}

/**
 * `member` is the path below the destination, with slashes on every platform, and empty for the
 * destination itself.
 */
async function copyEntry(work: TransferWork, path: string, member: string, status: BigIntStats): Promise<void> {
  const { source, sink, check, limits } = work;
  check();
  if (!isCopyable(status)) throw new TransferError('unsupported-entry', `Unsupported source file: ${path}`);
  const assertUnchanged = async () => {
    if (!isSameState(await lstat(path, { bigint: true }), status)) throw changed(`Source changed during copy: ${path}`);
  };
  if (status.isFile()) {
    // 0o100 is the owner's execute bit: 0o755 gives true, 0o644 gives false. The stats are
    // bigints, so the mask has to be one as well.
    const ownerExecutable = (status.mode & 0o100n) !== 0n;
    await sink.file(member, source.read(path), { expectedBytes: Number(status.size), ownerExecutable });
    // Checked after the read, so a file that changed meanwhile makes the copy fail instead of
    // leaving a mix of old and new bytes.
    return assertUnchanged();
  }
  await sink.directory(member);
  // One entry at a time: a folder may hold more than fits into memory.
  for await (const { name } of await opendir(path)) {
    // Comes before each child, so the walk does not go on in a folder that was altered or
    // replaced. The check after the loop covers the time since the last child, and an empty
    // folder.
    await assertUnchanged();
    const child = member === '' ? name : `${member}/${name}`;
    // With a `maxDepth` of 2, "a/b" passes and "a/b/c" does not. This also bounds the recursion,
    // since a child is refused before it is entered.
    if (child.split('/').length > limits.maxDepth || Buffer.byteLength(child) > limits.maxRelativePathBytes) {
      throw new TransferError('limit-exceeded', 'Source tree exceeds the path or depth limit');
    }
    const childPath = join(path, name);
    await copyEntry(work, childPath, child, await lstat(childPath, { bigint: true }));
  }
  await assertUnchanged();
}
