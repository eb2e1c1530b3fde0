import { RuleSpecifierError } from './rule-specifier-error.ts';

// The words of a rule about commands. They stand for themselves: whatever a shell would make something else of is no word
// of a rule, so that nobody allows more than they read.

export type RuleDialect = 'bash' | 'powershell';

export interface ShellRuleWords {
  /** As written, with their quotes. */
  readonly tokens: readonly string[];
  /** Any further arguments may follow. */
  readonly wildcard: boolean;
}

const SYNTAX: Readonly<Record<RuleDialect, RegExp>> = {
  bash: /[\s;&|<>()$`'"\\*?[\]{}#~!]/,
  powershell: /[\s;&|<>(){}$@`'",#*?[\]~\u2018-\u201e]/,
};
const EXPANDED_IN_QUOTES: Readonly<Record<RuleDialect, RegExp>> = { bash: /[$`\\]/, powershell: /[$`]/ };
const DIALECT_NAMES: Readonly<Record<RuleDialect, string>> = { bash: 'shell', powershell: 'PowerShell' };

/** Follows the quotes of a text: which one is open behind each character. */
export function quoteAfter(open: string | undefined, character: string): string | undefined {
  if (open === undefined) return character === "'" || character === '"' ? character : undefined;
  return character === open ? undefined : open;
}

export function shellRuleWords(rule: string, body: string, dialect: RuleDialect): ShellRuleWords {
  const refuse = (reason: string) => new RuleSpecifierError(rule, reason);
  if (body === '') throw refuse('empty command');
  const tokens = splitWords(body);
  if (!tokens) throw refuse('tokens must be separated by single spaces');
  const wildcard = tokens.at(-1) === '*';
  if (wildcard) tokens.pop();
  if (tokens.length === 0) throw refuse('a bare * is not a command');
  if (tokens.some((token) => literalRuleWord(token, dialect) === undefined)) {
    const syntax = DIALECT_NAMES[dialect];
    throw refuse(`argument contains ${syntax} syntax or a wildcard; arguments must be literal`);
  }
  return { tokens, wildcard };
}

function splitWords(body: string): string[] | undefined {
  const tokens: string[] = [];
  let start = 0;
  let quote: string | undefined;
  for (let at = 0; at <= body.length; at++) {
    const character = body[at];
    if (character === undefined || (quote === undefined && character === ' ')) {
      if (at === start) return undefined;
      tokens.push(body.slice(start, at));
      start = at + 1;
      continue;
    }
    if (quote === undefined && /[\t\r\n]/.test(character)) return undefined;
    quote = quoteAfter(quote, character);
  }
  return tokens;
}

/** What a word stands for, without its quotes; nothing when a shell would read more in it. */
export function literalRuleWord(word: string, dialect: RuleDialect): string | undefined {
  if (word === '' || word.includes('\0')) return undefined;
  let text = '';
  let quote: string | undefined;
  for (let at = 0; at < word.length; at++) {
    const character = word[at]!;
    const next = quoteAfter(quote, character);
    if (next === quote) {
      const refused = quote === undefined ? SYNTAX[dialect] : quote === '"' ? EXPANDED_IN_QUOTES[dialect] : undefined;
      if (refused?.test(character)) return undefined;
      text += character;
    } else if (next === undefined && dialect === 'powershell' && word[at + 1] === quote) {
      return undefined; // doubled, it would stand for itself
    }
    quote = next;
  }
  return quote === undefined ? text : undefined;
}
