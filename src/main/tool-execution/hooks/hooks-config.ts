/*
 * Turns an untyped hooks document into a flat list of entries, with warnings and errors beside it.
 * It goes from events to groups to handlers, and each level skips what it can't use, so one bad
 * part doesn't cost the others. All readers add to one shared result. Warnings mark parts that
 * were ignored or replaced by a default, errors mark rejected handlers and matchers.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { namesLocalScript, splitCommandText, type AcceptedFile } from './hook-command.ts';
import { HOOK_EVENTS, type HookEventType, isHookEventName, supportsMatcher } from './hook-events.ts';
import { hookMatcherError } from './matcher.ts';

// The document in which hooks are declared as commands: the user's own, and one for each plugin that brings hooks.

/** The default, and the most that a hook may take. */
export const HOOK_TIMEOUT_MS = 60_000;

export interface HookConfigEntry {
  /**
   * Built from positions, such as `PreToolUse#0.1` for the second handler of the first group, so
   * reordering the document changes it.
   */
  readonly id: string;
  readonly event: HookEventType;
  readonly matcher?: string;
  /**
   * An entry without `matcher` stands for every tool. This field keeps one whose matcher was no
   * string from looking the same.
   */
  readonly matcherError?: string;
  readonly command: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  readonly timeoutMs: number;
  readonly source: 'config';
  /**
   * The parser sets neither this nor `files`; both are added when the document is read from disk.
   */
  readonly configPath?: string;
  /** The scripts of the command, as they were when the document was read. */
  readonly files?: readonly AcceptedFile[];
}

export interface ParsedHooksConfig {
  readonly entries: HookConfigEntry[];
  readonly warnings: string[];
  readonly errors: string[];
}

export interface HooksConfigOptions {
  /** The document is part of a plugin: its handlers may set variables. */
  readonly bundled?: boolean;
}

export function parseHooksConfig(document: unknown, options: HooksConfigOptions = {}): ParsedHooksConfig {
  const result: ParsedHooksConfig = { entries: [], warnings: [], errors: [] };
  const ignore = (what: string) => void result.warnings.push(`hooks.json: ${what} — ignored`);
  // A document that is absent or JSON `null` is simply empty and gives no warning.
  if (document === null || document === undefined) return result;
  if (!isRecord(document)) ignore('top-level value is not an object');
  else if ('hooks' in document && !isRecord(document['hooks'])) ignore('"hooks" is not an object');
  else {
    // A missing `hooks` key counts as an empty object, so the loop doesn't run.
    for (const [name, groups] of Object.entries((document['hooks'] ?? {}) as object)) {
      if (!isHookEventName(name)) result.warnings.push(`hooks.json: unknown event "${name}" — entry ignored`);
      else if (!Array.isArray(groups)) ignore(`event "${name}" value is not an array`);
      else for (const [index, group] of groups.entries()) readGroup(result, name, index, group, options);
    }
  }
  return result;
}

function readGroup(
  result: ParsedHooksConfig,
  name: keyof typeof HOOK_EVENTS,
  index: number,
  group: unknown,
  options: HooksConfigOptions,
): void {
  const place = `hooks.json: ${name}[${index}]`;
  if (!isRecord(group)) return void result.warnings.push(`${place} is not an object — ignored`);
  const event = HOOK_EVENTS[name];
  // Read once for the group, before its handlers, so a bad matcher is reported once however many
  // handlers share it.
  const matcher = readMatcher(result, event, place, group['matcher']);
  const handlers: unknown = group['hooks'];
  if (!Array.isArray(handlers)) return void result.warnings.push(`${place}.hooks is not an array — ignored`);
  for (const [at, handler] of handlers.entries()) {
    const id = `${name}#${index}.${at}`;
    // A string is the reason for a rejection, an object holds the fields of the entry.
    const read = readHandler(handler, options);
    if (typeof read === 'string') {
      result.errors.push(`hooks.json: ${id} ${read}`);
      // `at` has counted the rejected handler too, so the ids of those after it don't shift.
      continue;
    }
    // The cast holds because `readHandler` has already rejected anything but a record. A rejected
    // handler gets no warning about its timeout.
    const timeoutMs = readTimeout(result, id, (handler as Record<string, unknown>)['timeoutMs']);
    result.entries.push({ id, event, ...matcher, ...read, timeoutMs, source: 'config' });
  }
}

function readMatcher(
  { warnings, errors }: ParsedHooksConfig,
  event: HookEventType,
  place: string,
  given: unknown,
): Pick<HookConfigEntry, 'matcher' | 'matcherError'> {
  if (given === undefined) return {};
  if (!supportsMatcher(event)) {
    warnings.push(`${place}.matcher ${JSON.stringify(given)} ignored: event has no matcher support`);
    // The entry stays and applies to the event as a whole; just the matcher is dropped.
    return {};
  }
  if (typeof given !== 'string') {
    const matcherError = `matcher ${JSON.stringify(given)} is not a string`;
    errors.push(`${place}.${matcherError}`);
    return { matcherError };
  }
  const matcher = given.trim();
  // Checked after trimming, so ` * ` also means no restriction.
  if (matcher === '' || matcher === '*') return {};
  const matcherError = hookMatcherError(matcher);
  if (matcherError === undefined) return { matcher };
  const json = JSON.stringify(matcher);
  errors.push(`${place}.matcher ${json} is not a valid regular expression (${matcherError}) — rejected`);
  // The broken text is returned with its error, so the entry survives and can be told from one
  // without a matcher.
  return { matcher, matcherError };
}

/** Answers why it is rejected, if it is. */
function readHandler(
  handler: unknown,
  { bundled }: HooksConfigOptions,
): Pick<HookConfigEntry, 'command' | 'env'> | string {
  if (!isRecord(handler)) return 'handler is not an object — rejected';
  const { type, command: given, env } = handler;
  if (type !== 'command') return `handler.type must be "command" (got ${JSON.stringify(type)}) — rejected`;
  const command = readCommand(given);
  if (!command) return 'handler.command must be a non-empty string or string[] — rejected';
  // Trust is tied to the content of scripts. `node ./check.js` names a file that can be hashed,
  // `curl x` doesn't.
  if (!namesLocalScript(command)) {
    const words = command.join(' ');
    return `command "${words}" is a PATH-binary with no local script argument — rejected (no stable hash anchor for the trust lockfile)`;
  }
  // Outside a plugin `env` is dropped without a warning and the handler is kept.
  if (!bundled || env === undefined) return { command };
  return isAllowedEnvironment(env) ? { command, env } : 'handler.env has an invalid or reserved value — rejected';
}

function readCommand(given: unknown): string[] | undefined {
  // An unclosed quote makes the splitter answer `undefined`, which then fails the array test.
  // Words given as an array are taken as they are.
  const words = typeof given === 'string' ? splitCommandText(given) : given;
  const isUsable = Array.isArray(words) && words.every((word) => typeof word === 'string' && !word.includes('\0'));
  // The first word must not be blank, since it is the program; later words may be empty, as `""`
  // is a valid argument.
  return isUsable && words[0]?.trim() ? (words as string[]) : undefined;
}

/**
 * Anchored at both ends: `PATH` is refused but `PATHS` is not, while `QOR_HOOK_` and `SANDBOX_`
 * reserve every name that begins with them.
 */
const RESERVED_VARIABLE = /^(?:QOR_HOOK_.*|SANDBOX_.*|PLUGIN_ROOT|PLUGIN_DATA|HOME|PATH)$/;

/**
 * Refuses control characters below the space, tab and newline included, and DEL; `b\n` fails,
 * letters beyond ASCII pass.
 */
const isPrintable = (value: string) => Array.from(value).every((character) => character >= ' ' && character !== '\x7f');

const isAllowedEnvironment = (env: unknown): env is Record<string, string> =>
  isRecord(env) &&
  Object.entries(env).every(
    ([name, value]) =>
      /^[A-Za-z_]\w*$/.test(name) && !RESERVED_VARIABLE.test(name) && typeof value === 'string' && isPrintable(value),
  );

/**
 * A bad value never rejects the handler. Missing gives 60000 silently, 0, 1.5 or `"500"` give
 * 60000 with a warning, and 250 stays 250.
 */
function readTimeout({ warnings }: ParsedHooksConfig, id: string, given: unknown): number {
  if (given === undefined) return HOOK_TIMEOUT_MS;
  const fallBack = (what: string) => {
    warnings.push(`hooks.json: ${id} handler.timeoutMs ${what} — defaulting to ${HOOK_TIMEOUT_MS}ms`);
    return HOOK_TIMEOUT_MS;
  };
  if (typeof given !== 'number' || !Number.isFinite(given)) return fallBack('is not a finite number');
  if (given <= 0 || !Number.isInteger(given)) return fallBack('must be a positive integer');
  // Too large a value is cut to the maximum without a warning, so 1e9 becomes 60000.
  return Math.min(given, HOOK_TIMEOUT_MS);
}
