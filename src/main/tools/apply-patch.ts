/*
 * Carries out a patch of several file sections in two phases: each section is first planned
 * against the files as they stand, and only a complete plan is written, in patch order. Planning
 * changes nothing on disk, so one bad section leaves the files of the others alone. A planned
 * update or delete carries the state the agent has read, and the checkpointed step compares the
 * digest with it again right before the change. There is no rollback: when applying fails midway,
 * earlier changes stay and the error lists them. The approval methods parse the same patch on
 * their own to learn its paths.
 */
import { lstat, stat } from 'node:fs/promises';
import { z } from 'zod';
import type { ApprovalMemoryScope } from '../../shared/approval.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { parsePatchEnvelope, type PatchOperation, patchOperationPaths } from '../../shared/patch-envelope.ts';
import { fileDigest } from '../files/file-digest.ts';
import { PATCH_ENVELOPE_SUFFIX } from '../shell-analysis/paths/declared-paths.ts';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import type {
  ApprovalScopeContext,
  ToolExecutionContext,
  ToolExecutionResult,
  ToolInput,
} from '../tool-execution/contracts.ts';
import { toolErrorResult, toolSessionId } from '../tool-execution/registry/tool-record.ts';
import {
  type ExpectedFile,
  recordFileWrite,
  removeCheckpointedFile,
  writeCheckpointedText,
} from './checkpointed-write.ts';
import { readEditableFile } from './edit-file.ts';
import { failed, type Fallible, FileTool } from './file-tool.ts';
import { inspectIfPresent } from './inspect-file.ts';
import { applyPatchChunks } from './patch-chunks.ts';
import { assertWriteTarget } from './path-guard.ts';
import { type FileState, readLedger, readLedgerKey, requireFreshRead } from './read-ledger.ts';

const applyPatchInput = z.strictObject({ patch: z.string().min(1).max(10_000_000) });

/**
 * What planning hands to `#apply`. An add has no `expected` because the file must still be absent
 * when it is written; the other two kinds hold the state that must still be found.
 */
type PlannedChange =
  | { readonly kind: 'add'; readonly path: string; readonly content: string }
  | { readonly kind: 'delete'; readonly path: string; readonly expected: FileState }
  | {
      readonly kind: 'update';
      readonly path: string;
      /**
       * Equal to `path` unless the file moves; `#applyChange` tells a move by comparing the two.
       * `expected` describes the file at `path`, not the one here.
       */
      readonly destination: string;
      readonly content: string;
      readonly expected: FileState;
    };

export class ApplyPatchTool extends FileTool<typeof applyPatchInput> {
  readonly name = 'apply_patch';
  readonly category = 'write';
  readonly inputSchema = applyPatchInput;
  override readonly pathFields = [`patch${PATCH_ENVELOPE_SUFFIX}`];
  readonly description =
    'Add, update, move or delete one or more UTF-8 text files with a single patch. Every section is validated before any file is written. Files being updated or deleted must have been read with read_file in this session and be unchanged since. Paths are absolute or relative to the session cwd. Not available in the disposable workload.';

  /**
   * Sorted, so the order of the sections makes no difference: adding `b` and then `a` under `/w`
   * gives the paths `/w/a`, `/w/b`.
   */
  approvalCacheKey(input: ToolInput, context: ApprovalScopeContext): string {
    const paths = this.#approvalPaths(this.#operationsIn(input), context);
    return JSON.stringify({ operation: 'apply_patch', paths: paths.toSorted() });
  }

  approvalMemoryScope(input: ToolInput, context: ApprovalScopeContext): ApprovalMemoryScope {
    const operations = this.#operationsIn(input);
    const paths = [...new Set(this.#approvalPaths(operations, context))].toSorted();
    const deletes = operations.some(({ kind }) => kind === 'delete');
    // A patch that updates one file yields the `path` scope. One that deletes a single file still
    // yields `paths`, with one entry, so a deletion never gets the single-path form.
    return paths.length === 1 && !deletes ? { kind: 'path', path: paths[0]! } : { kind: 'paths', paths };
  }

  #operationsIn(input: ToolInput): readonly PatchOperation[] {
    const parsed = parsePatchEnvelope(this.requireStringField(input, 'patch'));
    // Throws because the approval methods have no result type for an error; `executeTyped` returns
    // the same message as a tool error instead.
    if (!parsed.ok) throw new Error(`apply_patch: invalid patch: ${parsed.error}`);
    return parsed.operations;
  }

  #approvalPaths(operations: readonly PatchOperation[], context: ApprovalScopeContext): string[] {
    return patchOperationPaths(operations).map((path) => this.resolveApprovalPath(path, context));
  }

  protected async executeTyped(
    input: z.infer<typeof applyPatchInput>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const transport = await this.executionTransport(input, context);
    if (transport.kind === 'failure') return transport.result;
    // Decided before the patch is parsed, so under the broker even a malformed patch gets this
    // answer.
    if (transport.kind === 'broker') {
      return toolErrorResult(
        'apply_patch is not available in the disposable workload; use multi_edit, edit_file or write_file',
      );
    }
    const parsed = parsePatchEnvelope(input.patch);
    if (!parsed.ok) return toolErrorResult(`apply_patch: invalid patch: ${parsed.error}`);
    const claimed = new Set<string>();
    const plan: PlannedChange[] = [];
    // One section at a time, because `claimed` must already hold the paths of the earlier ones.
    // The first failure returns before `#apply` is reached.
    for (const operation of parsed.operations) {
      const change = await this.#planChange(operation, context, claimed);
      if (!change.ok) return change.error;
      plan.push(change.value);
    }
    return this.#apply(plan, toolSessionId(context));
  }

  /**
   * Judges a section by the disk as it is now, not as earlier sections will leave it. Deleting `b`
   * and moving `a` to `b` in one patch is therefore refused, by the claim or by the check that the
   * destination is free.
   */
  async #planChange(
    operation: PatchOperation,
    context: ToolExecutionContext,
    claimed: Set<string>,
  ): Promise<Fallible<PlannedChange>> {
    const path = this.resolvePath(operation.path, context);
    const claim = await this.#claim(path, context, claimed);
    if (!claim.ok) return claim;
    const found = await inspectIfPresent(this.name, path);
    if (!found.ok) return found;
    const status = found.value;
    if (operation.kind === 'add') {
      return status
        ? failed(`apply_patch: cannot add ${path}: it already exists; use '*** Update File:'`)
        : { ok: true, value: { kind: 'add', path, content: operation.content } };
    }
    // An update may go through a link, but `#remove` works on the canonical path and would take
    // the file behind the link, so links are refused here. `lstat` comes last since it throws on a
    // missing path.
    const isMovedOrDeleted = operation.kind === 'delete' || operation.moveTo !== null;
    if (!status?.isFile() || (isMovedOrDeleted && (await lstat(path)).isSymbolicLink())) {
      return failed(`apply_patch: ${path} is not an existing regular file`);
    }
    if (operation.kind === 'delete') {
      // Hashes the bytes present now and has them compared with what the session read; the same
      // state is then checked once more at removal.
      const expected = { sha256: (await fileDigest(path)).sha256, mtimeMs: status.mtimeMs };
      const fresh = await requireFreshRead(this.name, path, context, expected);
      return fresh.ok ? { ok: true, value: { kind: 'delete', path, expected } } : fresh;
    }
    const destination = operation.moveTo === null ? path : this.resolvePath(operation.moveTo, context);
    // A move onto its own path counts as a plain update. Claiming it a second time would fail as a
    // duplicate.
    if (destination !== path) {
      const target = await this.#claim(destination, context, claimed);
      if (!target.ok) return target;
      const there = await inspectIfPresent(this.name, destination);
      if (!there.ok) return there;
      if (there.value) return failed(`apply_patch: cannot move ${path} to ${destination}: the destination exists`);
    }
    const file = await readEditableFile(this.name, path, status, context);
    if (!file.ok) return file;
    // Works on the text in memory, so chunks that do not fit are reported before any file is
    // touched.
    const applied = applyPatchChunks(file.value.text, operation.chunks);
    if (!applied.ok) return failed(`apply_patch: ${path}: ${applied.error}`);
    return { ok: true, value: { kind: 'update', path, destination, content: applied.content, expected: file.value } };
  }

  /** One file, one section: what the second says was written without the first in mind. */
  async #claim(path: string, context: ToolExecutionContext, claimed: Set<string>): Promise<Fallible<undefined>> {
    const refused = this.ensureAllowed(path, context, 'write');
    if (refused) return { ok: false, error: refused };
    // Compares ledger keys instead of the spelling in the patch: `b` and `./b` are the same file
    // and the second is refused.
    const key = await readLedgerKey(path);
    if (claimed.has(key)) {
      return failed(`apply_patch: ${path} appears in more than one section; combine them into one`);
    }
    claimed.add(key);
    return { ok: true, value: undefined };
  }

  async #apply(plan: readonly PlannedChange[], sessionId: string | undefined): Promise<ToolExecutionResult> {
    const done: string[] = [];
    try {
      for (const change of plan) done.push(await this.#applyChange(change, sessionId));
    } catch (error) {
      // With nothing applied, the original error passes through unwrapped and keeps its class.
      if (done.length === 0) throw error;
      // Sent again as a whole, the patch would fail on what is in place already.
      throw new Error(`${errorMessageOf(error)}\nApplied before the failure:\n${done.join('\n')}`, { cause: error });
    }
    // A moved file is reported under its new path only.
    const paths = plan.map((change) => (change.kind === 'update' ? change.destination : change.path));
    return { output: ['Applied patch:', ...done].join('\n'), isError: false, metadata: { paths } };
  }

  async #applyChange(change: PlannedChange, sessionId: string | undefined): Promise<string> {
    const { kind, path } = change;
    if (kind === 'delete') {
      await this.#remove(path, sessionId, change.expected);
      return `Deleted ${path}`;
    }
    if (kind === 'add') {
      await this.#write(path, change.content, sessionId, null);
      return `Added ${path}`;
    }
    // A move writes the new file before it removes the old one, so a failure in between leaves two
    // copies rather than none. The mode has to be read first, while the old file is there.
    const { destination, content, expected } = change;
    const isMoved = destination !== path;
    // A script that gets another name can still be run.
    const { mode } = await stat(path);
    // For a move, null demands that the destination is still absent; the state of the source is
    // checked by `#remove` below.
    await this.#write(destination, content, sessionId, isMoved ? null : expected, mode);
    if (!isMoved) return `Updated ${path}`;
    await this.#remove(path, sessionId, expected);
    return `Updated ${path} -> ${destination}`;
  }

  async #write(
    path: string,
    content: string,
    sessionId: string | undefined,
    expected: ExpectedFile,
    newFileMode?: number,
  ): Promise<void> {
    // The guard and the write get the same canonical path, so what was checked is what is written.
    const target = canonicalPathOf(path);
    assertWriteTarget(target);
    await writeCheckpointedText({
      toolName: this.name,
      path: target,
      content,
      expected,
      ...(newFileMode !== undefined && { newFileMode }),
    });
    // Must follow the write, since it takes the modification time from the file. Afterwards the
    // agent can edit the file without reading it again.
    await recordFileWrite(sessionId, target, content);
  }

  async #remove(path: string, sessionId: string | undefined, expected: FileState): Promise<void> {
    const target = canonicalPathOf(path);
    assertWriteTarget(target);
    // The key is taken while the file still exists, and the entry is dropped only after the
    // removal succeeded. If that throws, the session still knows the file.
    const key = await readLedgerKey(path);
    await removeCheckpointedFile(this.name, target, expected);
    if (sessionId !== undefined) readLedger.forget(sessionId, key);
  }
}
