// Which options and operands each program may have in a command that counts as fully understood. What is not listed
// makes the command unproven: a new row here is the only way to widen what can be proven.
import { copyMoveFlags } from './argv-proof.ts';

/**
 * A row is plain data, and nothing in this module checks a command against it. Both shells share
 * the shape but write names differently: the POSIX rows keep dashes and case, as in "-L", while
 * the PowerShell rows use bare lower-case names such as "literalpath".
 */
export interface CommandGrammar {
  /** Options without a value. */
  readonly flags?: readonly string[];
  /** Options with exactly one value. */
  readonly values?: readonly string[];
  /** Options that may carry a value behind "=" and never take the next word. */
  readonly optionalValues?: readonly string[];
  /** PowerShell: parameters whose value is a whole number. */
  readonly numeric?: readonly string[];
  /** PowerShell: the only values that a parameter may have, in lower case. */
  readonly literals?: Readonly<Record<string, readonly string[]>>;
  /** Of each group one member must be there; "#0" is the first operand. */
  readonly required?: readonly (readonly string[])[];
  /**
   * Fewest operands that the command needs: 2 for cp, which has a source and a target, and 1 for
   * rm.
   */
  readonly minimum?: number;
  /**
   * Most operands that the command may have. Zero is a real bound here, so a reader must compare
   * with undefined and not test for truth. A row such as cat leaves it out and sets no bound.
   */
  readonly maximum?: number;
  /**
   * Either true or left out, never false; a proof holds a boolean, so absence has to be turned
   * into false there.
   */
  readonly changesState?: true;
  /** The program reads a configuration of its own unless it is told not to at once. */
  readonly configuration?: { readonly disabledByFirstArgument: readonly string[] };
}

/**
 * A name without a row gives undefined at run time, and a caller has to take that as unproven.
 */
export type CommandGrammars = Readonly<Record<string, CommandGrammar>>;

/**
 * Cuts a text at runs of white space, so "-L -P" gives two members and a text over several lines
 * works as in the curl row. Without the trim, a blank at either end would add an empty member. An
 * empty text would still give one empty member, so leave the field out instead.
 */
const list = (text: string): readonly string[] => Object.freeze(text.trim().split(/\s+/));
/** Without a prototype: a program may be called "constructor". */
const table = (rows: Record<string, CommandGrammar>): CommandGrammars =>
  Object.freeze(Object.assign(Object.create(null) as Record<string, CommandGrammar>, rows));

/**
 * Spread into the rows of programs that may write. The const assertion keeps the type at true; a
 * plain boolean would not fit the field.
 */
const state = { changesState: true } as const;
/**
 * Serves as a whole row, as for ":" and get-location, and is spread into rows that also have
 * options, as for pwd. The rows that use it whole share this one object.
 */
const noOperands = { maximum: 0 } as const;

/**
 * The list in which an option stands decides what counts as an operand. The letter -r is a flag
 * for grep but takes a value for rg, so in "rg -r x y" the first operand is y. Programs that look
 * like mere readers are marked as changing state when they can write: sort through -o, uniq
 * through its second operand. For grep the pattern may come as the first operand or from -e or -f,
 * and for rg the option --files does away with it. The curl row is the one with a configuration,
 * hence -q or --disable has to come first.
 */
export const posixCommandGrammars = table({
  ':': noOperands,
  true: noOperands,
  false: noOperands,
  pwd: { flags: list('-L -P'), ...noOperands },
  cd: { flags: list('-L -P'), maximum: 1, ...state },
  cat: { flags: list('-A -b -e -E -n -s -t -T -u -v --number --show-all') },
  wc: { flags: list('-c -m -l -w -L --bytes --chars --lines --words') },
  head: { flags: list('-q -v'), values: list('-n -c --lines --bytes') },
  tail: { flags: list('-q -v -f -F'), values: list('-n -c --lines --bytes') },
  base64: { flags: list('-d -D -i --decode --ignore-garbage'), values: list('-w --wrap') },
  base32: { flags: list('-d --decode --ignore-garbage'), values: list('-w --wrap') },
  ls: {
    flags: list('-a -A -l -h -R -L -P -d -t -r -S -1 --all --recursive'),
    values: list('--sort'),
    optionalValues: list('--color'),
  },
  grep: {
    flags: list('-i -v -n -l -L -r -R -h -H -q -F -E -P -w -x --recursive --dereference-recursive'),
    values: list('-e -f -m -A -B -C --regexp --file'),
    required: [list('#0 -e --regexp -f --file')],
  },
  rg: {
    flags: list(
      `-i -s -S -v -n -l -L -q -F -w -x -u --files --hidden --follow --no-ignore --line-number --files-with-matches`,
    ),
    values: list('-r -e -f -g -t -T -m -A -B -C --glob --iglob --type --regexp --file'),
    required: [list('#0 -e --regexp -f --file --files')],
  },
  sort: { flags: list('-r -n -u -f -b -h'), values: list('-k -t -o'), ...state },
  uniq: { flags: list('-c -d -u -i'), values: list('-f -s -w'), maximum: 2, ...state },
  cut: {
    flags: list('-s --complement'),
    values: list('-b -c -f -d --bytes --characters --fields --delimiter'),
    required: [list('-b --bytes -c --characters -f --fields')],
  },
  cp: { flags: copyMoveFlags, values: list('-t --target-directory'), minimum: 2, ...state },
  mv: { flags: copyMoveFlags, values: list('-t --target-directory'), minimum: 2, ...state },
  ln: {
    flags: [...copyMoveFlags, '-s', '--symbolic'],
    values: list('-t --target-directory'),
    minimum: 1,
    ...state,
  },
  mkdir: { flags: list('-p -v --parents --verbose'), values: list('-m --mode'), minimum: 1, ...state },
  touch: { flags: list('-a -m -c -h'), values: list('-r -t -d'), minimum: 1, ...state },
  tee: { flags: list('-a -i --append'), ...state },
  rm: { flags: list('-r -R -f -i -v -d --recursive --force'), minimum: 1, ...state },
  curl: {
    flags: list(`-s -S -f -L -k -v -i -I -N -q -g --disable --silent --show-error --fail --location --insecure --head`),
    values: list(
      `-X -H -d -F -T -o -u -w --request --header --proxy-header --data --data-ascii --data-binary --data-raw
       --data-urlencode --json --form --upload-file --output --user --write-out --url --proxy --connect-timeout
       --max-time`,
    ),
    configuration: { disabledByFirstArgument: list('-q --disable') },
    minimum: 1,
    ...state,
  },
});

/**
 * Shared by set-content and add-content. Path and value must both be there, by name or by place:
 * in "Set-Content a.txt hi" the operand "#0" is a.txt and "#1" is hi.
 */
const contentCmdlet: CommandGrammar = {
  flags: list('force nonewline passthru'),
  values: list('path literalpath value encoding'),
  required: [list('path literalpath #0'), list('value #1')],
  maximum: 2,
  ...state,
};
/**
 * Shared by the two web cmdlets, so a parameter added here widens both. A name under numeric also
 * stands under values, here and in the other rows: numeric narrows a value and does not admit the
 * parameter.
 */
const webCmdlet: CommandGrammar = {
  flags: list('usebasicparsing'),
  values: list('uri method infile body outfile contenttype timeoutsec'),
  numeric: list('timeoutsec'),
  required: [list('uri #0')],
  maximum: 1,
};
/**
 * One group inside the outer list: a path must be given as path, as literalpath or as the first
 * operand. Without the outer brackets the names would be read as separate groups.
 */
const somePath = [list('path literalpath #0')];

/**
 * Keys are full cmdlet names in lower case, so a name has to be lowered before the lookup, and an
 * alias finds no row. For new-item the item type is both required and held to "directory": a
 * command that leaves it out or asks for a file does not fit.
 */
export const powerShellCmdletGrammars = table({
  'write-output': { flags: list('noenumerate'), values: list('inputobject') },
  'write-host': { flags: list('nonewline'), values: list('separator foregroundcolor backgroundcolor object') },
  'select-object': {
    flags: list('unique wait'),
    values: list('property expandproperty first last skip skiplast'),
    numeric: list('first last skip skiplast'),
  },
  'out-string': {
    flags: list('stream'),
    values: list('width inputobject'),
    numeric: list('width'),
    ...noOperands,
  },
  'get-date': { values: list('format uformat date'), maximum: 1 },
  'get-location': noOperands,
  'get-content': {
    flags: list('raw force wait'),
    values: list('path literalpath encoding tail totalcount'),
    numeric: list('tail totalcount'),
    required: somePath,
  },
  'get-childitem': {
    flags: list('recurse force file directory hidden name'),
    values: list('path literalpath filter include exclude depth'),
    numeric: list('depth'),
  },
  'test-path': {
    flags: list('isvalid'),
    values: list('path literalpath pathtype'),
    required: somePath,
    maximum: 1,
  },
  'select-string': {
    flags: list('simplematch casesensitive quiet list notmatch allmatches'),
    values: list('pattern path literalpath encoding'),
    required: [list('pattern #0')],
  },
  'set-content': contentCmdlet,
  'new-item': {
    values: list('path itemtype'),
    literals: { itemtype: ['directory'] },
    required: [list('path #0'), list('itemtype')],
    maximum: 1,
    ...state,
  },
  'add-content': contentCmdlet,
  'out-file': {
    flags: list('append force noclobber nonewline'),
    values: list('filepath literalpath encoding width inputobject'),
    required: [list('filepath literalpath #0')],
    maximum: 1,
    ...state,
  },
  'copy-item': {
    flags: list('recurse force passthru'),
    values: list('path literalpath destination'),
    required: somePath,
    maximum: 2,
    ...state,
  },
  'move-item': {
    flags: list('force passthru'),
    values: list('path literalpath destination'),
    required: somePath,
    maximum: 2,
    ...state,
  },
  'remove-item': {
    flags: list('recurse force'),
    values: list('path literalpath'),
    required: somePath,
    ...state,
  },
  'set-location': { flags: list('passthru'), values: list('path literalpath'), maximum: 1, ...state },
  'invoke-webrequest': webCmdlet,
  'invoke-restmethod': webCmdlet,
});

/**
 * Holds the same two table objects that are exported above, kept apart by shell because their
 * option names are written differently. The freeze is shallow, and the one in the table helper is
 * too, so the rows themselves are guarded by their readonly types alone.
 */
export const commandGrammarTable = Object.freeze({ posixCommandGrammars, powerShellCmdletGrammars });
