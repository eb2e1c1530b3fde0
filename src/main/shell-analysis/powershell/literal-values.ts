import { literalRuleWord } from '../../permissions/rules/shell-rule-words.ts';
import type { PowerShellToken } from './tokens.ts';

const known = new WeakMap<PowerShellToken, { value: string | undefined }>();

/** What a token stands for, when nothing in it is left to be found out. */
export function powerShellLiteralValue(token: PowerShellToken): string | undefined {
  let entry = known.get(token);
  if (!entry) {
    entry = { value: valueOf(token) };
    known.set(token, entry);
  }
  return entry.value;
}

function valueOf(token: PowerShellToken): string | undefined {
  if (token.kind === 'group' || token.nested.length > 0 || token.reason !== undefined || token.adjacent)
    return undefined;
  const { raw, text, quoted } = token;
  const value = literalRuleWord(raw, 'powershell');
  if (value !== undefined || quoted || raw.startsWith('@') || !raw.includes('@')) return value;
  // in the middle of a word it means nothing
  return literalRuleWord(raw.replaceAll('@', 'a'), 'powershell') === undefined ? undefined : text;
}

/** A word that may stand for several files, as its pattern. */
export function wildcardPattern(token: PowerShellToken | undefined): string | undefined {
  const isPlain = token?.kind === 'word' && token.nested.length === 0 && token.reason === undefined && !token.adjacent;
  if (!isPlain || !/[*?]/.test(token.text) || /^-|[$`@,;|&<>]/.test(token.text)) return undefined;
  return token.text;
}
