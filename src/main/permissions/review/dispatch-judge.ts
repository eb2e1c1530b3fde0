import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { RiskVerdict } from '../../../shared/risk-verdict.ts';
import type { HostShellExecutionPlan, SandboxCapability } from '../../sandbox/contracts.ts';
import {
  type DisposableSubstrate,
  HOST_TERMINAL_SANDBOX_CAPABILITY,
  resolveReviewerSandboxCacheState,
  resolveReviewerSandboxCapability,
} from '../../sandbox/reviewer-sandbox.ts';
import { RuleBasedRiskClassifier } from '../../shell-analysis/risk/rule-classifier.ts';
import type { ReviewInvocation } from '../../tool-execution/ports.ts';
import type { JudgeRun } from '../judge-evidence.ts';
import { type ChainAnswer, judgeCall } from './judge-chain.ts';
import type { JudgeConfiguration, JudgedCall, JudgeRequest } from './judge.ts';
import type { InstalledJudge, ReviewHost } from './review-dispatch.ts';

export interface JudgeExtras {
  readonly lane: JudgeRequest['lane'];
  readonly rootSession: string;
  /** An action on the user's own surface, which no reviewer looks at. */
  readonly logicalSurface: boolean;
  /** Whether an earlier answer of the user covers the call too. */
  readonly isScopeAssessment: boolean;
}

const rules = new RuleBasedRiskClassifier();

/** Grades the call by rules, and lets the judges decide. */
export async function dispatchJudge(
  host: ReviewHost,
  installed: InstalledJudge | undefined,
  toolName: string,
  request: ReviewInvocation,
  { lane, rootSession, logicalSurface, isScopeAssessment }: JudgeExtras,
  signal: AbortSignal,
): Promise<JudgeRun> {
  const invocation = judgedCallOf(toolName, request);
  const ruleVerdict = rules.classify(invocation);
  const configuration = isScopeAssessment ? reviewerAlone(installed?.configuration) : installed?.configuration;
  if (!configuration) return { ruleVerdict, judge: { judged: false, skip: 'judge-off' } };
  const { recentUserMessage } = request.conversationContext ?? {};
  const judgeRequest: JudgeRequest = definedFields({
    sessionId: rootSession,
    invocationId: request.invocationId,
    lane,
    invocation,
    recentUserMessages: recentUserMessage === undefined ? [] : [recentUserMessage],
    projectRoot: projectRootOf(host, request.executionCwd),
    ruleVerdict,
    policy: { mode: host.getMode() },
    deferDenialCounting: isScopeAssessment || request.rationaleAvailable === true,
  });
  const context = {
    priorDecision: 'undecided',
    strictMode: host.getMode() === 'strict',
    capabilityGrant: false,
    reviewerBaseline: isScopeAssessment || logicalSurface,
  } as const;
  const answer = await judgeCall(context, judgeRequest, configuration, signal);
  return definedFields({
    reviewer: answer.finding,
    ruleVerdict: standingVerdict(ruleVerdict, answer),
    judge: answer.evidence,
  });
}

function projectRootOf({ projectRuleScopes }: ReviewHost, folder: string): string | undefined {
  try {
    return projectRuleScopes.stateFor(folder).projectRoot;
  } catch {
    return undefined; // its rules were never asked for
  }
}

/** What is told about the call where no reviewer graded it: the judge's words, and never a lower level than the rules'. */
function standingVerdict(ruleVerdict: RiskVerdict, { evidence }: ChainAnswer): RiskVerdict {
  if (!evidence.judged || !evidence.applied) return ruleVerdict;
  const reason = evidence.rationale;
  return evidence.decision === 'allow' ? { ...ruleVerdict, reason } : { level: 'high', reason };
}

/**
 * An earlier answer is measured by the reviewer that grades risks, however the user has set up their judges, and it is
 * asked for a grade, not for permission.
 */
function reviewerAlone(configuration: JudgeConfiguration | undefined): JudgeConfiguration | undefined {
  const stage = configuration?.chain.find(({ settings }) => settings.provider === 'builtin-llm');
  if (!configuration || !stage) return undefined;
  const settings = { ...configuration.settings, mode: 'active' as const };
  return { ...configuration, settings, chain: [stage], budget: 'classifier' };
}

function judgedCallOf(toolName: string, request: ReviewInvocation): JudgedCall {
  const { hostShellExecutionPlan, disposableSubstrate, allowedDirectories, evaluationContext: _shown } = request;
  const plan = isPlan(hostShellExecutionPlan) ? hostShellExecutionPlan : undefined;
  return definedFields({
    toolName,
    source: request.source,
    category: request.category,
    trustOrigin: request.trustOrigin,
    pathFields: request.pathFields,
    finalInput: request.finalInput,
    executionCwd: request.executionCwd,
    allowedDirectories,
    sensitivePathsAdjacent: request.sensitivePathsAdjacent,
    conversationContext: request.conversationContext,
    approvalCacheKey: request.approvalCacheKey,
    ownerPluginSandboxRoot: request.ownerPluginSandboxRoot,
    mcpServerId: request.mcpServerId,
    pluginId: request.pluginId,
    workerId: request.workerId,
    sandboxCapability: sandboxOf(toolName, request, plan, disposableSubstrate as DisposableSubstrate | undefined),
    // A verdict holds as long as the call would run in the same way and may reach the same folders.
    executionPlan: JSON.stringify([plan?.identity, resolveReviewerSandboxCacheState(), allowedDirectories]),
  });
}

function sandboxOf(
  toolName: string,
  { source, category, mcpServerId, pluginId, workerId }: ReviewInvocation,
  hostShellExecutionPlan: HostShellExecutionPlan | undefined,
  disposableSubstrate: DisposableSubstrate | undefined,
): SandboxCapability {
  // How other commands run says nothing about one whose own plan is not known.
  if (category === 'shell' && source === 'builtin' && !hostShellExecutionPlan && !disposableSubstrate) {
    return HOST_TERMINAL_SANDBOX_CAPABILITY;
  }
  const place = { mcpServerId, pluginId, workerId, hostShellExecutionPlan, disposableSubstrate };
  return resolveReviewerSandboxCapability(definedFields({ source, toolName, ...place })).capability;
}

const isPlan = (value: unknown): value is HostShellExecutionPlan =>
  isRecord(value) && isRecord(value.capability) && typeof value.identity === 'string';
