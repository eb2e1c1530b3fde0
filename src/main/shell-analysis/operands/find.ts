/*
 * Sorts the words of `find` and `findstr` command lines into paths, non-paths and nested commands.
 * For `find`, one cursor moves forward through the leading options, the start points and then the
 * expression, and each step fills the same slots. The start points have to be collected before the
 * expression is read, because `-delete` and `-exec` act on them. When a step meets something it
 * cannot read, the marks for non-paths are dropped, while the paths and commands found so far are
 * kept. `findstr` needs no such state and is read in a single loop.
 */
import type { OperandSlots } from '../contracts.ts';
import { noFindings } from './slots.ts';

type Role = 'literal' | 'path' | 'write-path';

/**
 * The number of roles is the number of operands a predicate takes, in their order: none for
 * `-print`, and for `-fprintf` first a file that is written, then a format.
 */
const rows: [names: string, ...roles: Role[]][] = [
  [
    `-print -print0 -ls -prune -depth -d -mount -xdev -noleaf -daystart -follow -empty -executable -readable -writable
     -nouser -nogroup -true -false -quit -a -and -o -or -not ! , -delete -help -version -warn -nowarn
     -ignore_readdir_race -noignore_readdir_race`,
  ],
  [
    `-name -iname -path -ipath -wholename -iwholename -lname -ilname -regex -iregex -regextype -type -xtype -size -perm
     -user -group -uid -gid -links -inum -maxdepth -mindepth -mtime -atime -ctime -mmin -amin -cmin -used -fstype
     -context -printf`,
    'literal',
  ],
  ['-newer -anewer -cnewer -samefile -files0-from', 'path'],
  ['-fls -fprint -fprint0', 'write-path'],
  ['-fprintf', 'write-path', 'literal'],
];
/**
 * A predicate without operands maps to an empty list, which differs from a missing entry: the
 * first is read on, the second ends the reading.
 */
const arities = new Map(
  rows.flatMap(([names, ...roles]) =>
    names
      .trim()
      .split(/\s+/)
      .map((name) => [name, roles]),
  ),
);
/**
 * These are kept out of the arity table because their operands run up to a terminator and have no
 * fixed count.
 */
const EXECUTING = new Set(['-exec', '-execdir', '-ok', '-okdir']);
/**
 * Words that begin the expression although they have no leading dash; without them a bracket or
 * `!` would be taken for a start point.
 */
const SIGNS = new Set(['!', '(', '\\(', ')', '\\)', ',']);

/**
 * A quote inside the word closes the string, adds an escaped quote and opens it again: `it's`
 * becomes `'it'\''s'`. The joined command therefore splits back into the same words.
 */
const quote = (word: string) => `'${word.replaceAll("'", String.raw`'\''`)}'`;

class FindExpression {
  readonly #argv: readonly string[];
  readonly #slots = noFindings();
  readonly #starts: number[] = [];
  /**
   * Methods that consume operands leave this on the last word they took, and the increment of the
   * calling loop steps past it. The cursor never goes back, so an instance can be read only once.
   */
  #at: number;

  constructor(argv: readonly string[], commandIndex: number) {
    this.#argv = argv;
    this.#at = commandIndex + 1;
  }

  read(commandIndex: number): OperandSlots {
    // The order matters: the options and start points must be consumed first, and a failure there
    // skips the expression.
    const isWhole = this.#readOptions() && this.#readExpression(commandIndex);
    return isWhole ? this.#slots : { ...this.#slots, nonPathIndices: new Set() };
  }

  #readOptions(): boolean {
    for (; /^(?:-[HLP]|--|-O[0-3]|-D)$/.test(this.#argv[this.#at] ?? ''); this.#at++) {
      this.#slots.nonPathIndices.add(this.#at);
      if (this.#argv[this.#at] !== '-D') continue;
      // `-D` needs a value; where the line ends behind it, the whole reading counts as incomplete.
      if (this.#argv[this.#at + 1] === undefined) return false;
      this.#slots.nonPathIndices.add(++this.#at);
    }
    for (; this.#at < this.#argv.length; this.#at++) {
      const word = this.#argv[this.#at]!;
      if (word.startsWith('-') || SIGNS.has(word)) break;
      // Start points are only remembered here and not marked as non-paths, since they do name
      // paths.
      this.#starts.push(this.#at);
    }
    return true;
  }

  #readExpression(commandIndex: number): boolean {
    let depth = 0;
    for (; this.#at < this.#argv.length; this.#at++) {
      const word = this.#argv[this.#at]!;
      // Marked before the word is known to be a predicate. That does no harm, because an unknown
      // word makes the method fail and `read` then discards the marks.
      this.#slots.nonPathIndices.add(this.#at);
      if (/^\\?[()]$/.test(word)) {
        depth += word.endsWith('(') ? 1 : -1;
        // A closing bracket without an open one fails at once; a bracket left open is caught by
        // the final depth check.
        if (depth < 0) return false;
      } else if (EXECUTING.has(word)) {
        if (!this.#execute()) return false;
      } else {
        if (word === '-delete') this.#delete(commandIndex);
        if (!this.#takeOperands(this.#rolesOf(word))) return false;
      }
    }
    return depth === 0;
  }

  #rolesOf(predicate: string): readonly Role[] | undefined {
    // For `-newerXY` the last letter decides: `-newermt` compares with a time text, so its operand
    // is literal, while `-newermc` reads a reference file. Plain `-newer` lacks the two letters
    // and comes from the table.
    const [, isTime] = /^-newer[acmB](?:[acmB]|(t))$/.exec(predicate) ?? [undefined, undefined];
    if (/^-newer[acmB][acmBt]$/.test(predicate)) return [isTime ? 'literal' : 'path'];
    return arities.get(predicate) as readonly Role[] | undefined;
  }

  #takeOperands(roles: readonly Role[] | undefined): boolean {
    // With the predicate at index 4 of 5 words and one role, 4 + 1 >= 5 holds, so the missing
    // operand is noticed before anything is consumed.
    if (!roles || this.#at + roles.length >= this.#argv.length) return false;
    for (const role of roles) {
      this.#slots.nonPathIndices.add(++this.#at);
      if (role === 'literal') continue;
      const effect = role === 'path' ? 'read' : 'write';
      this.#slots.extraCandidates.push({ value: this.#argv[this.#at]!, index: this.#at, effect });
    }
    return true;
  }

  #delete(commandIndex: number): void {
    // Without start points `find` works on the current folder, so `.` is reported at the index of
    // the command word itself, there being no word of its own to point to.
    const targets = this.#starts.length > 0 ? this.#starts : [commandIndex];
    for (const index of targets) {
      const value = this.#starts.length > 0 ? this.#argv[index]! : '.';
      this.#slots.nonPathIndices.add(index);
      this.#slots.extraCandidates.push({ value, index, effect: 'write', deleteIntent: true });
    }
  }

  /** The command runs on what is found: on the start points, as far as one can tell. */
  #execute(): boolean {
    const from = this.#at + 1;
    // A `+` ends the command only right behind `{}`; elsewhere it is an ordinary argument. The
    // result is -1 without a terminator and 0 for an empty command, and both are refused.
    const length = this.#argv
      .slice(from)
      .findIndex((word, i, rest) => word === ';' || (word === '+' && rest[i - 1] === '{}'));
    if (length < 1) return false;
    const words = this.#argv.slice(from, from + length);
    // One nested command per start point, with `{}` replaced inside words too. For `find src -exec
    // rm {} ;` the words from index 3 are `rm {}`, which gives `'rm' 'src'`, and the cursor ends
    // on the `;` at index 5.
    for (const start of this.#starts.length > 0 ? this.#starts.map((index) => this.#argv[index]!) : ['.']) {
      const value = words.map((word) => quote(word.replaceAll('{}', start))).join(' ');
      this.#slots.nestedCommands.push({ value, index: from });
    }
    for (let i = from; i <= from + length; i++) this.#slots.nonPathIndices.add(i);
    this.#at = from + length;
    return true;
  }
}

export const findOperandSlots = (argv: readonly string[], commandIndex: number): OperandSlots =>
  new FindExpression(argv, commandIndex).read(commandIndex);

const SEARCH_LETTERS = /^[-/][belrsixvnmpo]*(?:\/[belrsixvnmpo]+)*$/i;

export function findstrOperandSlots(argv: readonly string[], commandIndex: number): OperandSlots {
  const slots: OperandSlots = { ...noFindings(), operandEffect: 'read' };
  // Looked up ahead of the loop because `/c:` or `/g:` may stand behind the first plain word,
  // which is then a file and not the search text.
  let hasSearch = argv.some((word, i) => i > commandIndex && /^[-/][belrsixvnmpo]*[cg]:/i.test(word));
  for (let i = commandIndex + 1; i < argv.length; i++) {
    const word = argv[i]!;
    const option = /^[-/][belrsixvnmpo]*([cfgda]):([^]+)$/i.exec(word);
    if (option) {
      slots.nonPathIndices.add(i);
      const [letter, value] = [option[1]!.toLowerCase(), option[2]!];
      // `/d:src;lib` names two folders and yields two candidates with the same index; `/f:` and
      // `/g:` name one file each, and `/c:` and `/a:` none.
      const files = letter === 'd' ? value.split(';').filter(Boolean) : 'fg'.includes(letter) ? [value] : [];
      for (const file of files) slots.extraCandidates.push({ value: file, index: i, effect: 'read' });
    } else if (word === '--%' || /^[-/]off(?:line)?$/i.test(word) || (word.length > 1 && SEARCH_LETTERS.test(word))) {
      slots.nonPathIndices.add(i);
    } else if (!hasSearch) {
      slots.nonPathIndices.add(i);
      // Only the first plain word is the search text; later ones stay unmarked and fall under the
      // read effect set above.
      hasSearch = true;
    }
  }
  return slots;
}
