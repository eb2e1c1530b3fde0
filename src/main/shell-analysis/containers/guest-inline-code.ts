// Program text that stands in the words of a command, or comes from where nobody looks.
import { isPythonName } from './guest-runners.ts';

const VERSION_ONLY = new Set(['-V', '--version', '-v', '-h', '--help']);
/**
 * Names for standard input or an open descriptor, whose contents the words do not show.
 */
const OTHER_SOURCE = /^(?:-|\/dev\/(?:stdin|fd\/\d+)|\/proc\/self\/fd\/\d+)$/;

export interface PythonInvocation {
  readonly module?: string;
  readonly moduleArgs: readonly string[];
  readonly inline: boolean;
  readonly script?: string;
}

/**
 * Stops at the first script, `-c`, `-m` or `--`, because the words behind belong to the program.
 * Letters are read one by one: `-Im pip list` gives the module `pip` with `list` as its argument.
 */
export function parsePythonInvocation(words: readonly string[]): PythonInvocation {
  const nothing = { moduleArgs: [], inline: false };
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (word === '--') {
      const script = words[index + 1];
      return { ...nothing, ...(script !== undefined && { script }) };
    }
    if (word === '-' || !word.startsWith('-')) return { ...nothing, script: word };
    if (word.startsWith('--')) continue;
    for (let at = 1; at < word.length; at++) {
      const letter = word[at];
      const rest = word.slice(at + 1);
      if (letter === 'c') return { ...nothing, inline: true };
      if (letter === 'm') {
        const module = rest || words[index + 1];
        // `-mpip list` has the name in the same word, so the arguments start one word earlier than
        // in `-m pip list`.
        const moduleArgs = words.slice(index + (rest ? 1 : 2));
        return { ...nothing, ...(module !== undefined && { module }), moduleArgs };
      }
      if (letter === 'W' || letter === 'X') {
        // Skips the value in `-X dev app.py`; otherwise `dev` would be taken for the script.
        if (!rest) index++;
        break;
      }
    }
  }
  return nothing;
}

const CODE_LETTERS: Readonly<Record<string, string>> = {
  node: 'ep',
  nodejs: 'ep',
  perl: 'eE',
  ruby: 'e',
  php: 'rBRFE',
};

const clusterHas = (word: string, letters: string) =>
  /^-[^-]/.test(word) && letters.split('').some((letter) => word.includes(letter));
const isLong = (word: string, ...names: string[]) => names.some((name) => word === name || word.startsWith(`${name}=`));

const AWK = /^(?:[gmn]?awk)$/;
/**
 * `>` also matches a comparison such as `$1 > 5`, so the answer leans towards yes.
 */
const AWK_ACTION = /\bsystem\s*\(|\||\bgetline\b|>/;

export function hasInlineInterpreterCode(program: string, words: readonly string[]): boolean {
  const isVersionOnly = words.length > 0 && words.every((word) => VERSION_ONLY.has(word));
  if (isPythonName(program)) {
    const { inline, module, script } = parsePythonInvocation(words);
    if (inline || module !== undefined) return inline;
    // With no script Python reads its program from standard input, unless it is only asked for its
    // version or help.
    return !isVersionOnly && (script === undefined || OTHER_SOURCE.test(script));
  }
  // GNU programs accept shortened long options, so `--fi` covers `--filter`, which runs a command.
  if (program === 'split') return words.some((word) => word.startsWith('--fi'));
  if (program === 'make') return words.some((word) => word.startsWith('--ev'));
  if (AWK.test(program)) return words.some((word) => AWK_ACTION.test(word) || OTHER_SOURCE.test(word));
  const letters = Object.hasOwn(CODE_LETTERS, program) ? CODE_LETTERS[program]! : undefined;
  if (letters === undefined) return false;
  if (words.some((word) => clusterHas(word, letters))) return true;
  const isNode = program.startsWith('node');
  // `--import data:...` makes node load code from the word itself.
  if (isNode && words.some((word) => isLong(word, '--eval', '--print') || /data:|:\/\//.test(word))) return true;
  const hasOperand = words.some((word) => !word.startsWith('-'));
  return !isVersionOnly && (!hasOperand || words.some((word) => OTHER_SOURCE.test(word)));
}
