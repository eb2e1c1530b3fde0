/*
 * Lets tests run `judgeCall` with scripted judges and no model. `judgeRequest` supplies a complete
 * request, and `testChain` wires one judge per stage to a real circuit breaker and an audit that
 * keeps its rows in arrays. A test calls `ask` first and then looks at `rows`, `shadows` or
 * `stageOutcomes`.
 */
import type { JudgeSettings, JudgeStage } from '../../../shared/permission-judge-settings.ts';
import { HOST_TERMINAL_SANDBOX_CAPABILITY } from '../../sandbox/reviewer-sandbox.ts';
import type { PermissionAuditEntry } from '../audit/hmac-chain.ts';
import { JudgeCircuitBreaker } from '../judge-breaker.ts';
import { DEFAULT_JUDGE_SETTINGS } from '../settings/judge-settings.ts';
import { judgeCall } from './judge-chain.ts';
import type { JudgeConfiguration, JudgeContext, JudgeRequest, JudgeVerdict } from './judge.ts';

/**
 * `more` replaces whole fields: a test that passes its own `invocation` thereby also displaces
 * `finalInput`.
 */
export const judgeRequest = (more: Partial<JudgeRequest> = {}, finalInput: object = { path: 'a' }): JudgeRequest => ({
  sessionId: 's1',
  invocationId: 'g:t1',
  lane: 'foreground',
  invocation: {
    toolName: 'write_file',
    source: 'builtin',
    category: 'write',
    trustOrigin: 'user-keyboard',
    pathFields: [],
    finalInput: { ...finalInput },
    executionCwd: '/work',
    allowedDirectories: ['/work'],
    sensitivePathsAdjacent: [],
    sandboxCapability: HOST_TERMINAL_SANDBOX_CAPABILITY,
  },
  recentUserMessages: ['Please write it.'],
  ruleVerdict: { level: 'medium', reason: 'no rule matched' },
  policy: { mode: 'auto' },
  ...more,
});

/**
 * An object is laid over a plain "allow", an Error makes the judge reject, and "silence" leaves
 * the caller waiting.
 */
type Answer = Partial<JudgeVerdict> | Error | 'silence';

export interface TestStage extends Partial<JudgeStage> {
  answer: Answer;
}

/** Judges that say what the test wants, and everything that was written down. */
export function testChain(stages: readonly TestStage[], more: Partial<JudgeConfiguration & JudgeSettings> = {}) {
  const rows: PermissionAuditEntry[] = [];
  const shadows: { input: string }[] = [];
  // These three go into the settings. Whatever else is given replaces a field of the configuration
  // itself, so with an `audit` of the test's own both arrays stay empty.
  const { mode = 'active', timeoutMs = 10_000, chainDeadlineMs = 10_000, ...rest } = more;
  const configuration: JudgeConfiguration = {
    settings: { ...DEFAULT_JUDGE_SETTINGS, mode, timeoutMs, chainDeadlineMs },
    chain: stages.map(({ answer, ...settings }, at) => ({
      settings: { provider: 'external', id: `j${at}`, ...settings },
      judge: { id: `j${at}`, version: '1', judge: () => say(answer) },
    })),
    breaker: new JudgeCircuitBreaker(),
    audit: {
      logShadow: (row) => void shadows.push(row as { input: string }),
      appendPermissionAuditEntry: async (row) => void rows.push(row),
    },
    ...rest,
  };
  const context: JudgeContext = {
    priorDecision: 'undecided',
    strictMode: false,
    capabilityGrant: false,
    reviewerBaseline: false,
  };
  const ask = (request: JudgeRequest = judgeRequest(), signal = new AbortController().signal) =>
    judgeCall(context, request, configuration, signal);
  // Reads the newest audit row and throws if none has been written yet.
  const stageOutcomes = () =>
    (rows.at(-1)!['judgeRecord'] as { stages: { outcome: string }[] }).stages.map(({ outcome }) => outcome);
  return { configuration, rows, shadows, ask, stageOutcomes };
}

async function say(answer: Answer): Promise<JudgeVerdict> {
  if (answer instanceof Error) throw answer;
  // This promise never settles and heeds no signal, so the wait ends only if the caller has a time
  // limit or an abort of its own.
  if (answer === 'silence') return new Promise<never>(() => undefined);
  return { decision: 'allow', rationale: 'why', ...answer };
}
