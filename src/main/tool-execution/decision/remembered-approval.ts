/*
 * Decides whether an earlier answer of the user covers a call, so that no new question is needed.
 * A stored approval is looked up by tool, arguments, origin and identity, then measured against
 * today's rule verdict and, if the arguments differ, against a fresh review. Only a call that gets
 * through all of this is recorded, disclosed and answered with a reason; undefined means that
 * memory doesn't settle it. Rule verdicts and review questions come from the neighbouring modules,
 * so both kinds of review describe a call in the same way.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRiskLevel, moreSevereRiskVerdict, type RiskLevel, type RiskVerdict } from '../../../shared/risk-verdict.ts';
import { createLogger } from '../../logging/logger.ts';
import { approvalMemoryIdentity } from '../../permissions/answers/approval-memory-identity.ts';
import { isForTheseArguments, lookupUserApproval } from '../../permissions/answers/approval-memory.ts';
import { PermissionContractError, type ReviewerDispatchResult } from '../../permissions/contracts.ts';
import type { UserApprovalRecord } from '../../permissions/answers/user-approval-record.ts';
import { inputSummary } from '../audit/audit-rows.ts';
import { reviewInvocationOf, routineScopeOf } from './permission-review.ts';
import { computeRuleVerdict, sandboxCapabilityOf } from './rule-verdict.ts';
import type { ToolCall } from '../tool-call.ts';
import { untilAborted } from '../until-aborted.ts';

const log = createLogger('permission');

const SUCCESSFUL_REVIEWS = ['fresh', 'cache', 'host-determined'];

/** Answers why the call needs no question: the user has allowed it before, and nothing about it got riskier since. */
export async function rememberedApproval(call: ToolCall): Promise<string | undefined> {
  const { tool, meta, services, approvalMemory } = call;
  // The id becomes part of the review's invocation id, so a blank one is refused before anything
  // is looked up.
  if (!meta.toolUseId.trim()) throw new PermissionContractError('Approval memory review requires an invocation id');
  if (isAskedEachTime(call)) return undefined;
  const record = lookUp(call);
  if (record?.decision !== 'allow') return undefined;
  const skip = (event: string, why: string, where = '') => {
    const subject = `(tool=${tool.name}${where})`;
    log.warn({ event }, `[permission] foreground memory skip — ${why}, forcing fresh approval ${subject}`);
    return undefined;
  };
  const { scope, verdictAtApproval } = record;
  // A recorded ceiling takes precedence over the verdict: with verdict 'medium' and ceiling
  // 'high', the call is measured against 'high'. Both levels must be valid, or the entry is
  // skipped, since there would be nothing to compare with.
  const storedLevel = record.riskCeilingAtApproval ?? verdictAtApproval;
  if (!isRiskLevel(verdictAtApproval) || !isRiskLevel(storedLevel)) {
    return skip('legacy-null-verdict', 'legacy entry without verdictAtApproval', `, scope=${scope}`);
  }
  const { verdict: ruleVerdict } = computeRuleVerdict(call);
  const stored: RiskVerdict = { level: storedLevel, reason: 'stored approval verdict at approval time' };
  // Stays null unless a reviewer judged this very call. For an approval of a whole server tool,
  // both the comparison of levels and that of arguments are left out.
  let fresh: RiskLevel | null = null;
  // Whoever allowed a server's tool as a whole meant every call of it.
  if (approvalMemory.kind !== 'key' || approvalMemory.scope.kind !== 'mcp-tool') {
    // The more severe of the two must still be the stored level. Stored 'medium' against a rule
    // verdict of 'high' yields 'high' and is skipped; a verdict of 'medium' goes on.
    if (moreSevereRiskVerdict(stored, ruleVerdict).level !== storedLevel) {
      return skip(
        'memory-skip-escalation',
        `fresh rule verdict (${ruleVerdict.level}) exceeds stored (${storedLevel})`,
      );
    }
    // An answer can be found by its identity although it was given for other arguments. Those need
    // a review of their own, and without a reviewer the answer isn't used.
    if (!isForTheseArguments(record, call.input)) {
      if (!services.permissionManager?.dispatchReviewer) return undefined;
      const review = await reviewNewArguments(call);
      // An unavailable reviewer is tolerated only if the record has a ceiling, which the rule
      // verdict was already held against above. A review that threw leaves no result and doesn't
      // qualify.
      const withinCeiling = review?.outcome === 'unavailable' && record.riskCeilingAtApproval !== undefined;
      if (!review || (!withinCeiling && !passes(review, stored))) {
        const found = `${review?.outcome ?? 'failed'}:${review?.verdict.level ?? 'none'}`;
        return skip(
          'memory-skip-target-review-escalation',
          `target-wide hit on new arguments did not pass fresh review (${found} vs stored ${storedLevel})`,
        );
      }
      // The level of an unavailable review isn't a judgement, so it isn't recorded as one.
      fresh = withinCeiling ? null : review.verdict.level;
    }
  }
  noteUse(call, record, ruleVerdict, fresh);
  services.permissionManager?.discloseUserApprovalHit?.({ toolName: tool.name, scope, verdictAtApproval });
  return `prior user approval (scope=${scope})`;
}

/** On what is the user's own, an earlier answer says nothing about the next action. */
function isAskedEachTime({ approvalMemory }: ToolCall): boolean {
  // Only keyed approvals carry a scope to test. Terminal commands in the 'agent' lane can still be
  // remembered; those in other lanes can't.
  if (approvalMemory.kind !== 'key') return false;
  const { scope } = approvalMemory;
  return (
    scope.kind === 'browser-origin' ||
    scope.kind === 'browser-agent-tabs' ||
    (scope.kind === 'terminal-command' && scope.lane !== 'agent')
  );
}

function lookUp(call: ToolCall): UserApprovalRecord | undefined {
  const { tool, input, permissionContext, approvalCacheKey, approvalMemory, cwd, sessionId } = call;
  const { trustOrigin } = permissionContext;
  const identity = approvalMemoryIdentity(approvalCacheKey, approvalMemory);
  const asked = { toolName: tool.name, args: input, source: tool.source, trustOrigin, identity };
  try {
    return lookupUserApproval(asked, { cwd, sessionId });
  } catch (error) {
    // A failed lookup counts as no answer found: the call loses the shortcut but doesn't fail.
    log.warn('remembered answers could not be looked up: %s', errorMessageOf(error));
    return undefined;
  }
}

async function reviewNewArguments(call: ToolCall): Promise<ReviewerDispatchResult | undefined> {
  const { services, signal, tool } = call;
  const options = {
    lane: 'foreground-auto',
    purpose: 'approval-scope',
    ...(signal && { abortSignal: signal }),
  } as const;
  try {
    // Without a manager or reviewer this resolves to undefined, which the caller treats like a
    // failed review.
    return await untilAborted(
      signal,
      services.permissionManager?.dispatchReviewer?.(
        tool.name,
        reviewInvocationOf(call),
        routineScopeOf(call),
        options,
      ),
    );
  } catch (error) {
    // Cancellation and contract errors must end the call. Other failures become undefined, which
    // shows up in the skip message as 'failed:none'.
    if (signal?.aborted || error instanceof PermissionContractError) throw error;
    return undefined;
  }
}

function passes({ judge, outcome, verdict }: ReviewerDispatchResult, stored: RiskVerdict): boolean {
  // A verdict counts only if it was really judged, without pause or fallback. It must also come
  // from an accepted outcome, not demand explicit approval, and not exceed the stored level:
  // 'high' fails against a stored 'medium'.
  const isJudged = judge.judged && judge.pause === undefined && judge.fallback === undefined;
  return (
    isJudged &&
    SUCCESSFUL_REVIEWS.includes(outcome) &&
    verdict.requiresExplicitApproval !== true &&
    moreSevereRiskVerdict(stored, verdict).level === stored.level
  );
}

/** For those who later ask why nobody was asked. */
function noteUse(call: ToolCall, record: UserApprovalRecord, ruleVerdict: RiskVerdict, fresh: RiskLevel | null): void {
  const { tool, permissionContext, approvalCacheKey, input, audit, services } = call;
  const { kind, confidence } = sandboxCapabilityOf(call);
  const { nlJustification, verdictAtApproval } = record;
  // The final verdict is that of the rules, also where a reviewer was asked; the reviewer's level
  // stands beside it, or null. The user's justification goes through the same summary as the
  // arguments before it is written.
  const row = {
    tool: {
      name: tool.name,
      args: inputSummary(input, audit),
      source: tool.source,
      trustOrigin: permissionContext.trustOrigin,
      approvalCacheKey,
    },
    sandbox: { kind, confidence, events: [], spawnLatencyMs: 0, overheadPercent: 0 },
    reviewer: {
      ruleVerdict: ruleVerdict.level,
      llmVerdict: fresh,
      finalVerdict: ruleVerdict.level,
      compositionRulesTriggered: [],
      userApprovalUsed: {
        memoryHit: true,
        nlJustification: nlJustification === null ? null : inputSummary({ text: nlJustification }, {}),
        verdictAtApproval,
      },
    },
  };
  // Nobody waits for the row, and a rejected write is ignored, so record keeping can't delay or
  // fail an allowed call.
  void services.recordReviewerDecision?.(row)?.catch(() => undefined);
}
