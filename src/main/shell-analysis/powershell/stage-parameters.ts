// Which value belongs to which parameter of a command.
import { canonicalPowerShellName, powerShellCommandEntry } from './catalogue.ts';
import { powerShellLiteralValue, wildcardPattern } from './literal-values.ts';
import { plainSigns, type PowerShellStage } from './stage.ts';
import type { PowerShellToken, PowerShellWord } from './tokens.ts';

export interface BoundValue {
  readonly value: string;
  /** Not known before the command runs; the value is its text. */
  readonly dynamic: boolean;
}

/**
 * The marks are not independent: an ambiguous name also sets `unproven`. A splat sets just its own
 * mark, so whoever needs certainty must look at `splat` as well.
 */
export interface StageParameters {
  readonly named: ReadonlyMap<string, readonly BoundValue[]>;
  readonly positional: readonly BoundValue[];
  /** Not every word could be placed for sure. */
  readonly unproven: boolean;
  readonly ambiguous: boolean;
  readonly splat: boolean;
}

type Environment = Readonly<Record<string, string | undefined>>;

/**
 * Windows does not tell the case of variable names apart, other systems do.
 */
const variableOf = (environment: Environment, name: string) => {
  const found = Object.keys(environment).find((key) =>
    process.platform === 'win32' ? key.toLowerCase() === name.toLowerCase() : key === name,
  );
  return found === undefined ? undefined : environment[found];
};

/**
 * The plain form must end at a slash or at the end of the text: `$env:HOME/a` matches,
 * `$env:HOME.txt` does not and stays unknown. The braced form may stand anywhere.
 */
const REFERENCE = /\$\{env:([^}]+)\}|\$env:(\w+)(?=[/\\]|$)/gi;

/**
 * Gives a known value, or the raw text marked as dynamic. A group has no text that could stand for
 * it, so it gives nothing.
 */
export function bindTokenValue(token: PowerShellToken, environment: Environment = {}): BoundValue | undefined {
  if (token.kind === 'group') return undefined;
  const { raw } = token;
  const open: BoundValue = { value: raw, dynamic: true };
  // Typographic quotes are quotes to PowerShell, so the word may read differently from its
  // characters. Inside plain single quotes they are ordinary text.
  if (!raw.startsWith("'") && /[\u2018-\u201e]/.test(raw)) return open;
  const known = powerShellLiteralValue(token) ?? wildcardPattern(token);
  if (known !== undefined) return { value: known, dynamic: false };
  if (token.nested.length > 0 || token.reason !== undefined || !raw.includes('$')) return open;
  let isKnown = true;
  // A `$` inside a variable's value is set aside as a null character, so that any `$` left
  // afterwards is a reference nobody resolved. With HOME as `/h$1`, `$env:HOME/a` passes through
  // `/h\0001/a` and ends as `/h$1/a`. A value that already holds a null character would come back
  // changed, so it counts as unknown.
  const value = token.text.replace(REFERENCE, (_, braced?: string, plain?: string) => {
    const found = variableOf(environment, braced ?? plain ?? '');
    isKnown &&= found !== undefined && !found.includes('\0');
    return found?.replaceAll('$', '\0') ?? '';
  });
  return isKnown && !value.includes('$') ? { value: value.replaceAll('\0', '$'), dynamic: false } : open;
}

/** The parameter that a word names, with "?" behind a switch; nothing when it could be several. */
function parameterNamed(cmdlet: string, given: string): string | undefined {
  const parameters = powerShellCommandEntry(cmdlet)?.parameters ?? [];
  // A full name wins even when it is also the beginning of a longer one. The marks at the end of
  // catalogue names are no part of the comparison.
  const exact = parameters.find((each) => each.replace(/[?*]$/, '') === given);
  if (exact) return exact;
  if (cmdlet === 'get-childitem' && given === 's') return 'recurse?';
  const candidates = parameters.filter((each) => each.startsWith(given));
  return candidates.length === 1 ? candidates[0] : undefined;
}

/**
 * Walks over the words once, from left to right. A word that names a parameter may take the next
 * word with it; what nobody takes is positional. Values keep their order within each list.
 */
export function bindStageParameters(stage: PowerShellStage, environment?: Environment): StageParameters {
  const cmdlet = canonicalPowerShellName(stage.name);
  const named = new Map<string, BoundValue[]>();
  const positional: BoundValue[] = [];
  const state = { unproven: false, ambiguous: false, splat: false };
  const { tokens } = stage.command;
  // A parameter at the end of the command has no next token, and a group has no value. Both make
  // the binding unproven and add nothing.
  const place = (token: PowerShellToken | undefined) => {
    const value = token && bindTokenValue(token, environment);
    if (!value || value.dynamic) state.unproven = true;
    return value;
  };
  for (let index = 1; index < tokens.length; index++) {
    const token = tokens[index]!;
    const isSplat = token.kind === 'word' && !token.quoted && /^@[A-Za-z_]\w*$/.test(token.raw);
    if (isSplat) {
      state.splat = true;
      continue;
    }
    const parameter = parameterWord(token);
    if (!parameter) {
      const value = place(token);
      if (value) positional.push(value);
      continue;
    }
    const { name, attached } = parameter;
    const found = parameterNamed(cmdlet, name);
    if (found === undefined) {
      state.unproven = state.ambiguous = true;
      // The value behind the colon is kept as unknown, so that it is not lost from the result. A
      // value in the next word needs no such care, since the next round places it.
      if (attached !== undefined) positional.push({ value: attached, dynamic: true });
      continue;
    }
    // A switch takes no word with it, so the next one stays positional. A value behind its colon
    // is not recorded.
    if (found.endsWith('?')) continue;
    const key = found.replace(/\*$/, '');
    // Moving the index on consumes the value, even if it looks like a parameter itself; otherwise
    // it would be placed twice. An attached value is judged as a copy of its token with the name
    // cut off.
    const value =
      attached === undefined
        ? place(tokens[++index])
        : place({ ...(token as PowerShellWord), raw: attached, text: attached });
    // A parameter given twice keeps both values.
    if (value) named.set(key, [...(named.get(key) ?? []), value]);
  }
  return { named, positional, ...state };
}

function parameterWord(token: PowerShellToken): { name: string; attached: string | undefined } | undefined {
  if (token.kind === 'group' || /^['"]/.test(token.raw)) return undefined;
  // The name must begin with a letter, so `-1` is a value. `-Path:` with nothing behind the colon
  // has no attached value and takes the next word.
  const [, name, attached] = /^-([A-Za-z]\w*)(?::([^]*))?$/.exec(plainSigns(token.text)) ?? [];
  return name === undefined ? undefined : { name: name.toLowerCase(), attached: attached || undefined };
}
