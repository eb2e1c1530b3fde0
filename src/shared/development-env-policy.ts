// Development variables change what the host trusts. An installed application must honour none of them, whatever a
// launcher puts into its environment.
import { hostEnvironment, type Environment } from './host-process.ts';

export interface DevelopmentEnvRule {
  readonly name: string;
  /** A tombstone is read by nothing any more; installed applications still remove it. */
  readonly lifecycle: 'active' | 'tombstone';
  /**
   * The only value there is, so the filter for PACKAGED_DEVELOPMENT_ENV_VARS currently lets every
   * rule through.
   */
  readonly packaged: 'scrub';
}

const scrubbed = (name: string): DevelopmentEnvRule => ({ name, lifecycle: 'active', packaged: 'scrub' });
/**
 * Differs from scrubbed only in its lifecycle, which no function here looks at: a retired name is
 * still recognised and still removed.
 */
const retired = (name: string): DevelopmentEnvRule => ({ name, lifecycle: 'tombstone', packaged: 'scrub' });

/**
 * Names stand in upper case, because isDevelopmentOnlyEnvVar compares them with an upper-cased
 * name.
 */
export const DEVELOPMENT_ENV_POLICY: readonly DevelopmentEnvRule[] = [
  retired('QOR_ADMISSION_OFFLINE'),
  retired('QOR_ALLOW_LINKED_PLUGIN_ENTRY'),
  retired('QOR_ALLOW_TEST_MARKETPLACE_KEYS'),
  scrubbed('QOR_ASRT_TEST_HOME'),
  scrubbed('QOR_DEBUG_STREAM'),
  scrubbed('QOR_DEV'),
  scrubbed('QOR_DEV_CONSOLE'),
  retired('QOR_DEV_NO_SANDBOX'),
  scrubbed('QOR_DEV_PREFLIGHT_OVERRIDE'),
  scrubbed('QOR_DEV_PROMPT_SOURCE_DUMP'),
  scrubbed('QOR_DEV_RELOAD'),
  scrubbed('QOR_E2E'),
  scrubbed('QOR_E2E_MARKETPLACE_SCHEDULER'),
  retired('QOR_E2E_WHITELIST_PUBLIC_KEY'),
  scrubbed('QOR_LOG_FILE'),
  scrubbed('QOR_LOG_FORMAT'),
  retired('QOR_PLUGINS_DIR'),
  scrubbed('QOR_REQUIRE_SANDBOX_CASES'),
  scrubbed('QOR_TEST_SANDBOX_BASE'),
  scrubbed('QOR_TEST_TMP_ROOT'),
  scrubbed('QOR_TEST_RUN_HOME'),
  scrubbed('QOR_RESOURCE_ROOT'),
  retired('QOR_REVOCATION_OFFLINE'),
  scrubbed('QOR_RUN_PROBES'),
  scrubbed('QOR_SECRET_PROBE'),
  scrubbed('QOR_SERVICE_BASE_URL'),
  scrubbed('QOR_SMOKE_PYTHON'),
  scrubbed('QOR_CLAUDE_CODE_RELEASE_BINARY'),
  scrubbed('QOR_CLAUDE_CODE_RELEASE_METADATA'),
  scrubbed('QOR_REQUIRE_PUBLISHER_FIXTURES'),
  scrubbed('QOR_SKIP_NATIVE_SANDBOX_TESTS'),
  scrubbed('QOR_TEST_NODE_EXEC_PATH'),
  scrubbed('QOR_TEST_PWSH'),
  scrubbed('QOR_TRACE'),
  retired('QOR_WHITELIST_OFFLINE'),
  retired('QOR_WIN_NO_SANDBOX'),
  scrubbed('VITE_DEBUG_STREAM'),
];

export const PACKAGED_DEVELOPMENT_ENV_VARS: readonly string[] = DEVELOPMENT_ENV_POLICY.filter(
  (rule) => rule.packaged === 'scrub',
).map((rule) => rule.name);

/**
 * With no underscore at its end, the prefix covers QOR_DEV itself and longer names such as
 * QOR_DEV_EXTRA, listed above or not.
 */
export const DEVELOPMENT_ENV_PREFIXES: readonly string[] = ['QOR_DEV'];

/**
 * Removed from installed applications but not development-only: readDevelopmentOnlyEnvVar throws
 * for such a name unless another rule covers it.
 */
const DEMONSTRATION_PREFIX = 'QOR_DEMO_';

/** In any letter case: Windows reads `qor_dev` as `QOR_DEV`. */
export function isDevelopmentOnlyEnvVar(name: string): boolean {
  const upper = name.toUpperCase();
  return (
    PACKAGED_DEVELOPMENT_ENV_VARS.includes(upper) || DEVELOPMENT_ENV_PREFIXES.some((prefix) => upper.startsWith(prefix))
  );
}

export function readDevelopmentOnlyEnvVar(
  name: string,
  environment: Environment,
  packaged: boolean,
): string | undefined {
  // Comes before the look at packaged, so a name without a rule fails in development too, not just
  // once installed.
  if (!isDevelopmentOnlyEnvVar(name)) throw new Error(`Unknown development-only environment variable: ${name}`);
  // Letter case is ignored in the check but not here: the lookup uses the name as given.
  return packaged ? undefined : environment[name];
}

export function shouldScrubPackagedEnvKey(name: string): boolean {
  return isDevelopmentOnlyEnvVar(name) || name.toUpperCase().startsWith(DEMONSTRATION_PREFIX);
}

/** Removes in place, before any child or window inherits the environment; answers the removed names. */
export function scrubPackagedProcessEnv(environment: Record<string, string | undefined>): string[] {
  // Keeps the spelling found in the environment, so that qor_dev is deleted under its own key.
  const removed = Object.keys(environment).filter(shouldScrubPackagedEnvKey);
  // Deleted rather than set to undefined, which process.env would store as the text "undefined".
  for (const name of removed) delete environment[name];
  return removed;
}

/**
 * Both variables must agree, so a leftover QOR_E2E alone does not switch test behaviour on. After
 * scrubPackagedProcessEnv has run on the same environment, QOR_E2E is gone and the answer is
 * false.
 */
export function isE2eTestRuntime(environment: Environment = hostEnvironment()): boolean {
  return environment['QOR_E2E'] === '1' && environment['NODE_ENV'] === 'test';
}

/**
 * The scheduler variable has no effect by itself; it counts only within an end-to-end test run.
 */
export function isE2eMarketplaceSchedulerRun(environment: Environment = hostEnvironment()): boolean {
  return isE2eTestRuntime(environment) && environment['QOR_E2E_MARKETPLACE_SCHEDULER'] === '1';
}
