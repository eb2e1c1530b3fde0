/*
 * Turns the text after a subcommand of /permission, or after /allow, into a typed command, or into
 * a SlashParseError where it does not fit. Folder and rule commands are split by
 * tokenizePermissionArgs, which understands quotes; reviewer, audit, mode and hooks commands are
 * split at whitespace alone. The parsers check from left to right for the most part and return the
 * first fault found. Whether a folder may be opened or a reviewer value exists is decided later,
 * where the command is carried out.
 */
import { PERMISSION_MODES, isPermissionMode, type PermissionMode } from '../../../shared/permission-vocabulary.ts';

// The grammar of "/permission ..." and "/allow ...". The settings send the same texts.

export interface SlashParseError {
  readonly ok: false;
  readonly error: string;
}

export interface PermissionDirCommand {
  readonly verb: 'allow' | 'deny' | 'list';
  /** Empty for a list. */
  readonly path: string;
  /** For this conversation alone. */
  readonly session: boolean;
  readonly acknowledgeWarnings: boolean;
}

export interface PermissionReviewerCommand {
  readonly verb: 'show' | 'mode' | 'fallback';
  /**
   * Empty for 'show'. For the other verbs it is the word as typed, not yet compared with the known
   * values.
   */
  readonly value: string;
}

export interface PermissionAuditCommand {
  readonly verb: 'show' | 'verify';
  /**
   * Also set for 'verify', where it keeps the default and has no effect.
   */
  readonly last: number;
}

export interface PermissionModeSlash {
  readonly verb: 'mode';
  readonly mode: PermissionMode;
  readonly durable: boolean;
}

/**
 * The union ties action and pattern to add and remove, so code must check sub before it can read
 * them.
 */
export type PermissionRulesCommand =
  | { readonly verb: 'rules'; readonly sub: 'list' }
  | {
      readonly verb: 'rules';
      readonly sub: 'add' | 'remove';
      readonly action: 'allow' | 'deny';
      readonly pattern: string;
    };

export type PermissionHooksCommand =
  | { readonly verb: 'hooks'; readonly sub: 'list' }
  | { readonly verb: 'hooks'; readonly sub: 'accept' | 'disable' | 'reject'; readonly name: string };

export interface PermissionAllowCommand {
  readonly verb: 'allow';
  readonly sentence: string;
}

const DEFAULT_ROWS = 50;
/**
 * A larger number is lowered and not refused: --last=5000 gives 1000.
 */
const MAX_ROWS = 1_000;

const fail = (error: string): SlashParseError => ({ ok: false, error });
/**
 * Splitting leaves empty strings at leading or trailing spaces, and for an empty text. Dropping
 * them makes a missing word undefined, which the parsers test for.
 */
const wordsOf = (text: string): string[] => text.split(/\s+/).filter(Boolean);
/**
 * A missing word is simply not in the list, so callers can pass undefined, and a match narrows the
 * word to the listed literals.
 */
const isOneOf = <T extends string>(known: readonly T[], word: string | undefined): word is T =>
  known.some((each) => each === word);

/** A path with spaces stands in quotes. Only there, and only between double ones, a backslash escapes. */
export function tokenizePermissionArgs(text: string): { ok: true; tokens: string[] } | SlashParseError {
  const tokens: string[] = [];
  // Quotes do not end a word, they only protect what is inside: a"b c"d becomes the single token
  // ab cd.
  let token = '';
  // Holds the character that opened the quote, so the other kind can stand inside as ordinary
  // text.
  let quote: string | undefined;
  let isEscaped = false;
  for (const character of text) {
    // Tested first, so that an escaped quote is added to the word and does not close it: "a\"b"
    // gives a"b.
    if (isEscaped) {
      token += character;
      isEscaped = false;
    } else if (quote === '"' && character === '\\') isEscaped = true;
    else if (quote !== undefined) {
      if (character === quote) quote = undefined;
      else token += character;
    } else if (character === '"' || character === "'") quote = character;
    else if (/\s/.test(character)) {
      // Runs of spaces add no tokens. An empty pair of quotes adds none either, so dir allow "" is
      // refused for its missing path.
      if (token !== '') tokens.push(token);
      token = '';
    } else token += character;
  }
  // A text ending in a backslash leaves the quote open as well, so the more exact error has to be
  // tested first.
  if (isEscaped) return fail('unterminated escape in quoted argument');
  if (quote !== undefined) return fail('unterminated quoted argument');
  // The last word has no space after it to push it, so it is added here.
  return { ok: true, tokens: token === '' ? tokens : [...tokens, token] };
}

export function parsePermissionDirCommand(text: string): PermissionDirCommand | SlashParseError {
  const tokenized = tokenizePermissionArgs(text);
  if (!tokenized.ok) return tokenized;
  const [verb, ...rest] = tokenized.tokens;
  if (verb === undefined) {
    return fail('missing subcommand — usage: /permission dir <allow|deny|list> [path] [--session]');
  }
  if (!isOneOf(['allow', 'deny', 'list'], verb)) {
    return fail(`unknown subcommand '${verb}' — expected allow|deny|list`);
  }
  if (verb === 'list') {
    if (rest.length > 0) return fail('list takes no extra arguments');
    return { verb, path: '', session: false, acknowledgeWarnings: false };
  }
  // The flags may stand before or after the path, since they are searched for in all words after
  // the verb.
  const session = rest.includes('--session');
  const acknowledgeWarnings = rest.includes('--ack-warnings');
  // What is left must be exactly one path. An unquoted path with a space, such as /my folder,
  // leaves two words and is refused with "got 2".
  const [path, ...others] = rest.filter((word) => word !== '--session' && word !== '--ack-warnings');
  if (path === undefined) return fail(`${verb} requires a path argument`);
  if (others.length > 0) return fail(`${verb} takes a single path (got ${others.length + 1})`);
  if (verb === 'deny' && session) return fail('--session is not valid for deny');
  if (verb === 'deny' && acknowledgeWarnings) return fail('--ack-warnings is not valid for deny');
  return { verb, path, session, acknowledgeWarnings };
}

export function parsePermissionReviewerCommand(text: string): PermissionReviewerCommand | SlashParseError {
  const [verb, value, ...others] = wordsOf(text);
  if (verb === undefined) {
    return fail('missing subcommand — usage: /permission reviewer <show|mode|fallback> [value]');
  }
  if (!isOneOf(['show', 'mode', 'fallback'], verb)) {
    return fail(`unknown subcommand '${verb}' — expected show|mode|fallback`);
  }
  if (verb === 'show') return value === undefined ? { verb, value: '' } : fail('show takes no extra arguments');
  if (value === undefined) return fail(`${verb} requires a value argument`);
  return others.length > 0 ? fail(`${verb} takes a single value (got ${others.length + 1})`) : { verb, value };
}

export function parsePermissionAuditCommand(text: string): PermissionAuditCommand | SlashParseError {
  const [verb, ...flags] = wordsOf(text);
  if (verb === undefined) return fail('missing subcommand — usage: /permission audit <show|verify> [--last=N]');
  if (!isOneOf(['show', 'verify'], verb)) return fail(`unknown subcommand '${verb}' — expected show|verify`);
  let last = DEFAULT_ROWS;
  for (const flag of flags) {
    // Only digits match, so --last=-5 is reported as an unknown flag, while --last=0 gets the
    // error about a positive integer.
    const digits = /^--last=(\d+)$/.exec(flag)?.[1];
    if (digits === undefined) return fail(`unknown flag '${flag}'`);
    if (Number(digits) < 1) return fail(`--last must be a positive integer (got ${digits})`);
    // If the flag is repeated, the later one wins.
    last = Math.min(Number(digits), MAX_ROWS);
  }
  // Checked after the loop, so a malformed flag is reported as such even for 'verify'.
  return verb === 'verify' && flags.length > 0 ? fail("--last is only valid for 'show'") : { verb, last };
}

export function parsePermissionModeCommand(text: string): PermissionModeSlash | SlashParseError {
  const [mode, ...flags] = wordsOf(text);
  const modes = PERMISSION_MODES.join('|');
  if (mode === undefined) return fail(`missing mode — usage: /permission mode <${modes}> [--durable]`);
  if (!isPermissionMode(mode)) return fail(`invalid mode '${mode}' — expected ${modes}`);
  const others = flags.filter((flag) => flag !== '--durable');
  if (others.length > 0) return fail(`unknown extra argument(s): ${others.join(', ')}`);
  // Any other flag was refused above, so one left over can only be --durable, and repeating it
  // changes nothing.
  return { verb: 'mode', mode, durable: flags.length > 0 };
}

export function parsePermissionRulesCommand(text: string): PermissionRulesCommand | SlashParseError {
  const tokenized = tokenizePermissionArgs(text);
  if (!tokenized.ok) return tokenized;
  const [sub, action, pattern, ...others] = tokenized.tokens;
  // A list with further words does not match here and falls through to the usage text below.
  if (sub === 'list' && action === undefined) return { verb: 'rules', sub };
  if (!isOneOf(['add', 'remove'], sub)) {
    return fail('usage: /permission rules <list|add|remove> [allow|deny] [pattern]');
  }
  if (!isOneOf(['allow', 'deny'], action)) return fail(`${sub} requires action allow|deny`);
  if (pattern === undefined) return fail(`${sub} requires a pattern`);
  // A pattern with spaces needs quotes: add allow a b has one word too many.
  return others.length > 0 ? fail(`${sub} takes a single pattern`) : { verb: 'rules', sub, action, pattern };
}

export function parsePermissionHooksCommand(text: string): PermissionHooksCommand | SlashParseError {
  const [sub, name, ...others] = wordsOf(text);
  if (sub === undefined) return fail('usage: /permission hooks <list|accept|disable|reject> [name]');
  if (sub === 'list') return name === undefined ? { verb: 'hooks', sub } : fail('list takes no extra arguments');
  if (!isOneOf(['accept', 'disable', 'reject'], sub)) {
    return fail(`unknown subcommand '${sub}' — expected list|accept|disable|reject`);
  }
  // Names are split at whitespace without regard to quotes, so a hook name containing a space is
  // refused here.
  return name === undefined || others.length > 0 ? fail(`${sub} requires a hook name`) : { verb: 'hooks', sub, name };
}

export function parsePermissionAllowCommand(text: string): PermissionAllowCommand | SlashParseError {
  // The sentence is kept whole apart from its outer spaces; quotes and dashes in it have no
  // special meaning.
  const sentence = text.trim();
  return sentence === ''
    ? fail('missing sentence — usage: /allow <what you want to permit>')
    : { verb: 'allow', sentence };
}
