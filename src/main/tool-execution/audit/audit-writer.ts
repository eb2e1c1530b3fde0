/*
 * Carries audit rows to the log and tells script hooks about denials. A finished call passes
 * through three steps in order: the denial hooks, the plain row, and last the permission row.
 * Failures of the first two are absorbed, while a failed permission append is logged and thrown on
 * to the caller. Without a logger nothing is written and nothing fails; without hooks an event is
 * answered as unwired.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { PermissionAuditEntry } from '../../permissions/audit/hmac-chain.ts';
import type { PermissionDecision } from '../../permissions/contracts.ts';
import {
  askEntry,
  type AuditedCall,
  type AuditedDecision,
  type CallAuditMetadata,
  type FinishedCall,
  finishedEntry,
  grantEntry,
  inputSummary,
  isGovernedOperation,
  outputSummary,
  type PermissionGrant,
} from './audit-rows.ts';
import type {
  HookChainEntry,
  HookChainResult,
  ScriptHooksOfCalls,
  ToolCategory,
  ToolInput,
  ToolSource,
  TrustLevel,
} from '../contracts.ts';

const log = createLogger('tool-audit');

export interface AuditLog {
  log(row: object): void;
  logShadow?(row: object): void;
  isShadowChannelWritable?(): boolean;
  getPermissionShadowLogFile?(): string;
  /** Waits for what is being written, and heals what can be healed. */
  preparePermissionAudit(): Promise<void>;
  assertPermissionAuditWritable(): void;
  /**
   * A rejection here reaches whoever asked the writer for the row; one thrown by log does not.
   */
  appendPermissionAuditEntry(entry: PermissionAuditEntry): Promise<unknown>;
}

/**
 * 'uncertain' covers two cases: the run threw, and then there is no result, or it came back empty
 * for a reason other than that no hook matched.
 */
export interface LifecycleFireOutcome {
  readonly status: 'unwired' | 'executed' | 'no-match' | 'uncertain';
  readonly result?: HookChainResult;
}

export interface ToolCallReport {
  readonly sessionId: string | undefined;
  readonly toolName: string;
  readonly source: ToolSource;
  readonly trust: TrustLevel;
  readonly input: ToolInput;
  readonly output: string;
  readonly isError: boolean;
  /** Of the monotonic clock. */
  readonly startedAt: number;
  readonly decision?: AuditedDecision;
  /** Those who wait for denials are told. */
  readonly isDenied?: boolean;
  readonly rateLimitRemaining?: number;
  readonly trustOrigin?: string;
  /** Both are unknown for a tool that there isn't; then there was no permission to record. */
  readonly category?: ToolCategory;
  readonly directory?: string;
  readonly terminationReason?: 'user-abort';
  readonly hookChain?: readonly HookChainEntry[];
  readonly audit: CallAuditMetadata;
}

/** Writes what became of each call, and tells the hooks that wait for denials. */
export class AuditWriter {
  readonly #logger: AuditLog | undefined;
  readonly #hooks: ScriptHooksOfCalls | undefined;
  constructor(logger: AuditLog | undefined, hooks: ScriptHooksOfCalls | undefined) {
    this.#logger = logger;
    this.#hooks = hooks;
  }

  /**
   * Never rejects on account of a hook: what the run throws becomes 'uncertain', so callers have
   * to look at the status.
   */
  async fireLifecycleEvent(
    event: string,
    sessionId: string | undefined,
    trustOrigin: string,
    details: Record<string, unknown>,
  ): Promise<LifecycleFireOutcome> {
    if (!this.#hooks) return { status: 'unwired' };
    try {
      const result = await this.#hooks.runLifecycleEvent(event, sessionId ?? 'unknown', trustOrigin, details);
      if (result.results.length > 0) return { status: 'executed', result };
      // The two cases are told apart by the exact wording of the reason. If the hook runner words
      // it differently, every event without a match turns into 'uncertain'.
      return { status: result.reason === 'no matching lifecycle hooks' ? 'no-match' : 'uncertain', result };
    } catch {
      return { status: 'uncertain' };
    }
  }

  auditPermissionGrant(grant: PermissionGrant): Promise<void> {
    // The text is only for the warning; it names the lifetime of the grant, or the policy rule
    // where there is no lifetime.
    const what = `permission grant audit append failed for ${grant.toolName} (${grant.grantLifetime ?? grant.policyRule})`;
    return this.#append(grantEntry(grant), what);
  }

  auditPermissionAsk(call: AuditedCall, input: ToolInput, decision: PermissionDecision): Promise<void> {
    return this.#append(askEntry(call, input, decision), `permission ask audit append failed for ${call.toolName}`);
  }

  /** Throws only where the permission row must not be missing, and after everything else is written. */
  async auditToolCall(report: ToolCallReport): Promise<void> {
    const { sessionId, toolName, source, decision, category, directory, audit } = report;
    const { trustOrigin = 'unknown' } = report;
    const isGoverned = isGovernedOperation(audit);
    // Hooks hear of a denial only when there is a decision to take the reason from, and never of a
    // governed operation.
    if (decision && report.isDenied && !isGoverned) {
      const denyReason = { source: 'tool-executor', reason: decision.reason };
      // Awaited, so the hooks have finished before the first row is written; their outcome changes
      // nothing in the rows.
      await this.fireLifecycleEvent('PermissionDenied', sessionId, trustOrigin, { toolName, denyReason });
    }
    this.#logPlainRow(report, isGoverned);
    // Compared with undefined, so an empty directory string would still get its permission row.
    // The plain row is already written here.
    if (category === undefined || directory === undefined) return;
    const { rateLimitRemaining, hookChain } = report;
    // The chain is spread in only if it has entries: a length of 0 or undefined spreads to
    // nothing, and the field is then absent rather than an empty list.
    const call: FinishedCall = {
      toolName,
      source,
      category,
      trustOrigin,
      directory,
      audit,
      decision,
      rateLimitRemaining,
      ...(hookChain?.length && { hookChain }),
    };
    await this.#append(finishedEntry(call), `permission audit append failed for ${toolName}`);
  }

  /**
   * Isn't async and swallows its errors, so the permission row that follows is attempted in any
   * case.
   */
  #logPlainRow(report: ToolCallReport, isGoverned: boolean): void {
    const { toolName, isError, decision, rateLimitRemaining, terminationReason, audit } = report;
    // Building the row belongs inside as well: JSON.stringify throws on a cyclic input or a
    // BigInt, and that should cost this row only.
    try {
      // A governed call gets this fixed sentence in place of its output, as its input is already
      // reduced to the operation.
      const governedOutput = `governed operation ${isError ? 'failed' : 'completed'}`;
      // A call that came without a decision is written as allowed, the same default as in the
      // permission row.
      this.#logger?.log({
        timestamp: new Date().toISOString(),
        sessionId: report.sessionId ?? 'unknown',
        type: 'tool_call',
        input: inputSummary(report.input, audit),
        output: isGoverned ? governedOutput : outputSummary(report.output),
        toolCalls: [
          definedFields({
            name: toolName,
            isError,
            source: report.source,
            trust: report.trust,
            executionTimeMs: Math.round(performance.now() - report.startedAt),
            toolUseId: audit.toolUseId,
            executionPlan: audit.executionPlan,
            permissionDecision: decision?.decision ?? 'allow',
            permissionReason: decision?.reason,
            rateLimitRemaining, // an unlimited number becomes null
            terminationReason,
          }),
        ],
      });
    } catch (error) {
      log.warn('general tool audit failed for %s: %s', toolName, errorMessageOf(error));
    }
  }

  /**
   * Logs and then throws the same error again, so a caller can refuse to go on without the row.
   */
  async #append(entry: PermissionAuditEntry, warning: string): Promise<void> {
    try {
      await this.#logger?.appendPermissionAuditEntry(entry);
    } catch (error) {
      log.warn('%s: %s', warning, errorMessageOf(error));
      throw error;
    }
  }
}
