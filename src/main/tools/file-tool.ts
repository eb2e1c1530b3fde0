/*
 * Settles where a file tool's call runs, resolves paths for that place, checks them and sends
 * container operations. A call goes through executionTransport, then resolveExecutionPath with the
 * transport it got, and then either ensureAllowed and local work, or send. Failures of these steps
 * come back as values, so callers must look at `kind` and `ok` before going on. The approval
 * helpers stand apart from this path: they work on the raw input and throw when it cannot give a
 * key.
 */
import { resolve } from 'node:path';
import type { z } from 'zod';
import type { ApprovalMemoryScope } from '../../shared/approval.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { resolveWorkloadBrokerExecutorCeilingMs, TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import type { PathEffect } from '../shell-analysis/contracts.ts';
import { ensureFileAccess } from '../shell-analysis/paths/file-admission.ts';
import { expandLeadingTilde } from '../shell-analysis/paths/leading-tilde.ts';
import type {
  ApprovalScopeContext,
  ToolExecutionContext,
  ToolExecutionResult,
  ToolInput,
} from '../tool-execution/contracts.ts';
import { toolErrorResult, ZodTool } from '../tool-execution/registry/tool-record.ts';
import { pathObjection } from './path-guard.ts';
import { type WorkloadBrokerRuntime, workloadBroker } from './workload-broker.ts';

/** Where one call does its work. */
export type FileToolTransport =
  | { readonly kind: 'local' }
  | {
      readonly kind: 'broker';
      readonly runtime: WorkloadBrokerRuntime;
      /**
       * Opaque here: this value and the next are only handed back to the runtime that issued them.
       */
      readonly capability: unknown;
      readonly correlationAuthority: unknown;
    }
  | { readonly kind: 'failure'; readonly result: ToolExecutionResult };

/**
 * Either a value or a finished error result, which a caller can return as it is.
 */
export type Fallible<T> =
  | { readonly ok: true; readonly value: T }
  | { readonly ok: false; readonly error: ToolExecutionResult };

export const failed = (message: string): { ok: false; error: ToolExecutionResult } => ({
  ok: false,
  error: toolErrorResult(message),
});

const failure = (message: string): FileToolTransport => ({ kind: 'failure', result: toolErrorResult(message) });

/** What every tool shares that works on files by their paths, on this host or in the agent's container. */
export abstract class FileTool<Schema extends z.ZodType = z.ZodType> extends ZodTool<Schema> {
  readonly pathFields: readonly string[] = ['path'];

  /** A container may take longer than a call of other tools. */
  resolveHostCeilingMs(): number {
    return resolveWorkloadBrokerExecutorCeilingMs(TOOL_TIMEOUT_POLICY.workloadBrokerFileOperationMs);
  }

  /** The input with its defaults. A grant for a call is issued for this form. */
  normalizeInput(input: ToolInput): ToolInput {
    // Throws on input that does not fit the schema. For edit_file, an input without replaceAll
    // comes back with replaceAll false.
    return this.inputSchema.parse(input) as ToolInput;
  }

  /** Spends the grant of the call, also when the call then fails: no grant is good for a second attempt. */
  async executionTransport(input: ToolInput, context: ToolExecutionContext): Promise<FileToolTransport> {
    const runtime = await workloadBroker();
    const { cwd, executionRouteGrant: grant } = context;
    // The input must be in the form normalizeInput gives, as the grant was issued for that form.
    // Tools pass their parsed data, which has the same defaults.
    const binding = runtime.consumeExecutionGrantForBuiltinToolInvocation({
      grant,
      toolName: this.name,
      normalizedInput: input,
      cwd,
    });
    // Stands before the question whether the broker is active: a call that brought a grant which
    // was not accepted must fail, not fall through to running on this host.
    if (grant !== undefined && !binding) return failure('broker-bound execution grant unavailable');
    // Local work needs both an inactive broker and no binding. A call bound to the container is
    // refused when the broker has stopped, rather than moved to the host.
    if (!runtime.isWorkloadBrokerActive()) return binding ? failure('broker became inactive') : { kind: 'local' };
    // Without a binding all four are undefined, so an active broker refuses a call that came
    // without a grant.
    const { route, disposableAuthority, brokeredWorkloadCapability, workloadCorrelationAuthority } = binding ?? {};
    const isBound =
      route === 'disposable-container' &&
      disposableAuthority === 'workload-broker' &&
      brokeredWorkloadCapability !== undefined &&
      workloadCorrelationAuthority !== undefined;
    if (!isBound) return failure('broker-bound execution grant required');
    if (!runtime.isActiveWorkloadBrokerCwd(cwd)) return failure('cwd binding mismatch');
    return {
      kind: 'broker',
      runtime,
      capability: brokeredWorkloadCapability,
      correlationAuthority: workloadCorrelationAuthority,
    };
  }

  resolvePath(path: string, { cwd }: Pick<ToolExecutionContext, 'cwd'>): string {
    // The tilde is expanded first, since resolve would take ~/a for a directory named ~ under cwd.
    // An absolute path ignores cwd.
    return resolve(cwd, expandLeadingTilde(path));
  }

  resolveExecutionPath(path: string, context: ToolExecutionContext, transport: FileToolTransport): Fallible<string> {
    try {
      const value =
        transport.kind === 'broker'
          ? transport.runtime.resolveBrokeredWorkloadPath(transport.capability, path)
          : this.resolvePath(path, context);
      // An empty path would resolve to cwd on this host and look like a sound one, so the
      // objection is then sought for the empty text itself.
      const objection = path === '' ? pathObjection(path) : pathObjection(value);
      return objection === undefined ? { ok: true, value } : failed(`${this.name}: ${objection}`);
    } catch (error) {
      // The broker's resolver may throw on a path; callers get that as an error result like any
      // other refusal.
      return failed(errorMessageOf(error));
    }
  }

  ensureAllowed(path: string, context: ToolExecutionContext, access: PathEffect): ToolExecutionResult | undefined {
    // Only writes are put to pathObjection here; reads go straight to the access check.
    const objection = access === 'write' ? pathObjection(path) : undefined;
    if (objection !== undefined) return toolErrorResult(`${this.name}: ${objection}`);
    // A null answer becomes undefined, so that undefined is the one sign of permission.
    return ensureFileAccess(path, context, access) ?? undefined;
  }

  /** One operation in the container. Its answer is the call's. */
  send(
    transport: FileToolTransport & { kind: 'broker' },
    operation: string,
    payload: ToolInput,
    { abortSignal }: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    const { runtime, capability, correlationAuthority } = transport;
    return runtime.executeBrokeredWorkloadRequest(capability, operation, payload, correlationAuthority, abortSignal);
  }

  /** On this host, wherever the call will run: an answer is remembered for what the user saw. */
  resolveApprovalPath(path: string, { cwd }: ApprovalScopeContext): string {
    // With an empty cwd, resolve would fall back on the directory of the process, and the answer
    // would be remembered for another file.
    if (!cwd) throw new Error(`${this.name} approvalCacheKey requires explicit cwd`);
    return this.resolvePath(path, { cwd });
  }

  requireStringField(input: unknown, field: string): string {
    if (!isRecord(input)) throw new Error(`${this.name} approvalCacheKey requires object input`);
    const value = input[field];
    // An empty string is refused like a missing field, as it would resolve to cwd and yield a key
    // for the whole directory.
    if (typeof value === 'string' && value !== '') return value;
    throw new Error(`${this.name} approvalCacheKey requires '${field}' string`);
  }
}

/** A tool that changes the one file at `path`. */
export abstract class PathWritingTool<Schema extends z.ZodType = z.ZodType> extends FileTool<Schema> {
  readonly category = 'write';

  approvalCacheKey(input: ToolInput, context: ApprovalScopeContext): string {
    // With cwd /work, both a.txt and ./a.txt give path:/work/a.txt, so one answer serves both
    // spellings.
    return `path:${this.#approvalPath(input, context)}`;
  }

  approvalMemoryScope(input: ToolInput, context: ApprovalScopeContext): ApprovalMemoryScope {
    return { kind: 'path', path: this.#approvalPath(input, context) };
  }

  /**
   * The cache key and the memory scope both come from here, so they cannot name different files
   * for one call.
   */
  #approvalPath(input: ToolInput, context: ApprovalScopeContext): string {
    return this.resolveApprovalPath(this.requireStringField(input, 'path'), context);
  }
}
