// Recognises a command of PowerShell that surely walks a whole folder. Every file below is then reached, and none named.
import { classifyArchiveTraversal } from './archive-traversal.ts';
import {
  isPowerShellParameterPrefix,
  isPowerShellSwitchEnabled,
  nativeWord,
  type PowerShellElement,
  type PowerShellParameter,
} from './elements.ts';

export const recursiveTraversalMessage = 'recursive shell filesystem traversal is not allowed';

/**
 * Full names in lower case; aliases are not resolved here, so callers have to pass the canonical
 * name.
 */
const recursingCmdlets = new Set(['copy-item', 'get-childitem', 'remove-item']);

/** One word may hold several switches: "/s/e". Behind a colon comes a value. */
function hasSlashSwitch(word: string, starts: string, letters: RegExp, exceptions: readonly string[]): boolean {
  if (word === '' || !starts.includes(word[0]!)) return false;
  for (const each of word.slice(1).split('/')) {
    // `/y/s` is read as `y`, then `s`, and the second one matches. `/exclude:a/s` ends at its
    // colon, because the `/s` behind it belongs to the value.
    const colon = each.indexOf(':');
    const name = (colon < 0 ? each : each.slice(0, colon)).replace(/^-/, '').toLowerCase();
    if (!exceptions.includes(name) && letters.test(name)) return true;
    if (colon >= 0) return false;
  }
  return false;
}

const nativeRecursionSwitches: Readonly<Record<string, (word: string) => boolean>> = {
  robocopy: (word) => /^[/-](?:s|e|mir)$/i.test(word),
  // A single letter anywhere in a name is enough, so longer options that happen to contain s, e or
  // t must be listed as exceptions.
  xcopy: (word) => hasSlashSwitch(word, '/', /[set]/, ['exclude', 'compress', 'sparse', 'noclone']),
  findstr: (word) => hasSlashSwitch(word, '/-', /s/, ['off', 'offline']),
};

/**
 * Behind `--%` PowerShell passes the rest of the line on unparsed. Typographic dashes are accepted
 * here as well.
 */
const STOP_PARSING = /^[-\u2013-\u2015]{2}%/;

export function isDefinitePowerShellRecursion(command: string, words: readonly PowerShellElement[]): boolean {
  // `C:\Windows\System32\robocopy.exe` becomes `robocopy`. The same cut removes a module prefix
  // from a cmdlet.
  const leaf = command
    .slice(Math.max(command.lastIndexOf('/'), command.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.exe$/, '');
  if (classifyArchiveTraversal(leaf, words) === 'definite') return true;
  // An own key is required, or a command called `constructor` would find what every object
  // inherits.
  const recurses = Object.hasOwn(nativeRecursionSwitches, leaf) ? nativeRecursionSwitches[leaf] : undefined;
  if (recurses) {
    const stop = words.findIndex((element) => element.kind === 'literal' && STOP_PARSING.test(element.value));
    const seen = stop < 0 ? words : words.slice(0, stop);
    // An element that has no native word becomes an empty string, which none of the switch tests
    // accepts.
    return seen.some((element) => recurses(nativeWord(element) ?? ''));
  }
  return words.some((element) => element.kind === 'parameter' && isPowerShellRecursionParameter(leaf, element));
}

export function isPowerShellRecursionParameter(cmdlet: string, parameter: PowerShellParameter): boolean {
  if (!recursingCmdlets.has(cmdlet)) return false;
  const isListing = cmdlet === 'get-childitem';
  // A depth implies recursion, so its value is not looked at: `-d 0` counts too.
  if (isListing && isPowerShellParameterPrefix(parameter, 'depth')) return true;
  // `s` is not a prefix of `recurse`, so the short form for listings has to be named separately.
  const isNamed =
    isPowerShellParameterPrefix(parameter, 'recurse') || (isListing && parameter.name.toLowerCase() === 's');
  // The name alone is not enough: `-Recurse:false` turns the switch off.
  return isNamed && isPowerShellSwitchEnabled(parameter);
}
