// Programs whose options name files in one of three plain ways. A program that is in none of the tables is left to the
// general rules.
import type { OperandSlots } from '../contracts.ts';
import { commandName } from '../programs/program-names.ts';
import { noFindings, splitOptionWord } from './slots.ts';

const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/**
 * Options whose value is a path, split by what the program does with it; an option in neither set
 * is passed over.
 */
interface AttachedOptions {
  read: ReadonlySet<string>;
  write: ReadonlySet<string>;
}

const compiler: AttachedOptions = {
  read: set('-I -L -B -T -isystem -iquote -idirafter -include -imacros --sysroot -isysroot'),
  write: set('-o -MF -dumpdir'),
};
const attached: ReadonlyMap<string, AttachedOptions> = new Map([
  ...['gcc', 'g++', 'cc', 'c++', 'clang', 'clang++'].map((name) => [name, compiler] as const),
  ['rustc', { read: set('-L --sysroot'), write: set('-o --out-dir') }],
  ['pandoc', { read: set('-d --defaults -H -B -A --template --data-dir --resource-path'), write: set('-o --output') }],
  ['ssh', { read: set('-i -F -S'), write: set('-E') }],
  ['javac', { read: set('-cp -classpath --class-path -sourcepath'), write: set('-d -s -h') }],
]);

export const hasAttachedPathOptions = (program: string): boolean => attached.has(program);

/** Path options whose value may be glued to them. */
export function attachedPathOptionSlots(argv: readonly string[], commandIndex: number): OperandSlots {
  const slots = noFindings();
  const options = attached.get(commandName(argv[commandIndex] ?? ''));
  if (!options) return slots;
  // Longest names first, because one option can begin like another: for javac, `-sourcepathsrc`
  // also starts with `-s`, which would give the value `ourcepathsrc` where `src` is meant.
  const names = [...options.read, ...options.write].sort((a, b) => b.length - a.length);
  for (let i = commandIndex + 1; i < argv.length && argv[i] !== '--'; i++) {
    const word = argv[i]!;
    const isExact = names.includes(word);
    // An exact match takes the next word as its value. Otherwise a long option needs `=`, while a
    // short one may have the value glued on: `--sysroot=/x` and `-I/x` both give `/x`.
    const name = isExact
      ? word
      : names.find((each) => word.startsWith(each.startsWith('--') ? `${each}=` : each) && word.startsWith('-'));
    if (!name) continue;
    const at = isExact ? i + 1 : i;
    const value = isExact ? argv[at] : word.slice(name.length + (name.startsWith('--') ? 1 : 0));
    // Nothing is marked for a missing or empty value, or for one that starts with `=`, and the
    // loop goes on with the next word.
    if (!value || value.startsWith('=')) continue;
    slots.nonPathIndices.add(at);
    slots.extraCandidates.push({ value, index: at, effect: options.write.has(name) ? 'write' : 'read' });
    // Steps over a value that was a separate word, so that one which looks like an option is not
    // read as such.
    i = at;
  }
  return slots;
}

/**
 * Flags take no value, `paths` take one that names a file, and `data` take one that does not. An
 * option in none of the three makes `readRoles` give up, so a set with a gap loses the findings
 * for the whole line.
 */
interface OptionRoles {
  flags: ReadonlySet<string>;
  paths: ReadonlySet<string>;
  data: ReadonlySet<string>;
}

const single: ReadonlyMap<string, OptionRoles> = new Map([
  [
    'date',
    {
      flags: set('-u --utc --universal -R --rfc-email -I --iso-8601 --debug -j -n'),
      paths: set('-f --file -r --reference'),
      data: set('-d --date -s --set -v --rfc-3339'),
    },
  ],
  [
    'ping',
    {
      flags: set('-4 -6 -a -A -b -D -f -h -L -n -q -r -U -v -V'),
      paths: set('--'),
      data: set('-c -F -i -I -l -m -M -N -p -Q -s -S -t -T -w -W'),
    },
  ],
]);

export const hasSingleOperand = (program: string): boolean => single.has(program);

/** Options by their roles; nothing when one of them is not known. */
function readRoles(
  argv: readonly string[],
  commandIndex: number,
  roles: OptionRoles,
  isData: (word: string) => boolean,
) {
  const slots = noFindings();
  const operands: number[] = [];
  // The options with a value that occurred, wherever they stood; grep needs this to tell a pattern
  // from a file.
  const seen = new Set<string>();
  let readsOptions = true;
  for (let i = commandIndex + 1; i < argv.length; i++) {
    const word = argv[i]!;
    // Only the first `--` ends the options. A later one is an operand, as is a lone `-` at any
    // place.
    if (readsOptions && word === '--') {
      readsOptions = false;
      slots.nonPathIndices.add(i);
    } else if (!readsOptions || word === '-' || !word.startsWith('-')) operands.push(i);
    else if (isData(word)) slots.nonPathIndices.add(i);
    else {
      const option = splitOptionWord(word);
      // The first name that takes a value ends the flags of a cluster, since the letters behind it
      // belong to that value.
      const first = option.names.findIndex((name) => roles.paths.has(name) || roles.data.has(name));
      const flags = first < 0 ? option.names : option.names.slice(0, first);
      if (!flags.every((name) => roles.flags.has(name)) || (first < 0 && option.attached !== undefined))
        return undefined;
      slots.nonPathIndices.add(i);
      if (first < 0) continue;
      const name = option.names[first]!;
      seen.add(name);
      const isLast = first + 1 === option.names.length && option.attached === undefined;
      // For grep's `-rnefoo` the first name with a value is `-e` at position 2, so the value is
      // the word from index 4, `foo`. When the name is the last one and nothing is attached, the
      // next word is the value, and it is then marked and skipped.
      const value = option.attached ?? (isLast ? argv[i + 1] : word.slice(first + 2));
      if (value === undefined) return undefined;
      if (isLast) slots.nonPathIndices.add(++i);
      if (roles.paths.has(name)) slots.extraCandidates.push({ value, index: i });
    }
  }
  return { slots, operands, seen };
}

/** Programs whose one operand is never a path. */
export function singleOperandSlots(argv: readonly string[], commandIndex: number): OperandSlots {
  const roles = single.get(commandName(argv[commandIndex] ?? ''));
  const read = roles && readRoles(argv, commandIndex, roles, () => false);
  // A second operand means the line does not have the expected form, so even the options that were
  // read are dropped.
  if (!read || read.operands.length > 1) return noFindings();
  for (const index of read.operands) read.slots.nonPathIndices.add(index);
  return read.slots;
}

const grep: OptionRoles = {
  flags: set(
    `-a --text -b --byte-offset -c --count -E --extended-regexp -F --fixed-strings -G --basic-regexp -P --perl-regexp
     -h --no-filename -H --with-filename -i --ignore-case --no-ignore-case -I -l --files-with-matches -L
     --files-without-match -n --line-number -o --only-matching -q --quiet --silent -r -R --recursive
     --dereference-recursive -s --no-messages -T --initial-tab -U --binary -v --invert-match -w --word-regexp -x
     --line-regexp -y -z --null-data -Z --null --line-buffered`,
  ),
  paths: set('-f --file'),
  data: set(
    `-e --regexp -m --max-count -A --after-context -B --before-context -C --context -d --directories -D --devices
     --include --exclude --exclude-dir --binary-files --label`,
  ),
};
const PATTERN_OPTIONS = ['-e', '--regexp', '-f', '--file'];

export function grepOperandSlots(argv: readonly string[], commandIndex: number): OperandSlots {
  // Counts such as `-5` and `--color` with or without a value are accepted before the option
  // lookup, where they would be unknown and end the reading.
  const isData = (word: string) => /^-\d+$/.test(word) || /^--colou?r(?:=|$)/.test(word);
  const read = readRoles(argv, commandIndex, grep, isData);
  if (!read) return noFindings();
  const [pattern] = read.operands;
  // Decided after the whole line is read, because the option may follow the operand: in `grep foo
  // -e bar` the pattern is `bar` and `foo` is a file. Without such an option the first operand is
  // the pattern, and the remaining ones stay unmarked.
  if (pattern !== undefined && !PATTERN_OPTIONS.some((name) => read.seen.has(name))) {
    read.slots.nonPathIndices.add(pattern);
  }
  return read.slots;
}
