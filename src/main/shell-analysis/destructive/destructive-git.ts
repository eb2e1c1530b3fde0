/*
 * Judges the words after `git`: it skips git's own options, takes the subcommand and looks up a
 * test for it in a table. The tests answer true when the words can lose work, history or refs, or
 * when a word that is not literal might make them do so. A subcommand without an entry answers
 * false, so a new risk needs an entry of its own. Options that take the risk away, such as
 * --dry-run or --cached, are asked for by exact name.
 */
import type { StaticArgv } from '../contracts.ts';
import { ArgumentReading } from '../operands/argument-reading.ts';
import { leadingValueOptionsOf } from '../programs/leading-options.ts';

type Test = (given: ArgumentReading) => boolean;

const firstOperand = (given: ArgumentReading): string | undefined => given.operands[0];
/**
 * A word that is not literal matches any list, because it could turn out to be one of the names.
 */
const isOneOf = (word: string | undefined, ...names: string[]) => word === undefined || names.includes(word);

/** The first operand decides; without one, a word that is not literal may still be it. */
const operandIs =
  (...names: string[]): Test =>
  (given) =>
    given.operands.length > 0 ? isOneOf(firstOperand(given), ...names) : given.hasUnknownOption;

/**
 * A leading + forces the update of a ref, and for push a leading : deletes it. Only the first
 * character is compared, so `HEAD:main` does not match.
 */
const refspecStarts = (given: ArgumentReading, signs: string) =>
  given.operands.some((word) => word === undefined || signs.includes(word[0] ?? ' '));

function checkoutDestroys(given: ArgumentReading): boolean {
  if (given.hasUnknownOption || given.words.includes('--') || given.short('fpB')) return true;
  if (given.long('force', 'patch', 'theirs', 'ours', 'pathspec-from-file')) return true;
  // With -b the new branch and its start point are operands too: `-b new main` has 2 and passes,
  // `-b new main extra` has 3 and counts.
  return given.operands.length > (given.short('b') ? 2 : 0); // an operand may name files
}

const subcommands: Readonly<Record<string, Test>> = {
  switch: (given) =>
    given.hasUnknownOption || given.short('fC') || given.long('force', 'discard-changes', 'force-create'),
  branch: (given) => given.hasUnknownOption || given.short('dDMCf') || given.long('delete', 'force'),
  push: (given) =>
    given.hasUnknownOption ||
    given.short('fd') ||
    given.long('force', 'force-with-lease', 'force-if-includes', 'delete', 'mirror', 'prune') ||
    refspecStarts(given, '+:'),
  // Deleting is the purpose of clean, so the test looks for the dry run and treats all other forms
  // as destructive.
  clean: (given) => given.hasUnknownOption || !(given.short('n') || given.longExactly('dry-run')),
  reset: (given) => given.hasUnknownOption || given.long('hard', 'merge', 'keep'),
  checkout: checkoutDestroys,
  // Unstaging alone leaves the files as they are. Without --staged, or with --worktree beside it,
  // the working tree is overwritten.
  restore: (given) =>
    given.hasUnknownOption ||
    !(given.short('S') || given.longExactly('staged')) ||
    given.short('W') ||
    given.long('worktree'),
  stash: operandIs('drop', 'clear'),
  gc: (given) => given.hasUnknownOption || given.long('prune'),
  reflog: operandIs('expire', 'delete'),
  worktree: (given) =>
    operandIs('prune')(given) ||
    (firstOperand(given) === 'remove' && (given.hasUnknownOption || given.short('f') || given.long('force'))),
  prune: () => true,
  'filter-branch': () => true,
  'filter-repo': () => true,
  replace: () => true,
  rm: (given) => !given.longExactly('cached'),
  mv: (given) => given.hasUnknownOption || given.short('f') || given.long('force'),
  tag: (given) => given.hasUnknownOption || given.short('d') || given.long('delete'),
  remote: operandIs('remove', 'rm', 'rename', 'set-url', 'prune'),
  pull: (given) => given.hasUnknownOption || given.short('f') || given.long('force'),
  'update-ref': (given) => given.hasUnknownOption || given.short('d') || given.long('stdin'),
  fetch: (given) =>
    given.hasUnknownOption ||
    given.short('fpP') ||
    given.long('force', 'prune', 'prune-tags') ||
    refspecStarts(given, '+'),
};

/** Whether git may lose work or history with these words. */
export function isDestructiveGit(words: StaticArgv): boolean {
  const values = leadingValueOptionsOf('git');
  let at = 0;
  // For `-C x reset --hard` the first step skips two words, as -C takes a value, and stops at
  // `reset`. A word that is not literal ends the loop as well and is then the subcommand.
  while (words[at]?.startsWith('-')) at += values.has(words[at]!) ? 2 : 1;
  // This must come before the test for undefined: bare `git` or `git --version` also has no word
  // at this place, yet destroys nothing.
  if (at >= words.length) return false;
  const subcommand = words[at];
  if (subcommand === undefined) return true;
  // Without hasOwn a word such as `toString` would find a method inherited from Object.prototype
  // and call it as a test.
  return Object.hasOwn(subcommands, subcommand) && subcommands[subcommand]!(new ArgumentReading(words.slice(at + 1)));
}
