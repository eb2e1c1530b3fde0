/*
 * Turns the stored `permissions.judge` value into complete settings together with a list of what
 * could not be used. `readJudgeSettings` loads the document and passes the value to
 * `normalizeJudgeSettings`, which starts from a copy of the defaults and lets a stored field
 * replace its default once it passes its check. The helpers share one reading object and write
 * into its settings, issues and flags. Bad content is reported rather than thrown, so a caller has
 * to look at the flags: after a rejection the settings can still hold a default that nobody chose.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import type { ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import type { JudgeSettings, JudgeStage } from '../../../shared/permission-judge-settings.ts';
import { createLogger } from '../../logging/logger.ts';
import { defaultSettingsPath, readSettingsDocument } from '../../settings/settings-file.ts';
import { JUDGE_BREAKER_LIMITS } from '../judge-breaker.ts';
import { JudgeSettingsError, parseJudgeChain, parseJudgeModel } from './judge-stage.ts';

// The judge decides in the user's place, so what is stored about it counts only where it is understood. A damaged chain
// switches the judge off, and a model that nobody can pick leaves calls to the user.
const log = createLogger('judge-settings');

/**
 * Both ends are allowed: 1000 and 60000 pass, 999 does not.
 */
const JUDGE_TIMEOUT_RANGE = { min: 1000, max: 60_000 };
const JUDGE_DEADLINE_RANGE = { min: 1000, max: 120_000 };

/**
 * The freeze covers the outer object alone. The nested chain, categories and breaker stay mutable,
 * so take a clone before changing anything.
 */
export const DEFAULT_JUDGE_SETTINGS: Readonly<JudgeSettings> = Object.freeze({
  model: null,
  chain: [{ provider: 'builtin-llm' as const, id: 'builtin-llm' }],
  mode: 'active',
  categories: { read: true, write: true, shell: true, network: true },
  timeoutMs: 15_000,
  chainDeadlineMs: 30_000,
  breaker: { ...JUDGE_BREAKER_LIMITS },
});

export interface JudgeSettingsReading {
  settings: JudgeSettings;
  /** What was stored and could not be used. */
  issues: string[];
  /** The chain was made of the older settings of a single judge. */
  migrated: boolean;
  /**
   * Also set when the whole value is no object or the breaker is unknown. `settings.chain` may
   * then look usable, so this flag decides and not the chain.
   */
  chainRejected?: true;
  modelRejected?: true;
  /**
   * Set when the model could be parsed but is not on offer. Text that could not be parsed leaves
   * it out.
   */
  rejectedModel?: SystemSubagentModelRef;
  /** The file itself could not be understood. */
  unreadable?: true;
}

export function normalizeJudgeSettings(raw: unknown, models: ModelPickerOptions): JudgeSettingsReading {
  // The clone is deep and not frozen, so the helpers can write into it without changing the shared
  // defaults.
  const settings = structuredClone(DEFAULT_JUDGE_SETTINGS) as JudgeSettings;
  const reading: JudgeSettingsReading = { settings, issues: [], migrated: false };
  // Nothing stored is no fault: the defaults apply without an issue.
  if (raw === undefined) return reading;
  if (!isRecord(raw)) {
    return { ...reading, issues: ['permissions.judge must be an object; judge disabled'], chainRejected: true };
  }
  // The same array as in the reading, so what is pushed here reaches the caller.
  const { issues } = reading;
  readChain(raw, reading, models);
  // Null counts like an absent field: no model is set, and no issue is raised.
  if (raw.model !== undefined && raw.model !== null) {
    try {
      settings.model = parseJudgeModel(raw.model, models);
    } catch (error) {
      issues.push(`${messageOf(error, 'model invalid')}; permission reviewer unavailable`);
      reading.modelRejected = true;
      if (error instanceof JudgeSettingsError && error.rejectedModel) reading.rejectedModel = error.rejectedModel;
    }
  }
  if (raw.mode === 'active' || raw.mode === 'shadow') settings.mode = raw.mode;
  else if (raw.mode !== undefined)
    issues.push(`mode invalid: '${typeof raw.mode === 'string' ? raw.mode : JSON.stringify(raw.mode)}'`);
  readCategories(raw.categories, reading);
  for (const [field, { min, max }] of [
    ['timeoutMs', JUDGE_TIMEOUT_RANGE],
    ['chainDeadlineMs', JUDGE_DEADLINE_RANGE],
  ] as const) {
    // A value out of range is not clamped. With 500 stored as `timeoutMs`, the default of 15000
    // stays and an issue is added; the text '5000' fares the same, because it is not an integer.
    const value = raw[field];
    if (Number.isInteger(value) && Number(value) >= min && Number(value) <= max) settings[field] = Number(value);
    else if (value !== undefined) issues.push(`${field} must be an integer in [${min}, ${max}]`);
  }
  // The thresholds can be stated but not changed, so nothing is copied from here into the
  // settings.
  if (raw.breaker !== undefined && !isKnownBreaker(raw.breaker)) {
    issues.push('breaker thresholds must be 3 consecutive or 20 total');
    reading.chainRejected = true;
  }
  return reading;
}

function readChain(raw: Record<string, unknown>, reading: JudgeSettingsReading, models: ModelPickerOptions): void {
  const { chain, provider, external } = raw;
  const isLegacy = provider !== undefined || external !== undefined;
  if (chain === undefined && !isLegacy) return;
  try {
    if (chain !== undefined && isLegacy) {
      throw new JudgeSettingsError('set either chain or the legacy provider/external fields, not both');
    }
    // The parser throws before the assignment, so a bad chain leaves the default in place and
    // `migrated` false.
    reading.settings.chain = parseJudgeChain(isLegacy ? legacyChain(provider, external) : chain, models);
    reading.migrated = isLegacy;
  } catch (error) {
    reading.issues.push(`${messageOf(error, 'chain invalid')}; judge disabled`);
    reading.chainRejected = true;
  }
}

/**
 * Builds raw stages for the normal parser, so older settings pass the same checks. 'off' becomes
 * an empty chain, and an `external` block without a provider becomes one stage of provider
 * 'external'.
 */
function legacyChain(provider: unknown, external: unknown): unknown[] {
  if (provider === 'off') return [];
  return [{ provider: provider ?? 'external', ...(external !== undefined && { external }) }];
}

function readCategories(stored: unknown, { settings, issues }: JudgeSettingsReading): void {
  if (stored === undefined) return;
  if (!isRecord(stored)) {
    issues.push('categories must be an object');
    return;
  }
  // Goes through the known names, so a stored name that is not among them is passed over without
  // an issue. `{ read: false, shell: 'no' }` switches read off, keeps shell on and reports shell.
  for (const name of Object.keys(settings.categories).filter((key) => Object.hasOwn(stored, key))) {
    const value = stored[name];
    if (typeof value === 'boolean') settings.categories[name] = value;
    else issues.push(`categories.${name} must be boolean`);
  }
}

/**
 * A missing threshold counts as the fixed one, so an empty object passes.
 */
const isKnownBreaker = (value: unknown) =>
  isRecord(value) &&
  (value.consecutive ?? JUDGE_BREAKER_LIMITS.consecutive) === JUDGE_BREAKER_LIMITS.consecutive &&
  (value.total ?? JUDGE_BREAKER_LIMITS.total) === JUDGE_BREAKER_LIMITS.total;

/**
 * Other errors give the general text, so their wording does not end up among the issues.
 */
const messageOf = (error: unknown, otherwise: string) =>
  error instanceof JudgeSettingsError ? error.message : otherwise;

export function readJudgeSettings(
  models: ModelPickerOptions,
  path: string = defaultSettingsPath(),
): JudgeSettingsReading {
  // Normalizing undefined yields fresh defaults, which the issue and the flag then mark as not
  // read.
  const unreadable = (issue: string): JudgeSettingsReading => ({
    ...normalizeJudgeSettings(undefined, models),
    issues: [issue],
    unreadable: true,
  });
  try {
    const { permissions } = readSettingsDocument(path) ?? {};
    if (permissions !== undefined && !isRecord(permissions)) return unreadable('permissions must be an object');
    return normalizeJudgeSettings(permissions?.judge, models);
  } catch (error) {
    log.warn('Judge settings could not be read: %s', errorMessageOf(error));
    return unreadable('Judge settings file could not be read');
  }
}

export type { JudgeSettings, JudgeStage };
