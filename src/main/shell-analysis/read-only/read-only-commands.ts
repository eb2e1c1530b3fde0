// Which plain commands only look at things, so that they may pass where writers may not.
import type { LeafCommand } from '../leaf-commands.ts';
import { refusedEnvironmentName } from '../execution/execution-rules.ts';
import { leadingValueOptionsOf } from '../programs/leading-options.ts';
import { scanSedScript } from '../operands/sed-script.ts';
import { isReadOnlySshKeygen } from '../operands/ssh-keygen.ts';
import { parseTarListInvocation } from '../operands/tar.ts';
import { commandName } from '../programs/program-names.ts';

const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/**
 * Being listed is necessary for most programs but not enough: `find`, `sed` and `date` still have
 * their arguments judged, and `more` and `zgrep` are refused by their `null` entries in
 * `writingOptions`.
 */
const READ_ONLY = set(`
  cat head tail grep egrep fgrep rg ls wc stat file cmp diff comm md5sum sha1sum sha224sum sha256sum sha384sum sha512sum
  cksum sum echo printf test [ pwd which type whereis du df ps id whoami basename dirname realpath readlink true false :
  sleep seq hexdump od strings jq nl tac cut tr join paste fold column expr uname hostname groups printenv locale nproc
  free uptime find sort uniq tree less more date env command time nice timeout tsort rev expand unexpand fmt pr zcat
  zgrep bzcat xzcat sed cd ssh-keygen getent lscpu lsblk arch tty logname`);
/**
 * Counts only when the dialect is PowerShell. The entries are in lower case because the name is
 * lowered before it is looked up here.
 */
const POWERSHELL_READ_ONLY = set(`
  get-childitem gci dir get-content gc type cat get-item gi get-itemproperty get-location gl pwd test-path resolve-path
  select-string sls measure-object measure select-object select sort-object sort where-object write-output write-host
  get-date get-process get-filehash compare-object format-table format-list out-string convertfrom-json`);
const CHILD_ITEM = new Set(['get-childitem', 'gci', 'dir']);
const CHILD_ITEM_OPTION =
  /^-(?:path|literalpath|filter|include|exclude|recurse|name|file|directory|depth|force|attributes|hidden|readonly|system|followlink|followsymlink)(?::|$)/i;

/**
 * What makes a reader write, for one program. `hasWritingOption` tests each argument against all
 * three members.
 */
interface WritingOptions {
  /**
   * Compared with the whole word first, which is how options with one dash such as `-delete` of
   * `find` are found.
   */
  options: ReadonlySet<string>;
  /**
   * Short options by letter, found anywhere in a cluster: with `oT` for `sort`, `-ro` is caught by
   * its `o`.
   */
  letters: string;
  /**
   * Long options may be cut short, as GNU programs allow: `--out` then counts as `--output`.
   * Without this, the name has to match in full.
   */
  abbreviates: boolean;
}

/**
 * The empty text needs its own case, because `set('')` holds one empty word, and an empty argument
 * would then count as a writing option.
 */
const row = (options: string, letters = '', abbreviates = true): WritingOptions => ({
  options: options ? set(options) : new Set(),
  letters,
  abbreviates,
});

/** Options with which a reader writes or runs something; null: every use does. */
const writingOptions: Readonly<Record<string, WritingOptions | null>> = {
  sort: row('--output --compress-program --temporary-directory', 'oT'),
  tree: row('-o', 'o', false),
  less: row('--log-file --LOG-FILE', 'oOkK'),
  more: null,
  find: row('-delete -exec -execdir -ok -okdir -fls -fprint -fprint0 -fprintf -files0-from', '', false),
  rg: row('--pre --pre-glob --hostname-bin --search-zip', 'z', false),
  date: row('--set', 's'),
  hostname: row('--file --boot', 'Fb'),
  file: row('--compile', 'C'),
  env: row('--split-string', 'S'),
  sed: row('--in-place --file', 'i'),
  zgrep: null,
  jq: row('--from-file', 'f'),
  diff: row('--output --paginate', 'l'),
  pr: row(''),
  uniq: row(''),
};

/** A script may write files and run commands; one in a file cannot be seen. */
export function sedArgumentsWrite(args: readonly string[]): boolean {
  const writes = (script: string) => scanSedScript(script).hasWriteOrExec;
  // True until an operand has been taken as the script; the operands after it are input files. In
  // `sed -n 1p a.txt`, `1p` is scanned and `a.txt` is not.
  let expectsScript = true;
  let readsOptions = true;
  for (let i = 0; i < args.length; i++) {
    const word = args[i]!;
    if (readsOptions && word === '--') {
      readsOptions = false;
      // The word behind `--` is scanned even when a script came before. Scanning a word too many
      // can turn the answer to true but not to false.
      expectsScript = true;
    } else if (readsOptions && (word.startsWith('--f') || /^-[a-zA-Z]*f/.test(word))) return true;
    else if (readsOptions && (/^-[a-zA-Z]*e$/.test(word) || /^--e[a-z]*$/.test(word))) {
      // Moving the index on keeps the script from being met again as an operand. An `-e` with
      // nothing behind it cannot be judged and counts as writing.
      const script = args[++i];
      if (script === undefined || writes(script)) return true;
    } else if (readsOptions && word.startsWith('--e') && word.includes('=')) {
      if (writes(word.slice(word.indexOf('=') + 1))) return true;
    } else if (readsOptions && /^-[a-zA-Z]*e./.test(word)) {
      // The script is attached to the cluster: `-ne1p` is cut behind its first `e`, which leaves
      // `1p`.
      if (writes(word.slice(word.indexOf('e') + 1))) return true;
    } else if ((!readsOptions || !word.startsWith('-')) && expectsScript) {
      if (writes(word)) return true;
      expectsScript = false;
    }
  }
  return false;
}

/**
 * `argExpandable` runs parallel to `args`; where it is left out, the words are taken as they
 * stand.
 */
export function hasWritingOption(
  name: string,
  args: readonly string[],
  argExpandable: readonly boolean[] = [],
): boolean {
  // The own-property test keeps a program called `constructor` from finding something inherited.
  // After it, `undefined` means that no option of the program is known to write, and `null` that
  // no use is accepted.
  const entry = Object.hasOwn(writingOptions, name) ? writingOptions[name] : undefined;
  if (entry === null) return true;
  if (!entry) return false;
  const writes = args.some((word, index) => {
    // what is put in at run time, or comes from a pattern, may be any option
    if (argExpandable[index] && !/^[^-$*?[]/.test(word)) return true;
    // A plain beginning does not help here: an unquoted `a$x` can be split by the shell, and the
    // second part may be an option.
    if (argExpandable[index] && word.includes('$')) return true;
    if (entry.options.has(word)) return true;
    if (word.startsWith('--')) {
      const given = word.split('=', 1)[0]!;
      // A bare `--` is the beginning of every long option, so the prefix test below would match
      // it.
      if (given.length <= 2) return false;
      return [...entry.options].some((option) => (entry.abbreviates ? option.startsWith(given) : option === given));
    }
    // Reading stops at the first character that is no letter or digit: `-k1,2` gives `k1`.
    const cluster = /^-([A-Za-z\d]+)/.exec(word)?.[1] ?? '';
    return entry.letters.split('').some((letter) => cluster.includes(letter));
  });
  return writes || (name === 'sed' && sedArgumentsWrite(args));
}

/**
 * Long options are accepted by their full name, with what follows `=` cut off: `--color=auto`
 * passes and `--col` does not.
 */
const ALLOWED_LONG = set(`
  --all --almost-all --bytes --chars --color --colour --count --files-with-matches --glob --help --hidden --human-readable
  --ignore-case --include --exclude --exclude-dir --invert-match --line-number --lines --long --max-count --no-heading
  --numeric-sort --quiet --recursive --regexp --reverse --type --unique --version --words --word-regexp`);
/**
 * Letters that may have their value attached, so that the rest of the word is not read as further
 * options: `-m5`, `-epattern`.
 */
const VALUE_LETTERS = 'ABCegmntdfkc';
const ALLOWED_LETTERS = 'AaBbCcdEeFghHiIklLmnoPpqrRsStuvwxXzZ1';

/**
 * Words that are no options pass, as do `-` and `--`; the caller has to judge operands itself. A
 * number such as `-20` passes as a count of lines.
 */
export function isAllowedReadOnlyOption(word: string): boolean {
  if (!word.startsWith('-') || word === '-' || word === '--') return true;
  if (word.startsWith('--')) return ALLOWED_LONG.has(word.split('=', 1)[0]!);
  if (/^-\d+$/.test(word)) return true;
  const letter = word[1]!;
  // Of the letters with a value, `f` is missing from the allowed ones, so `-f1` gives false while
  // `-C3` gives true.
  if (VALUE_LETTERS.includes(letter) && word.length > 2) return ALLOWED_LETTERS.includes(letter);
  const letters = /^-([A-Za-z]+)/.exec(word)?.[1];
  return letters !== undefined && letters.split('').every((each) => ALLOWED_LETTERS.includes(each));
}

const GIT_READERS = set(`
  log show diff status blame shortlog describe rev-parse rev-list ls-files ls-tree cat-file name-rev merge-base grep
  count-objects whatchanged var version help check-ignore check-attr diff-tree for-each-ref show-ref cherry`);
/**
 * These subcommands can also change the repository. The patterns name the words with which they
 * list instead.
 */
const GIT_LISTERS: Readonly<Record<string, RegExp>> = {
  branch: /^(?:-[avrl]+|--(?:all|list|remotes|show-current|verbose|contains|merged|no-merged)(?:=.*)?)$/,
  tag: /^(?:-l|--list|--contains|--sort=.*)$/,
  remote: /^(?:-v|--verbose)$/,
  stash: /^list$/,
  config: /^(?:--get|--list|-l|--get-all|--get-regexp)$/,
  worktree: /^list$/,
  reflog: /^show$/,
};

function isReadOnlyGit(args: readonly string[]): boolean {
  const values = leadingValueOptionsOf('git');
  let at = 0;
  while (args[at]?.startsWith('-')) {
    // settings given on the way can name programs that git then runs
    if (!/^(?:-C|-P|--no-pager|--git-dir(?:=.*)?|--work-tree(?:=.*)?|--version|--help)$/.test(args[at]!)) return false;
    // An option with its value in the next word takes two steps: if `-C` is one of these, `-C dir
    // log` leaves `log` as the subcommand.
    at += values.has(args[at]!) ? 2 : 1;
  }
  const [subcommand = '', ...rest] = args.slice(at);
  if (
    rest.some((word) =>
      /^(?:--output|--ext-diff|--textconv|--open-files-in-pager|-O|--upload-pack|--exec)(?:=|$)/.test(word),
    )
  ) {
    return false;
  }
  if (GIT_READERS.has(subcommand)) return true;
  const lists = Object.hasOwn(GIT_LISTERS, subcommand) ? GIT_LISTERS[subcommand]! : undefined;
  // `git --version` has no subcommand but at least one accepted option, so it passes; `git` alone
  // and unknown subcommands do not.
  if (!lists) return subcommand === '' && at > 0;
  // Without further words `git stash` puts changes away, so these three need a word that says they
  // only list.
  const needsOperand = subcommand === 'config' || subcommand === 'worktree' || subcommand === 'stash';
  if (rest.length === 0) return !needsOperand;
  // A name among the words of `branch` or `remote` could create something, so every word must
  // match: `branch -a topic` is refused. For the others the first word decides, and the rest
  // refines it, as in `config --get user.name`.
  return subcommand === 'branch' || subcommand === 'remote'
    ? rest.every((word) => lists.test(word))
    : lists.test(rest[0]!);
}

/** Readers that still are none with these arguments. */
export function isRefusedReader(name: string, args: readonly string[]): boolean {
  if (name === 'ssh-keygen') return !isReadOnlySshKeygen([name, ...args]);
  if (name === 'date') return args.some((word) => /^\d/.test(word)); // sets the clock
  if (name === 'hostname') return args.some((word) => !word.startsWith('-')); // gives the computer a name
  // Alone, `env` prints the environment; with arguments, these may run another program, which this
  // name says nothing about.
  if (name === 'env' || name === 'command' || name === 'time' || name === 'nice' || name === 'timeout')
    return args.length > 0;
  return args.some((word) => /^\/dev\/(?:tcp|udp)\//.test(word));
}

/** The second operand of uniq is written. */
function uniqWrites(args: readonly string[]): boolean {
  const dashes = args.indexOf('--');
  // A single `-` is an operand, and behind `--` so is any word. `uniq -c in out` has two operands
  // and is refused.
  const operands = args.filter((word, i) => (dashes >= 0 && i > dashes) || !/^-./.test(word));
  return operands.length > 1;
}

/**
 * One name directly in `bin` or `sbin` below `/`, `/usr` or `/usr/local`. `/usr/bin/../x` does not
 * match, as no further slash is allowed.
 */
const SYSTEM_PROGRAM = /^\/(?:usr\/(?:local\/)?)?s?bin\/[^/]+$/;

export function isReadOnlyLeafCommand(
  leaf: LeafCommand,
  options: { ignoreRedirects?: boolean; dialect?: string } = {},
): boolean {
  // A substitution runs a command of its own, which the words of this one do not show.
  if (leaf.hasCommandSubstitution || leaf.hasProcessSubstitution) return false;
  if (!options.ignoreRedirects && (leaf.hasOutputRedirect || leaf.hasInputRedirect)) return false;
  // Variables can choose the program that really runs, as `PATH` and `PAGER` do, even when the
  // command itself is harmless.
  if (
    leaf.assignments.some(
      (text) =>
        /^(?:PATH|GIT_.*|PAGER|LESS.*|.*EDITOR|RIPGREP_.*)=/.test(text) ||
        refusedEnvironmentName(text.split('=', 1)[0]!),
    )
  ) {
    return false;
  }
  const [program, ...args] = leaf.argv;
  // Only wrappers were there, such as a bare `env`. The outermost one is then judged as the
  // command.
  if (program === undefined) return READ_ONLY.has(leaf.strippedWrappers[0] ?? '');
  // a program of the project may have the name of a harmless one
  if (program.includes('/') && !SYSTEM_PROGRAM.test(program)) return false;
  const isPowerShell = options.dialect === 'powershell';
  const lower = commandName(program).toLowerCase();
  // PowerShell ignores case, so `Get-Content` is looked up in lower case. Names outside its list
  // keep their case.
  const name = isPowerShell && POWERSHELL_READ_ONLY.has(lower) ? lower : commandName(program);
  if (isRefusedReader(name, args)) return false;
  if (name === 'git') return isReadOnlyGit(args);
  // Neither `git` nor `tar` is in `READ_ONLY`, so both have to be answered before the test below.
  if (name === 'tar') return !leaf.argvHasExpandableDollar.includes(true) && parseTarListInvocation(leaf.argv) !== null;
  if (!READ_ONLY.has(name) && !(isPowerShell && POWERSHELL_READ_ONLY.has(name))) return false;
  if (
    isPowerShell &&
    CHILD_ITEM.has(name) &&
    args.some((word) => word.startsWith('-') && !CHILD_ITEM_OPTION.test(word))
  ) {
    return false;
  }
  if (name === 'uniq' && uniqWrites(args)) return false;
  // The flags also cover the program at index 0, which `args` lacks; without the slice each would
  // belong to the word before.
  return !hasWritingOption(name, args, leaf.argvHasExpandableDollar.slice(1));
}
