import { errorMessageOf } from '../../../shared/error-message.ts';
import { type HookEventType, supportsMatcher } from './hook-events.ts';

// Which tools (or agents, reasons, ...) a hook is for. Matchers come from files, run in the main process and before each
// call of a tool, so only expressions are taken that cannot run long on a subject of bounded length.

const MAX_CHARS = 256;

export class HookMatcherError extends Error {
  override readonly name = 'HookMatcherError';
}

export type MatcherTest = (subject: string) => boolean;

export function compileHookMatcher(matcher?: string): MatcherTest {
  if (matcher !== undefined && matcher.length > MAX_CHARS) throw new HookMatcherError('matcher exceeds 256 characters');
  const matches = testOf(matcher);
  return (subject) => {
    if (subject.length > MAX_CHARS) throw new HookMatcherError('matcher subject exceeds 256 characters');
    return matches(subject);
  };
}

function testOf(matcher: string | undefined): MatcherTest {
  if (!matcher || matcher === '*') return () => true;
  if (/^[A-Za-z0-9_\- ,|]+$/.test(matcher)) {
    const names = matcher.split(/[|,]/).map((name) => name.trim());
    return (subject) => names.includes(subject);
  }
  validateMatcherRepetition(matcher);
  try {
    const expression = new RegExp(matcher);
    return (subject) => expression.test(subject);
  } catch (error) {
    throw new HookMatcherError(errorMessageOf(error));
  }
}

export function hookMatcherError(matcher?: string): string | undefined {
  try {
    compileHookMatcher(matcher);
    return undefined;
  } catch (error) {
    return errorMessageOf(error);
  }
}

const QUANTIFIER = /[*+?]|\{(\d+)(?:,(\d*))?\}/y;

/** Each repetition multiplies the time by the length of the subject; nested ones have no bound at all. */
export function validateMatcherRepetition(pattern: string): void {
  let inClass = false;
  let depth = 0;
  let choices = 0;
  let hasTopLevelChoice = false;
  let bracket: string | undefined; // the one right before
  let at = 0;
  while (at < pattern.length) {
    const character = pattern[at]!;
    if (character === '\\') {
      if (!inClass && /[1-9k]/.test(pattern[at + 1] ?? '')) {
        throw new HookMatcherError('matcher backreferences are not supported');
      }
      bracket = undefined;
      at += 2;
      continue;
    }
    if (inClass) {
      inClass = character !== ']';
      at += 1;
      continue;
    }
    QUANTIFIER.lastIndex = at;
    const quantifier = bracket === '(' && character === '?' ? null : QUANTIFIER.exec(pattern);
    if (quantifier) {
      if (bracket === ')') throw new HookMatcherError('matcher quantified groups are not supported');
      if (quantifier.slice(1).some((bound) => Number(bound ?? 0) > MAX_CHARS)) {
        throw new HookMatcherError('matcher repetition exceeds subject limit');
      }
      choices += 1;
      at += quantifier[0].length;
      if (pattern[at] === '?') at += 1;
      bracket = undefined;
      continue;
    }
    if (character === '[') inClass = true;
    else if (character === '(') depth += 1;
    else if (character === ')') depth -= 1;
    else if (character === '|' && depth > 0) choices += 1;
    else if (character === '|') hasTopLevelChoice = true;
    bracket = /[()]/.test(character) ? character : undefined;
    at += 1;
  }
  const limit = pattern.startsWith('^') && !hasTopLevelChoice ? 3 : 2;
  if (choices > limit) {
    throw new HookMatcherError(`matcher supports at most ${limit} quantified atoms or grouped alternatives`);
  }
}

export interface EntryMatcher {
  readonly matchesSubject: MatcherTest;
  readonly matcherError?: string;
}

/** A hook whose matcher is broken never runs; what it would have guarded is then refused by its owner's mistake. */
export function compileEntryMatcher(
  type: HookEventType,
  matcher: string | undefined,
  label: string,
  presetError?: string,
): EntryMatcher {
  if (!supportsMatcher(type)) return { matchesSubject: () => true };
  const describe = (message: string) => `${label}: matcher ${JSON.stringify(matcher)}: ${message}`;
  const refused = presetError ?? hookMatcherError(matcher);
  if (refused !== undefined) return { matchesSubject: () => false, matcherError: describe(refused) };
  const matches = compileHookMatcher(matcher);
  return {
    matchesSubject(subject) {
      try {
        return matches(subject);
      } catch (error) {
        throw error instanceof HookMatcherError ? new HookMatcherError(describe(error.message)) : error;
      }
    },
  };
}
