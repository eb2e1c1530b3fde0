/*
 * Carries one call from the question whether judges are needed to the evidence that the caller
 * gets. Hooks and stages yield a Course, the working state, which judgeCall then adjusts for the
 * lane and the breaker. It is logged first and only then turned into evidence. Calls of one
 * session share the breaker, which is read before the judging, after it and again after the write,
 * so these steps can't change places freely.
 */
import { randomUUID } from 'node:crypto';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { sha256Hex } from '../../files/digest.ts';
import { type JudgeEvidence, type JudgeSkip, NO_APPROVER_REASON, PermissionContractError } from '../contracts.ts';
import type { JudgePause } from '../judge-breaker.ts';
import { judgeRequestRecord, maskedText } from './judge-request-record.ts';
import type {
  BeforeJudge,
  JudgeChainStage,
  JudgeConfiguration,
  JudgeContext,
  JudgeDecision,
  JudgeFailureKind,
  JudgeRequest,
  JudgeVerdict,
  ReviewerFinding,
} from './judge.ts';
import { runJudgeStages, type StageRecord } from './run-judge-stages.ts';

// Asks the judges about one call, writes down what they said, and answers what counts. A judge that fails lets nothing
// pass, and one that refuses again and again is taken off the task until the user speaks.

const JUDGED_CATEGORIES = ['read', 'write', 'shell', 'network'];
/**
 * From loose to strict: tightened compares positions in this list, so its order is the rule.
 */
const STRICTNESS: readonly JudgeDecision[] = ['allow', 'ask', 'deny'];
const REDACTED = '[REDACTED]';
const MAX_RATIONALE = 2_000;
const MAX_SUMMARY = 2_000;

export interface ChainAnswer {
  readonly evidence: JudgeEvidence;
  /** Of the built-in reviewer, where its verdict was the one that counted. */
  readonly finding?: ReviewerFinding;
}

/**
 * Where several reasons apply, the order of the checks settles which is given. judgeCall doesn't
 * skip on breaker-open, but answers with the pause.
 */
export function judgeSkipReason(
  context: JudgeContext,
  { invocation, sessionId }: JudgeRequest,
  { chain, chainRejected, settingsUnreadable, settings, breaker }: JudgeConfiguration,
): JudgeSkip | undefined {
  // A rejected or unreadable configuration must not pass for an empty one. Unless a later check
  // skips the call, it goes on to decide and ends there as an ask.
  const isUsable = !chainRejected && !settingsUnreadable;
  if (chain.length === 0 && isUsable) return 'judge-off';
  if (context.priorDecision !== 'undecided') return 'rule-decided';
  if (context.strictMode) return 'strict-mode';
  if (context.capabilityGrant) return 'capability-grant';
  if (!context.reviewerBaseline) {
    if (!JUDGED_CATEGORIES.includes(invocation.category)) return 'category-not-judged';
    // Only an explicit false switches a category off, and settings that can't be read have no say.
    if (!settingsUnreadable && settings.categories[invocation.category] === false) return 'category-disabled';
  }
  return isUsable && breaker.isOpen(sessionId) ? 'breaker-open' : undefined;
}

export async function runJudgeChain(
  context: JudgeContext,
  request: JudgeRequest,
  configuration: JudgeConfiguration,
  signal: AbortSignal,
): Promise<JudgeEvidence> {
  return (await judgeCall(context, request, configuration, signal)).evidence;
}

/**
 * judgeCall overwrites the decision, source and rationale in place, while verdict keeps what the
 * judge said.
 */
interface Course {
  source: 'judge' | 'hook' | 'fallback' | 'breaker';
  decision: JudgeDecision;
  rationale: string;
  fallback?: JudgeFailureKind;
  verdict?: JudgeVerdict;
  stage?: JudgeChainStage;
  records: readonly StageRecord[];
  hiddenKeys?: readonly string[];
}

export async function judgeCall(
  context: JudgeContext,
  request: JudgeRequest,
  configuration: JudgeConfiguration,
  signal: AbortSignal,
): Promise<ChainAnswer> {
  assertBudget(configuration);
  const { breaker, settings, settingsUnreadable, now = Date.now } = configuration;
  const { sessionId, invocationId, lane, deferDenialCounting } = request;
  const skip = judgeSkipReason(context, request, configuration);
  if (skip && skip !== 'breaker-open') return { evidence: { judged: false, skip } };
  signal.throwIfAborted();
  const startedAt = now();
  // Unreadable settings count as active, so that their failure leads to an ask that holds and not
  // to a mere shadow entry.
  const mode = settingsUnreadable ? 'active' : settings.mode;
  const isApplied = mode === 'active';
  const refusal = lane === 'headless' ? 'deny' : 'ask';

  let pause = breaker.pauseReason(sessionId);
  const course = pause ? paused(pause) : await decide(request, configuration, signal, startedAt);
  // Nobody can answer an ask in this lane, so it becomes a refusal before it is counted or written
  // down.
  if (lane === 'headless' && course.decision === 'ask') course.decision = 'deny';
  // An abort during the judging ends the call here, before the breaker counts it or a record is
  // written.
  signal.throwIfAborted();

  const own = course.stage && course.verdict?.decision; // what the judge itself said, before any policy
  let breakerTripped = false;
  // Answers of hooks and fallbacks are not counted. Where counting is deferred, an allow still is,
  // but a refusal is not. What counts is the judge's own word: an allow that a policy turned into
  // ask is recorded as allow.
  if (isApplied && course.source === 'judge' && own && (!deferDenialCounting || own === 'allow')) {
    breakerTripped = breaker.record(sessionId, own, invocationId);
    pause = breaker.pauseReason(sessionId);
    // The refusal that opens the breaker, such as the third in a row, is itself answered by the
    // breaker.
    if (pause) Object.assign(course, { source: 'breaker', decision: refusal, rationale: pauseText(pause) });
  }

  // Masked before it is cut, since half a secret might no longer be recognised as one.
  const rationale = maskedText(course.rationale).slice(0, MAX_RATIONALE);
  // Keys that the policy hid from the judges are hidden here too. The hash is taken over this
  // record, so their values don't enter it.
  const { record: redactedRequest } = judgeRequestRecord(withoutKeys(request, course.hiddenKeys));
  await writeRecord(request, configuration, isApplied, {
    event: 'permission-judge',
    ts: new Date(startedAt).toISOString(),
    session: sessionId,
    invocationId,
    lane,
    mode,
    tool: request.invocation.toolName,
    category: request.invocation.category,
    argsHash: sha256Hex(canonicalStringify(redactedRequest)),
    redactedRequest,
    judge: course.stage ? { id: course.stage.settings.id, version: course.stage.judge?.version ?? 'unknown' } : null,
    verdictDecision: own ?? null,
    stages: course.records,
    decision: course.decision,
    applied: isApplied,
    source: course.source,
    rationale,
    latencyMs: now() - startedAt,
    fallback: course.fallback ?? null,
    breakerTripped,
    pause,
    policyRedactedKeys: course.hiddenKeys?.length ? course.hiddenKeys : undefined,
  });

  // Another call may have opened the pause while this one was judged: then this verdict no longer counts either.
  if (isApplied && course.source === 'judge' && breaker.isOpen(sessionId)) {
    // The second pass finds the breaker open, so it asks no judge and can't come back here. It
    // writes a record of its own, which gives this call two.
    return judgeCall(context, request, configuration, signal);
  }

  // In shadow mode nothing is denied, so the judge's rationale is returned as it is. A denial that
  // holds gets the fixed text, and the real reason moves to recentlyDenied.
  const isDenied = isApplied && lane === 'headless' && course.decision !== 'allow';
  const evidence: JudgeEvidence = definedFields({
    judged: true,
    mode,
    decision: course.decision,
    applied: isApplied,
    source: course.source,
    rationale: isDenied ? NO_APPROVER_REASON : rationale,
    breakerTripped,
    decidedBy: course.stage?.settings.id,
    fallback: course.fallback,
    suggestedRule: course.verdict?.suggestedRule,
    pause,
    recentlyDenied: isDenied
      ? {
          verdict: { level: 'high', reason: `judge ${course.source}: ${rationale}` } as const,
          inputSummary: JSON.stringify(redactedRequest.tool.input).slice(0, MAX_SUMMARY),
        }
      : undefined,
  });
  // Left out when a breaker, hook or fallback had the last word, as the reviewer's verdict then
  // isn't what counted.
  const finding = isApplied && course.source === 'judge' ? course.verdict?.finding : undefined;
  return { evidence, ...(finding && { finding }) };
}

/**
 * Runs before the skip check, so a wrong budget is a fault even for a call that no judge would
 * see.
 */
function assertBudget({ budget = 'configured', chain }: JudgeConfiguration): void {
  if (budget !== 'configured' && budget !== 'classifier') {
    throw new PermissionContractError('Invalid judge execution budget policy');
  }
  if (budget === 'classifier' && (chain.length !== 1 || chain[0]!.settings.provider !== 'builtin-llm')) {
    throw new PermissionContractError('Classifier execution budget requires one builtin reviewer stage');
  }
}

/**
 * The numbers are only words here; the breaker does the counting.
 */
const pauseText = (pause: JudgePause): string =>
  pause === 'total'
    ? 'Automated approval paused: 20 total classifier blocks'
    : 'Automated approval paused: 3 consecutive classifier blocks';

/**
 * For the headless lane judgeCall turns this ask into deny.
 */
const paused = (pause: JudgePause): Course => ({
  source: 'breaker',
  decision: 'ask',
  rationale: pauseText(pause),
  records: [],
});

async function decide(
  request: JudgeRequest,
  configuration: JudgeConfiguration,
  signal: AbortSignal,
  startedAt: number,
): Promise<Course> {
  const { hooks, chainRejected, settingsUnreadable } = configuration;
  // The policy gets a deep copy, so changes it makes to the request don't reach the judges; it
  // acts through what it returns.
  const first: BeforeJudge = (await hooks?.beforeJudge?.(structuredClone(request))) ?? { action: 'continue' };
  if (first.action === 'short-circuit') return shortCircuit(first);
  if (first.action !== 'continue') {
    throw new PermissionContractError('beforeJudge must return continue or short-circuit');
  }
  const hiddenKeys = first.redactInputKeys ?? [];
  // Throws on a key that the input lacks, before any judge is asked.
  const shown = withoutKeys(request, hiddenKeys);
  // Keeps the hidden keys, or the record of a failed call would show what the policy withheld.
  const failed = (fallback: JudgeFailureKind, rationale: string, records: readonly StageRecord[] = []): Course => ({
    source: 'fallback',
    decision: 'ask',
    rationale,
    fallback,
    records,
    hiddenKeys,
  });
  // Comes after the hook, so a policy can still deny a call when the settings are of no use.
  if (settingsUnreadable) return failed('unavailable', 'Permission judge settings cannot be read');
  if (chainRejected) return failed('unavailable', 'Permission judge configuration is invalid');

  const { result, records } = await runJudgeStages(configuration, shown, signal, startedAt);
  if (result.kind === 'fallback') return failed(result.fallback, result.message, records);
  const { verdict, stage } = result;
  const { decision, rationale } = verdict;
  const course: Course = { source: 'judge', decision, rationale, verdict, stage, records, hiddenKeys };
  // What the policy returns is laid over the judge's answer, but verdict stays untouched for the
  // breaker to count.
  return { ...course, ...(await tightened(verdict, request, configuration)) };
}

function shortCircuit({ decision, reason, fallback }: BeforeJudge & { action: 'short-circuit' }): Course {
  if (decision !== 'ask' && decision !== 'deny') {
    throw new PermissionContractError('beforeJudge may only short-circuit to ask or deny');
  }
  const source = fallback ? 'fallback' : 'hook';
  return { source, decision, rationale: reason, records: [], ...(fallback && { fallback }) };
}

async function tightened(
  verdict: JudgeVerdict,
  request: JudgeRequest,
  { hooks }: JudgeConfiguration,
): Promise<Partial<Course>> {
  // This policy sees the request in full, without the redactions that the judges were shown.
  const answer = await hooks?.afterJudge?.(verdict, request);
  if (answer === undefined) return {};
  const {
    decision,
    rationale = verdict.rationale,
    fallback,
  } = typeof answer === 'string' ? { decision: answer } : answer;
  // After a deny, an ask compares as 1 < 2 and throws, while the same decision passes. An unknown
  // word has position -1 and so throws as well.
  if (STRICTNESS.indexOf(decision) < STRICTNESS.indexOf(verdict.decision)) {
    throw new PermissionContractError(`afterJudge may only downgrade (got ${verdict.decision} → ${decision})`);
  }
  // Without a fallback the source stays judge, and the breaker counts the verdict. With one it
  // becomes fallback and isn't counted.
  if (!fallback) return { decision, rationale };
  if (decision === 'allow') throw new PermissionContractError('afterJudge failure must not allow');
  return { decision, rationale, fallback, source: 'fallback' };
}

function withoutKeys(request: JudgeRequest, keys: readonly string[] = []): JudgeRequest {
  if (keys.length === 0) return request;
  const { invocation } = request;
  for (const key of keys) {
    // A misspelt key would otherwise hide nothing, and nobody would notice.
    if (typeof key !== 'string' || !Object.hasOwn(invocation.finalInput, key)) {
      throw new PermissionContractError(
        `beforeJudge redactInputKeys names an input key the call does not have: ${String(key)}`,
      );
    }
  }
  const hidden = Object.fromEntries(keys.map((key) => [key, REDACTED]));
  // Works on a copy, so the caller's request keeps its real values.
  return { ...request, invocation: { ...invocation, finalInput: { ...invocation.finalInput, ...hidden } } };
}

async function writeRecord(
  { sessionId, invocation }: JudgeRequest,
  { audit }: JudgeConfiguration,
  isApplied: boolean,
  record: { ts: string; decision: JudgeDecision } & Record<string, unknown>,
): Promise<void> {
  const { toolName, source, category, trustOrigin } = invocation;
  const judgeRecord = definedFields(record);
  const { ts, decision } = record;
  // An entry that counts is awaited: if the audit write rejects, so does judgeCall, and no verdict
  // gets out. A shadow entry is logged without waiting.
  if (isApplied) {
    const about = { trustOrigin, tool: toolName, source, category };
    await audit.appendPermissionAuditEntry({ decision: 'judge', ts, auditId: randomUUID(), ...about, judgeRecord });
    return;
  }
  audit.logShadow({
    timestamp: ts,
    sessionId,
    type: 'info',
    input: `permission-judge ${toolName} decision=${decision} applied=false`,
    output: JSON.stringify(judgeRecord),
  });
}
