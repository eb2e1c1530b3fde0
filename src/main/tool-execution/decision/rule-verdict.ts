/*
 * Rates a call by fixed rules and keeps what the rating rests on. The facts are gathered from the
 * call, handed to the classifier service, and hashed into a basis that ties the verdict to exactly
 * these facts. The sandbox lookup is exported as well, because the record of a remembered approval
 * names the same capability.
 */
import { createHash } from 'node:crypto';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { RiskFacts, SandboxCapabilityRecord } from '../ports.ts';
import type { ToolCall } from '../tool-call.ts';

export interface RuleVerdict {
  readonly ctx: RiskFacts;
  readonly verdict: RiskVerdict;
  /** What the verdict was reached on, so that an answer given for it isn't taken for another one's. */
  readonly basis: ApprovalBasis;
}

export interface ApprovalBasis {
  readonly level: RiskVerdict['level'];
  readonly factsDigest: string;
  readonly approvalCacheKey?: string;
}

const UNCONFINED: SandboxCapabilityRecord = Object.freeze({ kind: 'none', confidence: 'none' });
/**
 * Without a classifier a call is rated 'high', so a missing service never makes it look harmless.
 */
const UNCLASSIFIED: RiskVerdict = Object.freeze({ level: 'high', reason: 'no risk classifier is available' });

/**
 * What was found for the shell command itself comes first, then the service's answer for the tool,
 * and last 'none'.
 */
export const sandboxCapabilityOf = ({ services, tool, permissionContext, shell }: ToolCall): SandboxCapabilityRecord =>
  shell?.capability ?? services.sandboxCapabilityOf?.(tool, permissionContext) ?? UNCONFINED;

/** How risky the call is by fixed rules, without asking a model or a person. */
export function computeRuleVerdict(call: ToolCall): RuleVerdict {
  const { tool, category, input, cwd, permissionContext, allowedDirectories, approvalCacheKey, services } = call;
  const { userIntent } = permissionContext;
  const ctx: RiskFacts = {
    toolName: tool.name,
    source: tool.source,
    category,
    pathFields: tool.pathFields ?? [],
    trustOrigin: permissionContext.trustOrigin,
    finalInput: input,
    executionCwd: cwd,
    allowedDirectories,
    sensitivePathsAdjacent: call.sensitivePathsAdjacent,
    sandboxCapability: sandboxCapabilityOf(call),
    ...(userIntent !== undefined && { conversationContext: { recentUserMessage: userIntent } }),
  };
  const verdict = services.classifyRisk?.(ctx) ?? UNCLASSIFIED;
  // The digest covers all the facts, including input, folder and the user's message, so the same
  // tool with another input gets another basis.
  const factsDigest = createHash('sha256').update(canonicalStringify(ctx)).digest('hex');
  const basis = { level: verdict.level, factsDigest, ...(approvalCacheKey !== undefined && { approvalCacheKey }) };
  return { ctx, verdict, basis };
}
