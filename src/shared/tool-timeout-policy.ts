// Every deadline of the host comes from this table, so that budgets which contain one another can be checked together
// when the process starts instead of failing as a deadline that nobody can meet.

/** Node and browsers fire a longer timer at once. */
export const MAX_TIMER_DELAY_MS = 2_147_483_647;

/**
 * Tied to the table: 60 rounds × 10,000 ms must equal the floor of 600,000, or the check at load
 * throws.
 */
export const SUBAGENT_MAX_ROUNDS_DEFAULT = 60;

/**
 * Several entries depend on one another, so change them together: for example, a longer broker
 * handshake also needs a longer shellCeilingGraceMs. The relations are enforced in
 * assertToolTimeoutPolicy.
 */
const durations = {
  shellDefaultMs: 120_000,
  shellCeilingGraceMs: 31_000,
  globalCeilingMs: 120_000,
  browserLayoutWakeMs: 3_000,
  browserChallengeProbeMs: 750,
  browserLayoutIdleGraceMs: 1_500,
  browserNavigationReadyMs: 10_000,
  browserContentSettleMs: 1_500,
  tailnetIdentityProbeMs: 5_000,
  windowsAclHostStartupMs: 120_000,
  windowsAclRequestMs: 15_000,
  mxcRequestTransportMs: 15_000,
  mxcExtensionReadinessMs: 30_000,
  workloadBrokerPreEffectHandshakeMs: 15_000,
  workloadBrokerTransportGraceMs: 15_000,
  workloadBrokerFileOperationMs: 105_000,
  workloadBrokerBackgroundCleanupEffectMs: 5_000,
  workloadBrokerOuterGuardMs: 1_000,
  imagePreparationMs: 30_000,
  browserCaptureMs: 10_000,
  documentPanelAckMs: 10_000,
  documentEngineInstallMs: 900_000,
  documentEngineVerificationMs: 120_000,
  documentEngineDownloadStallMs: 30_000,
  documentEngineStartupMs: 30_000,
  documentEngineConversionMs: 60_000,
  documentEngineShutdownMs: 10_000,
  documentEngineReceiptMs: 2_000,
  terminalRunWaitDefaultMs: 15_000,
  terminalRunWaitMaxMs: 100_000,
  pluginImportMs: 10_000,
  pluginFactoryMs: 10_000,
  windowsSrtPluginSetupBudgetMs: 30_000,
  windowsPluginChildConnectMs: 30_000,
  pluginStartupDefaultMs: 10_000,
  pluginStartupMaxMs: 60_000,
  pluginRetirementDrainMs: 5_000,
  pluginShutdownKillGraceMs: 1_000,
  workerControlHelloMs: 60_000,
  pluginUiResourceReadMs: 10_000,
  subAgentCeilingFloorMs: 600_000,
  subAgentPerRoundAllowanceMs: 10_000,
  pluginFetchResponseCeilingMs: 60_000,
  mcpRequestDefaultMs: 60_000,
  mcpRequestMaxMs: 120_000,
  networkFetchDefaultMs: 15_000,
  marketplaceHttpTimeoutMs: 15_000,
  reviewerHttpTimeoutMs: 15_000,
  modelStreamIdleCeilingMs: 300_000,
  rationaleGenerationMs: 15_000,
  rationaleScopeReviewMs: 15_000,
  approvalGateUserWaitMs: 300_000,
  shutdownCleanupMs: 60_000,
  processTreeKillMs: 1_000,
  windowsProcessTreeKillMs: 10_000,
  windowsPtyShutdownMs: 6_000,
  windowsEmergencyProcessSweepMs: 10_000,
  acpAbortGraceMs: 1_000,
  processGroupPollMs: 1_000,
  processGroupRetentionWarningMs: 300_000,
};

/**
 * The entries have type number, not literal types, so a table with other values can be passed to
 * the check.
 */
export type ToolTimeoutPolicy = Readonly<typeof durations>;

/**
 * Freezing acts on the object itself, so no later write can undo the relations checked at load.
 */
export const TOOL_TIMEOUT_POLICY: ToolTimeoutPolicy = Object.freeze(durations);

const policy = TOOL_TIMEOUT_POLICY;

/** The result leaves room for the grace that the executor adds on top. */
export function resolveShellTimeoutMs(timeoutSeconds: number): number {
  if (!Number.isFinite(timeoutSeconds) || timeoutSeconds <= 0) {
    throw new Error('Shell timeout must be a positive finite number');
  }
  // Rounding up keeps a tiny positive timeout from becoming 0: 0.0001 s gives 1 ms. The cap is
  // 2,147,483,647 − 31,000.
  return Math.min(Math.ceil(timeoutSeconds * 1000), MAX_TIMER_DELAY_MS - policy.shellCeilingGraceMs);
}

/**
 * Adds up the phases of one broker call without capping the sum. The effect must be longer than
 * zero, while the time after it may be zero. Passing `table` lets the consistency check compute
 * with the table under test instead of the live one.
 */
export function resolveWorkloadBrokerInvocationBudgetMs(effectMs: number, postEffectMs = 0, table = policy): number {
  if (!Number.isFinite(effectMs) || effectMs <= 0 || !Number.isFinite(postEffectMs) || postEffectMs < 0) {
    throw new Error('Workload broker phase budgets must be finite and non-negative');
  }
  return table.workloadBrokerPreEffectHandshakeMs + effectMs + table.workloadBrokerTransportGraceMs + postEffectMs;
}

/**
 * Puts the outer guard on top of the invocation budget, so this ceiling ends 1,000 ms after the
 * budget it encloses unless the timer limit cuts it short.
 */
export function resolveWorkloadBrokerExecutorCeilingMs(effectMs: number, postEffectMs = 0, table = policy): number {
  const budget = resolveWorkloadBrokerInvocationBudgetMs(effectMs, postEffectMs, table);
  return Math.min(budget + table.workloadBrokerOuterGuardMs, MAX_TIMER_DELAY_MS);
}

/**
 * The stages are summed as if each used its full time: 10,000 + 1,000 + 10,000 = 21,000 ms.
 */
export function nativePluginChildStopBudgetMs(): number {
  return policy.pluginStartupDefaultMs + policy.pluginShutdownKillGraceMs + policy.windowsProcessTreeKillMs;
}

/**
 * Comes to 150,000 ms, of which the ACL host's start takes 120,000; the last term leaves time to
 * kill the process tree.
 */
export function nativePluginChildFactoryBudgetMs(): number {
  return (
    policy.windowsAclHostStartupMs + policy.pluginImportMs + policy.pluginFactoryMs + policy.windowsProcessTreeKillMs
  );
}

/**
 * Comes to 80,000 ms: setup and connecting take 30,000 each, import and factory 10,000 each.
 */
export function windowsSrtPluginChildFactoryBudgetMs(): number {
  return (
    policy.windowsSrtPluginSetupBudgetMs +
    policy.windowsPluginChildConnectMs +
    policy.pluginImportMs +
    policy.pluginFactoryMs
  );
}

/**
 * Up to 60 rounds the floor decides; beyond that each whole round adds 10,000 ms, so 61 rounds
 * give 610,000. NaN and infinity count as zero rounds and yield the floor instead of an error.
 */
export function resolveSubAgentCeilingMs(configuredRounds: number): number {
  const rounds = Number.isFinite(configuredRounds) ? Math.floor(configuredRounds) : 0;
  const scaled = Math.max(policy.subAgentCeilingFloorMs, rounds * policy.subAgentPerRoundAllowanceMs);
  return Math.min(scaled, MAX_TIMER_DELAY_MS);
}

/** Takes a stored setting or the text of an environment variable; nothing means that the default stays in force. */
export function normalizeShutdownCleanupTimeoutMs(value: unknown): number | undefined {
  const parsed = typeof value === 'string' ? Number(value.trim()) : value;
  // Text that is no number has become NaN by now, and values such as booleans were never
  // converted; both mean no setting.
  if (typeof parsed !== 'number' || !Number.isFinite(parsed)) return undefined;
  const whole = Math.floor(parsed);
  return whole < 1 ? undefined : Math.min(whole, MAX_TIMER_DELAY_MS); // 0 would end the clean-up before it begins
}

/**
 * Throws at the first relation that does not hold. It reads durations from `table` alone, so a
 * changed copy can be tested without touching the live policy.
 */
export function assertToolTimeoutPolicy(table: ToolTimeoutPolicy): void {
  for (const key of ['shellDefaultMs', 'terminalRunWaitDefaultMs', 'terminalRunWaitMaxMs'] as const) {
    if (table[key] % 1000 !== 0) {
      throw new Error(
        `TOOL_TIMEOUT_POLICY.${key} (${table[key]}) must be divisible by 1000 — the bash/powershell and terminal_run schemas do \`/ 1000\` to expose seconds to the model, and a non-divisible ms value yields a fractional default the integer schema rejects.`,
      );
    }
  }
  if (table.terminalRunWaitMaxMs >= table.globalCeilingMs) {
    throw new Error('TOOL_TIMEOUT_POLICY.terminalRunWaitMaxMs must stay below globalCeilingMs');
  }
  const allowance = table.subAgentPerRoundAllowanceMs;
  if (allowance * SUBAGENT_MAX_ROUNDS_DEFAULT !== table.subAgentCeilingFloorMs) {
    throw new Error(
      `TOOL_TIMEOUT_POLICY.subAgentPerRoundAllowanceMs (${allowance}) × SUBAGENT_MAX_ROUNDS_DEFAULT (${SUBAGENT_MAX_ROUNDS_DEFAULT}) must equal subAgentCeilingFloorMs (${table.subAgentCeilingFloorMs}) — the per-round allowance is derived from that pair, so the scaled ceiling must agree with the floor at the default budget.`,
    );
  }
  // With the present values this is 15,000 + 5,000 + 15,000 + 1,000 = 36,000, well inside the
  // shutdown window of 60,000.
  const cleanupCeiling = resolveWorkloadBrokerExecutorCeilingMs(
    table.workloadBrokerBackgroundCleanupEffectMs,
    0,
    table,
  );
  if (cleanupCeiling >= table.shutdownCleanupMs) {
    throw new Error('The default shutdown window must strictly contain a complete broker background cleanup request.');
  }
  // A file operation of 105,000 gives 135,000, above the global ceiling of 120,000. At 90,000 the
  // sum would only equal it and be refused.
  const fileOperationBudget = resolveWorkloadBrokerInvocationBudgetMs(table.workloadBrokerFileOperationMs, 0, table);
  if (fileOperationBudget <= table.globalCeilingMs) {
    throw new Error(
      'The workload broker invocation budget must include protocol phases outside the global effect ceiling.',
    );
  }
  // 15,000 + 15,000 + 1,000 must match the grace of 31,000 exactly; a larger grace fails too.
  const phases =
    table.workloadBrokerPreEffectHandshakeMs + table.workloadBrokerTransportGraceMs + table.workloadBrokerOuterGuardMs;
  if (phases !== table.shellCeilingGraceMs) {
    throw new Error('The shell ceiling grace must equal all host-owned broker phases plus the outer guard.');
  }
}

// Runs on import, so a broken table keeps every importing module from loading. It must stay below
// the constants it reads, which cannot be used before they are initialised.
assertToolTimeoutPolicy(policy);
