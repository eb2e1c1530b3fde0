/*
 * Finds the paths in a `git commit` line: the folders of leading `-C` options and the files that
 * commit options name. The words are read once from left to right, and the program name must stand
 * at index 0. Another subcommand or a missing value discards all findings, even the folders,
 * whereas an unknown commit option keeps them and flags the line as unsupported.
 */
import type { OperandSlots } from '../contracts.ts';
import { noFindings, splitOptionWord } from './slots.ts';

const set = (text: string) => new Set(text.trim().split(/\s+/));

const COMMIT_FLAGS = set(
  `-a --all -p --patch --interactive -s --signoff --no-signoff -n --no-verify --verify --allow-empty
   --allow-empty-message --amend --no-edit -e --edit -i --include -o --only -q --quiet -v --verbose --dry-run --short
   --branch --porcelain --long -z --null --status --no-status --no-post-rewrite --reset-author --no-gpg-sign
   --no-trailers --pathspec-file-nul --ahead-behind --no-ahead-behind`,
);
const COMMIT_PATHS = set('-F --file -t --template --pathspec-from-file');
/**
 * Includes the path options, so one lookup tells whether a value follows; `COMMIT_PATHS` then
 * tells whether it is a file.
 */
const COMMIT_VALUES = new Set([
  ...COMMIT_PATHS,
  ...set('-m --message -C --reuse-message -c --reedit-message --fixup --squash --author --date --cleanup --trailer'),
]);
/** These take their value in the same word or not at all. */
const COMMIT_ATTACHED = /^(?:-u(?:no|normal|all)?|--untracked-files(?:=\w+)?|-S\S*|--gpg-sign(?:=.*)?|--signoff)$/;

/** Only a commit is read further: what else git names is left to the general rules. */
export function gitOperandSlots(argv: readonly string[]): OperandSlots {
  const slots = noFindings();
  let at = 1;
  // Accepts `-C dir` and `-Cdir`, any number of times. In the first form the cursor moves onto the
  // folder, so the candidate's index is that of the word holding the value.
  for (; argv[at]?.startsWith('-C'); at++) {
    const isAttached = argv[at] !== '-C';
    const folder = isAttached ? argv[at]!.slice(2) : argv[at + 1];
    if (folder === undefined) return noFindings();
    slots.nonPathIndices.add(at);
    if (!isAttached) slots.nonPathIndices.add(++at);
    slots.extraCandidates.push({ value: folder, index: at });
  }
  if (argv[at] !== 'commit') return noFindings();
  slots.nonPathIndices.add(at);
  for (at++; at < argv.length && argv[at] !== '--'; at++) {
    const word = argv[at]!;
    // Plain operands are left unmarked, so they may still count as paths.
    if (!word.startsWith('-') || word === '-') continue;
    if (COMMIT_ATTACHED.test(word)) {
      slots.nonPathIndices.add(at);
      continue;
    }
    const { names, attached } = splitOptionWord(word);
    const first = names.findIndex((name) => COMMIT_VALUES.has(name));
    // Everything before the first option with a value must be a known flag; what stands behind it
    // in the cluster is its value.
    const flags = first < 0 ? names : names.slice(0, first);
    if (!flags.every((name) => COMMIT_FLAGS.has(name)) || (first < 0 && attached !== undefined)) {
      slots.dynamicExecution ??= 'unsupported git commit option arity';
      return slots;
    }
    slots.nonPathIndices.add(at);
    if (first < 0) continue;
    // In `-amfix` the `-m` is the second name, so `first` is 1 and the value is the word from
    // index 3, `fix`. In `-am` it is the last name, and the next word is the value.
    const value = attached ?? (first + 1 < names.length ? word.slice(first + 2) : argv[at + 1]);
    if (value === undefined) return noFindings();
    if (attached === undefined && first + 1 === names.length) slots.nonPathIndices.add(++at);
    if (COMMIT_PATHS.has(names[first]!)) slots.extraCandidates.push({ value, index: at });
  }
  return slots;
}
