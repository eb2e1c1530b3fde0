/*
 * Gives tools that take a source and a destination one way to resolve both paths. Before
 * execution, the approval methods turn the raw input into a cache key and a memory scope, both
 * built from the same resolved pair. At execution, the paths are resolved again, now against the
 * execution context and the transport.
 */
import type { z } from 'zod';
import type { ApprovalMemoryScope } from '../../../shared/approval.ts';
import type { ApprovalScopeContext, ToolExecutionContext, ToolInput } from '../../tool-execution/contracts.ts';
import { type Fallible, FileTool, type FileToolTransport } from '../file-tool.ts';

export type TransferPaths = { sourcePath: string; destinationPath: string };

/** What takes a file from one place to another. An answer of the user holds for this pair of places. */
export abstract class TwoPathTool<Schema extends z.ZodType<TransferPaths>> extends FileTool<Schema> {
  override readonly pathFields = ['sourcePath', 'destinationPath'];

  approvalCacheKey(input: ToolInput, context: ApprovalScopeContext): string {
    // Encoded as JSON so that two different pairs cannot run together into the same key.
    return JSON.stringify({ operation: this.name, ...this.#approvalPaths(input, context) });
  }

  approvalMemoryScope(input: ToolInput, context: ApprovalScopeContext): ApprovalMemoryScope {
    // Only a literal true counts as overwriting; a missing field or the string "true" gives false.
    return { kind: 'transfer', ...this.#approvalPaths(input, context), overwrite: input['overwrite'] === true };
  }

  #approvalPaths(input: ToolInput, context: ApprovalScopeContext): TransferPaths {
    return {
      sourcePath: this.resolveApprovalPath(this.requireStringField(input, 'sourcePath'), context),
      destinationPath: this.resolveApprovalPath(this.requireStringField(input, 'destinationPath'), context),
    };
  }

  protected resolvePaths(
    input: TransferPaths,
    context: ToolExecutionContext,
    transport: FileToolTransport,
  ): Fallible<TransferPaths> {
    const source = this.resolveExecutionPath(input.sourcePath, context, transport);
    // The first failure is returned as it is, so with two bad paths the caller hears of the
    // source.
    if (!source.ok) return source;
    const destination = this.resolveExecutionPath(input.destinationPath, context, transport);
    if (!destination.ok) return destination;
    return { ok: true, value: { sourcePath: source.value, destinationPath: destination.value } };
  }
}
