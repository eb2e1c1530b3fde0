/*
 * Builds the rows that the audit keeps: permission entries for a question, a finished call and a
 * grant, entries for hook results, and the short input and output texts of the plain log. Rows of
 * a question and of a finished call share one base. The summaries and the reasons of questions and
 * hooks are masked and then cut to a fixed length. Calls with a governed operation show only that
 * operation in place of their input.
 */
import { randomUUID } from 'node:crypto';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isPiiRedactionEnabled, maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { PermissionAuditEntry } from '../../permissions/audit/hmac-chain.ts';
import type { PermissionDecision } from '../../permissions/contracts.ts';
import type {
  HookChainEntry,
  HookChainResult,
  HookRunResult,
  HookType,
  ToolCategory,
  ToolInput,
  ToolSource,
} from '../contracts.ts';

// What the audit keeps of a tool call. Its rows are never rewritten, so nothing secret may get into them.

const HOOK_REASON_CHARS = 1000;
/**
 * Counts characters of the masked text, not of the original.
 */
const SUMMARY_CHARS = 500;
const OUTPUT_CHARS = 1024;

/** Comes with every row of a call. */
export interface CallAuditMetadata {
  readonly toolUseId?: string;
  readonly executionPlan?: unknown;
  readonly executionRoute?: unknown;
  readonly workloadBrokerCorrelation?: unknown;
  /** Present for tools with operations of their own rules; their inputs and outputs are the plugin's affair. */
  readonly governedOperation?: string | null;
}

export interface AuditedCall {
  readonly toolName: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly trustOrigin: string;
  readonly directory?: string;
  readonly audit: CallAuditMetadata;
}

/**
 * Compares with undefined only, so a null operation still counts as governed and its input stays
 * out of the rows.
 */
export const isGovernedOperation = (audit: CallAuditMetadata): boolean => audit.governedOperation !== undefined;

/**
 * The whole input is replaced, not filtered: with the operation null the row holds just
 * {"operation":null}.
 */
export const auditInputOf = (input: ToolInput, audit: CallAuditMetadata): ToolInput =>
  isGovernedOperation(audit) ? { operation: audit.governedOperation } : input;

/**
 * Every entry gets a fresh auditId and time, so the question and the end of one call differ in
 * both. What links them is toolUseId, where there is one.
 */
function baseOf({ toolName, source, category, trustOrigin, audit }: AuditedCall) {
  const { toolUseId, executionPlan, executionRoute, workloadBrokerCorrelation } = audit;
  return definedFields({
    ts: new Date().toISOString(),
    auditId: randomUUID(),
    toolUseId,
    executionPlan,
    executionRoute,
    workloadBrokerCorrelation,
    trustOrigin,
    tool: toolName,
    source,
    category,
  });
}

/** A person is about to be asked. */
export const askEntry = (call: AuditedCall, input: ToolInput, decision: PermissionDecision): PermissionAuditEntry =>
  definedFields({
    ...baseOf(call),
    decision: 'ask',
    reasonCode: decision.reasonCode,
    reason: maskedText(decision.reason, SUMMARY_CHARS),
    input: maskedText(JSON.stringify(auditInputOf(input, call.audit)), SUMMARY_CHARS),
    directory: call.directory,
  });

export type AuditedDecision = Pick<PermissionDecision, 'decision' | 'reason' | 'denyReasons' | 'reviewer'>;

export interface FinishedCall extends AuditedCall {
  readonly decision?: AuditedDecision;
  readonly rateLimitRemaining?: number;
  readonly hookChain?: readonly HookChainEntry[];
}

/**
 * Only an explicit deny gives a deny row. Whatever else comes in, a missing decision included, is
 * recorded as allow.
 */
export function finishedEntry(call: FinishedCall): PermissionAuditEntry {
  const { decision, directory, rateLimitRemaining, hookChain } = call;
  if (decision?.decision === 'deny') {
    const { denyReasons, reason } = decision;
    // An empty list counts like a missing one, so a deny row always names at least one reason.
    const reasons = denyReasons?.length ? denyReasons : [{ reason, source: 'tool-executor' }];
    return definedFields({ ...baseOf(call), decision: 'deny', denyReasons: reasons, hookChain });
  }
  // An unlimited rate, Infinity, is passed on as undefined, since JSON would turn it into null.
  // directoryAllowed is set only where a directory is known.
  return definedFields({
    ...baseOf(call),
    decision: 'allow',
    reviewer: decision?.reviewer?.verdict,
    directory,
    directoryAllowed: directory === undefined ? undefined : true,
    rateLimitRemaining: Number.isFinite(rateLimitRemaining) ? rateLimitRemaining : undefined,
    hookChain,
  });
}

export interface PermissionGrant extends Omit<AuditedCall, 'audit'> {
  readonly directory: string;
  readonly grantLifetime?: string;
  readonly policyRule?: string;
  readonly audit?: CallAuditMetadata;
}

/**
 * Does not start from the shared base, because a grant may come without call metadata; the empty
 * default then leaves its ids undefined.
 */
export function grantEntry(grant: PermissionGrant): PermissionAuditEntry {
  const { toolName, source, category, directory, grantLifetime, policyRule, audit = {}, trustOrigin } = grant;
  return definedFields({
    decision: 'allow',
    ts: new Date().toISOString(),
    auditId: randomUUID(),
    tool: toolName,
    source,
    category,
    directory,
    directoryAllowed: true,
    grantLifetime,
    policyRule,
    toolUseId: audit.toolUseId,
    executionPlan: audit.executionPlan,
    executionRoute: audit.executionRoute,
    trustOrigin,
  });
}

/**
 * A missing chain gives an empty list. The decision is stored under both action and decision, and
 * the hook type under both hookType and event, so a change to one has to reach its twin.
 */
export function toHookChainEntries(hookType: HookType, chain: HookChainResult | undefined): HookChainEntry[] {
  return (chain?.results ?? []).map((result) =>
    definedFields({
      hookName: result.hookPath,
      hookType,
      action: result.decision,
      reason: maskedText(result.reason, HOOK_REASON_CHARS),
      durationMs: result.durationMs,
      event: hookType,
      handlerType: 'command' as const,
      commandIdentity: result.commandIdentity,
      source: result.source,
      decision: result.decision,
      failureReason: hookFailureReason(result),
    }),
  );
}

/**
 * A timeout wins over any failure that was recorded beside it.
 */
export const hookFailureReason = ({ timedOut, failure }: HookRunResult) => (timedOut ? 'timeout' : failure);

/** Masked first: a cut secret would no longer be recognised as one. */
function maskedText(text: string, maxChars: number): string {
  return maskSensitiveData(text, { pii: isPiiRedactionEnabled() }).masked.slice(0, maxChars);
}

/**
 * The cut may fall anywhere in the JSON, so a summary of 500 characters need not parse.
 */
export const inputSummary = (input: ToolInput, audit: CallAuditMetadata): string =>
  maskedText(JSON.stringify(auditInputOf(input, audit)), SUMMARY_CHARS);

/**
 * Answers are redacted while the text is still whole: after the cut to 1024 characters the JSON
 * might no longer parse, and the answers would pass through unredacted.
 */
export const outputSummary = (output: string): string => maskedText(redactFreeTextAnswers(output), OUTPUT_CHARS);

/** What people type into a question of the agent is between the two of them. */
export function redactFreeTextAnswers(text: string): string {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    // Output that isn't JSON has no answers to look for and stays as it is.
    return text;
  }
  if (!isRecord(parsed) || !Array.isArray(parsed['answers'])) return text;
  let isRedacted = false;
  const answers = parsed['answers'].map((answer: unknown) => {
    // Empty and missing answers stay, so a row still shows that nothing was typed. "hello" becomes
    // "[redacted 5 chars]".
    if (!isRecord(answer) || typeof answer['freeText'] !== 'string' || answer['freeText'] === '') return answer;
    isRedacted = true;
    return { ...answer, freeText: `[redacted ${answer['freeText'].length} chars]` };
  });
  // Without a redaction the original text is returned, so its spacing and number formats aren't
  // changed by parsing and writing it anew.
  return isRedacted ? JSON.stringify({ ...parsed, answers }) : text;
}
