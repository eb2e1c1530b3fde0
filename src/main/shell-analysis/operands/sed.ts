/*
 * Turns the words of a sed call into the files, shell commands and run-time execution that its
 * scripts bring with them. readSedArguments sorts the words into scripts, script files and the
 * rest. sedOperandSlots then hands each script text to scanSedScript and records the findings
 * under the index of the word that held the script. Input files are not listed: they are the words
 * whose index is missing from nonPathIndices.
 */
import type { OperandSlots } from '../contracts.ts';
import { readOptionValue } from '../programs/leading-options.ts';
import { scanSedScript } from './sed-script.ts';
import { fullLongOption, noFindings } from './slots.ts';

const SCRIPT_FILES = new Set(['-f', '--file']);
const DATA_VALUES = new Set(['-l', '--line-length']);
const VALUES = new Set(['-e', '--expression', ...SCRIPT_FILES, ...DATA_VALUES]);
/**
 * Flags stand here too, because fullLongOption expands a prefix only when a single name fits:
 * "--s" fits several and stays as written.
 */
const LONG_OPTIONS = [
  ...VALUES,
  ...'--quiet --silent --debug --follow-symlinks --in-place --null-data --posix --regexp-extended'.split(' '),
  ...'--separate --sandbox --unbuffered --zero-terminated --binary --help --version'.split(' '),
];

const dynamicScript = (script: string) =>
  `Dynamic path: \`sed\` script \`${script}\` executes text that only exists while sed runs (\`s///e\`, or \`e\` with no ` +
  'command, run the pattern space), so the paths it uses cannot be checked beforehand. Put the command in the shell ' +
  'call itself instead.';

export interface SedArguments {
  scripts: { text: string; index: number }[];
  scriptFiles: { path: string; index: number }[];
  /** Options with their values, and the scripts. */
  nonPathIndices: Set<number>;
  inPlace: boolean;
}

/** "-i" takes its suffix in the same word: letters behind it are no options. */
export function readSedArguments(argv: readonly string[]): SedArguments {
  const read: SedArguments = { scripts: [], scriptFiles: [], nonPathIndices: new Set(), inPlace: false };
  const words = argv.map((word, index) => (index > 0 ? fullLongOption(word, LONG_OPTIONS) : word));
  let operand: number | undefined;
  let hasScript = false;
  let readsOptions = true;
  for (let i = 1; i < words.length; i++) {
    const word = words[i]!;
    if (readsOptions && word === '--') readsOptions = false;
    else if (readsOptions && word.length > 1 && word.startsWith('-')) {
      const value = readOptionValue(words, i, VALUES, 'i');
      read.nonPathIndices.add(i);
      // An "i" counts only when no e, f or l stands before it, since those letters take the rest
      // of the word as their value: "-ni" matches, "-fi" does not.
      read.inPlace ||= word.startsWith('--in-place') || /^-[^-efl]*i/.test(word);
      if (!value) {
        // A script option that lacks its value still counts as a script, so the first operand is
        // not taken for one.
        hasScript ||= VALUES.has(word) && !DATA_VALUES.has(word);
        continue;
      }
      const at = value.consumedNext ? i + 1 : i;
      read.nonPathIndices.add(at);
      if (SCRIPT_FILES.has(value.option)) read.scriptFiles.push({ path: value.value, index: at });
      else if (!DATA_VALUES.has(value.option)) read.scripts.push({ text: value.value, index: at });
      hasScript ||= !DATA_VALUES.has(value.option);
      i = at;
    } else operand ??= i;
  }
  // Decided after the loop, because "-e" may follow the operands: in "sed f -e p" the word "f" is
  // an input file.
  if (!hasScript && operand !== undefined) {
    // Taken from argv, as a word behind "--" may have been expanded like an option in words.
    read.scripts.push({ text: argv[operand]!, index: operand });
    read.nonPathIndices.add(operand);
  }
  return read;
}

export function sedOperandSlots(argv: readonly string[]): OperandSlots {
  const { scripts, scriptFiles, nonPathIndices } = readSedArguments(argv);
  const slots: OperandSlots = { ...noFindings(), nonPathIndices, programIndices: new Set() };
  for (const { path, index } of scriptFiles) slots.extraCandidates.push({ value: path, index, effect: 'read' });
  for (const { text, index } of scripts) {
    slots.programIndices!.add(index);
    const scan = scanSedScript(text);
    slots.nestedCommands.push(...scan.execCommands.map((value) => ({ value, index })));
    slots.extraCandidates.push(...scan.fileOperands.map((file) => ({ ...file, index })));
    if (scan.hasDynamicExec) slots.dynamicExecution ??= dynamicScript(text);
  }
  return slots;
}
