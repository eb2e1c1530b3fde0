/*
 * Moves one regular file to another path, either through a broker or on the local file system. A
 * local move first passes the access checks for both paths, then the checks on what lies at each
 * end, and only then changes anything, inside a checkpointed mutation. Without overwrite the
 * destination is claimed by a hard link, which fails if the name is taken.
 */
import { link, lstat, mkdir, rename, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import { z } from 'zod';
import { markCheckpointUnsupported, withCheckpointedMutation } from '../../checkpoints/capture.ts';
import { canonicalPathOf } from '../../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { toolErrorResult } from '../../tool-execution/registry/tool-record.ts';
import { inspectFile } from '../inspect-file.ts';
import { assertWriteTarget } from '../path-guard.ts';
import { type TransferPaths, TwoPathTool } from './two-path-tool.ts';

const moveFileInput = z.strictObject({
  sourcePath: z.string().min(1),
  destinationPath: z.string().min(1),
  overwrite: z.boolean().optional(),
});

export class MoveFileTool extends TwoPathTool<typeof moveFileInput> {
  readonly name = 'move_file';
  readonly category = 'write';
  readonly inputSchema = moveFileInput;
  readonly description =
    'Move or rename a regular file within the workspace. Parent directories are created automatically.';

  protected async executeTyped(
    input: z.infer<typeof moveFileInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    const resolved = this.resolvePaths(input, context, transport);
    if (!resolved.ok) return resolved.error;
    const paths = resolved.value;
    const overwrite = input.overwrite === true;
    if (transport.kind === 'broker') {
      // The broker's move does not pass through withCheckpointedMutation, so the checkpoint is
      // marked before the request goes out.
      await markCheckpointUnsupported();
      return this.send(transport, 'file.move', { ...paths, overwrite }, context);
    }
    // The source needs write access as well, since a move removes it.
    for (const path of Object.values(paths)) {
      const refused = this.ensureAllowed(path, context, 'write');
      if (refused) return refused;
    }
    const found = await inspectFile(this.name, paths.sourcePath);
    if (!found.ok) return found.error;
    // It would not be clear whether the link or its file is to move.
    if (!(await lstat(paths.sourcePath)).isFile()) {
      return toolErrorResult(`move_file requires a regular source file: ${paths.sourcePath}`);
    }
    return this.#move(paths, overwrite);
  }

  /**
   * Works on the canonical paths, while messages and metadata keep the paths as resolved from the
   * input.
   */
  async #move({ sourcePath, destinationPath }: TransferPaths, overwrite: boolean): Promise<ToolExecutionResult> {
    const [source, destination] = [canonicalPathOf(sourcePath), canonicalPathOf(destinationPath)];
    assertWriteTarget(source);
    assertWriteTarget(destination);
    // Looks at the path before links are resolved, so a link at the destination is seen as a link
    // and refused, even with overwrite.
    const there = await lstat(destinationPath).catch(() => undefined);
    if (there && !there.isFile()) {
      return toolErrorResult(`move_file destination is not a regular file: ${destinationPath}`);
    }
    if (there && !overwrite) return destinationExists(destinationPath);
    // Reached only with overwrite or a free destination. The mutations below would otherwise
    // remove and fill the same path.
    if (source === destination) return toolErrorResult('move_file source and destination are the same file');
    const mutations = [
      { path: source, content: null },
      { path: destination, copyFrom: source },
    ];
    return withCheckpointedMutation(mutations, async (written) => {
      await mkdir(dirname(destination), { recursive: true });
      // Read before the move, while the source still has its name. A rename or hard link keeps
      // device and inode, so the same pair identifies the destination afterwards. As bigint, large
      // inode numbers are not rounded.
      const { dev, ino } = await lstat(source, { bigint: true });
      if (overwrite) await rename(source, destination);
      else if (!(await moveToFreePlace(source, destination))) return destinationExists(destinationPath);
      written(destination, { dev, ino });
      const metadata = { sourcePath, destinationPath };
      return { output: JSON.stringify(metadata), isError: false, metadata };
    });
  }
}

const destinationExists = (path: string): ToolExecutionResult =>
  toolErrorResult(`move_file destination already exists: ${path}. Set overwrite to replace it.`);

/** A second name is only given where there is none; renaming would replace a file that came in the meantime. */
async function moveToFreePlace(source: string, destination: string): Promise<boolean> {
  try {
    await link(source, destination);
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    // The link call checks and claims the name in one step, so a file that appeared after the
    // earlier lstat is reported and left alone.
    if (code === 'EEXIST') return false;
    // Only codes that mean links are unavailable lead to the rename. A move across file systems
    // (EXDEV) is thrown, as rename could not do it either.
    if (!WITHOUT_SECOND_NAMES.has(code)) throw error;
    if (await lstat(destination).catch(() => undefined)) return false;
    await rename(source, destination);
    return true;
  }
  // Until here both names lead to the same file, so its content is at no point without a name.
  await unlink(source);
  return true;
}

/** Some file systems know none. */
const WITHOUT_SECOND_NAMES = new Set(['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EMLINK']);
