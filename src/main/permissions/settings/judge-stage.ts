/*
 * Checks judge stages, models and external transports of unknown shape, and returns typed values
 * or throws a `JudgeSettingsError` at the first thing that cannot be used. `parseJudgeChain` gives
 * each entry to `parseJudgeStage`, which passes a model or an external block on to its own parser.
 * Errors from these inner parsers gain the position of the stage on their way out. The picker
 * options are handed down the whole path, because they decide which models count.
 */
import { isAbsolute } from 'node:path';
import { CodedError } from '../../../shared/coded-error.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import type { ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { isSystemSubagentModelRef } from '../../../shared/models/provider-route.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';
import { type JudgeStage, MAX_PERMISSION_JUDGE_STAGES } from '../../../shared/permission-judge-settings.ts';
import { addressClass } from '../network/addresses.ts';

// Who may judge a call: models that the user can pick, and programs or services that the user names.

/** The stored or sent judge settings say something that cannot be used. */
export class JudgeSettingsError extends CodedError {
  /** The model was understood, and is not one to choose. */
  readonly rejectedModel: SystemSubagentModelRef | undefined;

  constructor(message: string, rejectedModel?: SystemSubagentModelRef) {
    super('invalid-judge-settings', message);
    this.name = 'JudgeSettingsError';
    this.rejectedModel = rejectedModel;
  }
}

/**
 * Callers write `return refuse(...)` where the code after it relies on a narrowed type: TypeScript
 * does not treat a bare call of this un-annotated constant as the end of the path.
 */
const refuse = (message: string): never => {
  throw new JudgeSettingsError(message);
};

/**
 * One to 64 characters, the first a letter or digit: 'a.b-1' passes, '-a' does not.
 */
const STAGE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const STAGE_KEYS = ['provider', 'id', 'escalateBelow', 'model', 'external'];
const VARIABLE_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
/**
 * Holds for the command and for the variable names, each counted on its own.
 */
const MAX_WORDS = 64;

export function parseJudgeChain(value: unknown, models: ModelPickerOptions): JudgeStage[] {
  if (!Array.isArray(value)) return refuse('chain must be an array of stages');
  if (value.length > MAX_PERMISSION_JUDGE_STAGES) {
    refuse(`chain allows at most ${MAX_PERMISSION_JUDGE_STAGES} stages`);
  }
  // Stages are parsed before ids are compared, because a missing id is filled in here. Two stages
  // that only say 'builtin-llm' both get that id and are refused as duplicates.
  const stages = value.map((stage, index) => parseJudgeStage(stage, `chain[${index}]`, models));
  // A stage is repeated when its id first occurs at an earlier index. For ids a, b, a the third is
  // at 2 and its first match at 0.
  const repeated = stages.find(({ id }, at) => stages.findIndex((other) => other.id === id) < at);
  if (repeated) refuse(`chain stage id '${repeated.id}' is duplicated`);
  return stages;
}

export function parseJudgeStage(value: unknown, label: string, models: ModelPickerOptions): JudgeStage {
  if (!isRecord(value)) return refuse(`${label} must be an object`);
  // Unknown keys are refused, so a misspelt `escalateBelow` is reported instead of being silently
  // without effect.
  const unknown = Object.keys(value).filter((key) => !STAGE_KEYS.includes(key));
  if (unknown.length > 0) refuse(`${label} has unknown keys: ${unknown.join(', ')}`);
  // The default applies to an absent id alone; a null id fails the check below. The provider is
  // checked first, so a defaulted id is one of the two known names.
  const { provider, id = provider, escalateBelow, model, external } = value;
  if (provider !== 'builtin-llm' && provider !== 'external') {
    return refuse(`${label}.provider must be one of builtin-llm | external`);
  }
  if (typeof id !== 'string' || !STAGE_ID.test(id)) return refuse(`${label}.id invalid: '${String(id)}'`);
  if (escalateBelow !== undefined && !isShare(escalateBelow)) {
    return refuse(`${label}.escalateBelow must be a number in [0, 1]`);
  }
  if (provider === 'builtin-llm') {
    if (external !== undefined) refuse(`${label}.external applies to provider 'external' only`);
    if (escalateBelow !== undefined) {
      refuse(`${label} (stage '${id}').escalateBelow is not supported by builtin-llm (it reports no confidence)`);
    }
    // The stage is returned without a model key, so null and absent look the same to its users.
    if (model === undefined || model === null) return { provider, id };
    return { provider, id, model: within(`${label}.`, () => parseJudgeModel(model, models)) };
  }
  if (model !== undefined) refuse(`${label}.model applies to provider 'builtin-llm' only`);
  return {
    provider,
    id,
    ...(escalateBelow !== undefined && { escalateBelow }),
    external: within(`${label}: `, () => parseExternalTransport(external)),
  };
}

/**
 * 0 and 1 are included. NaN fails, since both comparisons are false for it.
 */
const isShare = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 1;

/**
 * Puts the position in front of the message and keeps the rejected model, which a plain new error
 * would lose. With the prefix 'chain[0].' a message that starts with 'model' reads as
 * 'chain[0].model'. Other errors pass unchanged.
 */
function within<T>(prefix: string, parse: () => T): T {
  try {
    return parse();
  } catch (error) {
    if (error instanceof JudgeSettingsError) {
      throw new JudgeSettingsError(prefix + error.message, error.rejectedModel);
    }
    throw error;
  }
}

export function parseExternalTransport(value: unknown): NonNullable<JudgeStage['external']> {
  if (!isRecord(value)) return refuse("provider 'external' requires an external { command | url } block");
  const { command, url, env } = value;
  // The two tests are equal when both fields are absent or both are present, and either case is
  // refused.
  if ((command === undefined) === (url === undefined)) {
    return refuse('external must set exactly one of command or url');
  }
  if (command === undefined) {
    if (env !== undefined) refuse('external.env applies to the command transport only');
    return { url: validateExternalUrl(url) };
  }
  // A word list may be empty, which suits `env`, but a command needs at least its program.
  if (!isWordList(command) || command.length === 0) {
    return refuse('external.command must be a list of non-empty strings');
  }
  // Found by its name alone, it could be another program tomorrow.
  if (!isAbsolute(command[0]!)) refuse('external.command must begin with the absolute path of a program');
  if (env === undefined) return { command: [...command] };
  if (!isWordList(env) || !env.every((name) => VARIABLE_NAME.test(name))) {
    return refuse('external.env must be a list of environment variable names');
  }
  // The names of variables are stored, not their values. Both lists are copied, so later changes
  // to the input do not reach the stage.
  return { command: [...command], env: [...env] };
}

const isWordList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length <= MAX_WORDS &&
  value.every((word) => typeof word === 'string' && word !== '' && !word.includes('\0'));

export function validateExternalUrl(value: unknown): string {
  if (typeof value !== 'string' || value === '') return refuse('external.url must be a non-empty string');
  // `URL.parse` returns null for bad text instead of throwing.
  const url = URL.parse(value);
  if (!url) return refuse('external.url is not a valid URL');
  if (url.username || url.password) refuse('external.url must not embed credentials');
  const { protocol, hostname } = url;
  // The parser has already put a web host name into lower case, so 'LOCALHOST' matches too.
  const isLoopback = hostname === 'localhost' || addressClass(hostname) === 'this-computer';
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopback)) {
    refuse('external.url must be https, or http on a loopback host');
  }
  // The text is returned as it was given, not in the parser's normalized form.
  return value;
}

/**
 * Takes a reference object that has a route, or text. An object without a route goes to the text
 * parser and is refused there. The model must also be offered for that very vendor and route.
 */
export function parseJudgeModel(value: unknown, models: ModelPickerOptions): SystemSubagentModelRef {
  const ref = isSystemSubagentModelRef(value) && value.route ? value : parseModelText(value);
  const { vendor, model, route } = ref;
  if (!models.optionsFor(vendor, route).includes(model)) {
    const message = `model '${model}' is not offered for provider '${vendor}' by the model picker`;
    // The reference travels with the error, so a caller can still tell which model was meant.
    throw new JudgeSettingsError(message, ref);
  }
  return ref;
}

function parseModelText(value: unknown): SystemSubagentModelRef {
  if (typeof value !== 'string' || value === '') return refuse("model must be a '<provider>/<model>' string");
  const slash = value.indexOf('/');
  // Covers no slash (-1), an empty provider (0) and an empty model. The first slash divides, so
  // for 'a/b/c' the provider is 'a' and the model 'b/c'.
  if (slash <= 0 || value.endsWith('/')) return refuse(`model '${value}' must be '<provider>/<model>'`);
  const vendor = value.slice(0, slash);
  if (!isLLMVendor(vendor)) return refuse(`model provider '${vendor}' is not a configured LLM provider`);
  return { vendor, model: value.slice(slash + 1) };
}
