// The few questions to a repository that are answered without asking the user, written out anew: what git is told is made
// of these words, and none of the agent's own options gets through.
const MAX_WORDS = 2_000;
/**
 * Counted over program, subcommand and words, without the blanks between them.
 */
const MAX_CHARACTERS = 65_536;

/** Settings of the repository can name programs that git then runs. */
const LEADING = [
  '--no-pager',
  '--literal-pathspecs',
  ...['core.fsmonitor=false', 'core.pager=cat', 'color.ui=false', 'log.showSignature=false', 'diff.external='].flatMap(
    (setting) => ['-c', setting],
  ),
];
/**
 * Attributes and settings of a repository can name programs that prepare a diff; the first two
 * options keep git from starting them.
 */
const NO_PROGRAMS = ['--no-ext-diff', '--no-textconv', '--no-color'];
const SHOWN = [
  ...['--no-show-signature', '--no-patch', '--no-use-mailmap', '--no-notes', '--no-decorate'],
  ...['--date=default', '--encoding=UTF-8'],
];

/**
 * The first character cannot be a dash, so a revision is not read as an option. `main~2^` matches;
 * `HEAD:file` and `HEAD@{1}` do not, as colon and braces are left out.
 */
const REVISION = /^[A-Za-z\d_@][\w./+-]*(?:[~^]\d*)*$/;
const isRevision = (word: string) => REVISION.test(word) && !word.includes('..') && !word.endsWith('.lock');
/** One revision, or all between two. */
const isLogRevision = (word: string) => {
  // `a..b` and `a...b` both give two parts. `a..` leaves an empty second part, which is no
  // revision, and `a..b..c` has one part too many.
  const [first = '', ...others] = word.split(/\.{2,3}/);
  return others.length <= 1 && [first, ...others].every(isRevision);
};

/**
 * `undefined` means that the words are not one of the known questions, which is different from an
 * empty list.
 */
type Arguments = string[] | undefined;

/**
 * The words may come in any order and are put out again in a fixed one. `log -n 5 main --oneline`
 * ends in `--format=oneline --abbrev-commit --max-count=5 main --`; the last `--` keeps git from
 * taking the revision for a path.
 */
export function readOnlyLogShowArgs(subcommand: 'log' | 'show', words: readonly string[]): Arguments {
  let count: string | undefined;
  let revision: string | undefined;
  const seen = new Set<string>();
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    const [, attached] = /^--max-count=(.*)$/s.exec(word) ?? [];
    if (word === '--no-patch' || word === '--oneline') {
      if (seen.has(word)) return undefined;
      seen.add(word);
    } else if (subcommand === 'log' && (attached !== undefined || word === '-n' || word === '--max-count')) {
      // The next word is used up only when nothing was attached. `--max-count=` attaches an empty
      // text, which is not replaced and then fails the number test.
      const value = attached ?? words[++index];
      // Accepts 0 to 999999 without leading zeros, and only once.
      if (count !== undefined || value === undefined || !/^(?:0|[1-9]\d{0,5})$/.test(value)) return undefined;
      count = value;
    } else {
      const isAccepted = subcommand === 'log' ? isLogRevision(word) : isRevision(word);
      if (revision !== undefined || !isAccepted) return undefined;
      revision = word;
    }
  }
  // The answer comes without a patch in any case, so a `show` that did not ask for that would get
  // something else than it expects.
  if (subcommand === 'show' && !seen.has('--no-patch')) return undefined;
  return [
    subcommand,
    ...NO_PROGRAMS,
    ...SHOWN,
    ...(seen.has('--oneline') ? ['--format=oneline', '--abbrev-commit'] : ['--format=medium']),
    ...(count === undefined ? [] : [`--max-count=${count}`]),
    ...(revision === undefined ? [] : [revision]),
    '--',
  ];
}

export function readOnlyBranchArgs(words: readonly string[]): Arguments {
  let isList = false;
  let scope: string | undefined;
  let sort: string | undefined;
  for (const word of words) {
    // `which` is set by the short forms alone; for `--all` and `--remotes` it stays undefined,
    // hence the comparisons with the whole word below.
    const [, which] = /^(?:-([ar])|--(?:all|remotes))$/.exec(word) ?? [];
    if (word === '--list' && !isList) isList = true;
    else if (which !== undefined || word === '--all' || word === '--remotes') {
      // One scope at most: `-a -r` is refused, and so is the same scope given twice.
      if (scope !== undefined) return undefined;
      scope = which === 'a' || word === '--all' ? '--all' : '--remotes';
    } else if (/^--sort=-?refname$/.test(word) && sort === undefined) sort = word;
    else return undefined;
  }
  if (!isList) return undefined;
  const shown = ['--list', '--no-column', '--no-color'];
  // `--no-sort` drops sort keys from the settings and has to stand before `--sort`, which it would
  // otherwise drop too.
  return ['branch', '--no-sort', sort ?? '--sort=refname', ...shown, ...(scope === undefined ? [] : [scope])];
}

/** Only between two revisions: the index that git sees here is empty, and with it everything would look deleted. */
function diffArgs(words: readonly string[]): Arguments {
  const [first = '', ...others] = words;
  const form = /^--(?:stat|shortstat|numstat|name-only|name-status)$/.test(first) ? first : undefined;
  const named = form === undefined ? words : others;
  // Splitting at two dots turns `a...b` into `a` and `.b`, and the second fails as a revision, so
  // the form with three dots is refused.
  const revisions = named.length === 1 ? named[0]!.split('..') : [...named];
  if (revisions.length !== 2 || !revisions.every(isRevision)) return undefined;
  return ['diff', ...NO_PROGRAMS, ...(form === undefined ? [] : [form]), ...revisions, '--'];
}

function revParseArgs(words: readonly string[]): Arguments {
  if (words.length === 1 && /^--(?:show-toplevel|is-inside-work-tree|is-bare-repository)$/.test(words[0]!)) {
    return ['rev-parse', words[0]!];
  }
  // Read from the end: `--short HEAD` gives `HEAD` as revision and `--short` as form. No words at
  // all give an empty revision, which is refused.
  const [revision = '', form, ...more] = words.toReversed();
  const isKnownForm = form === undefined || /^--(?:short|abbrev-ref|verify)$/.test(form);
  if (more.length > 0 || !isKnownForm || !isRevision(revision)) return undefined;
  return ['rev-parse', ...(form === undefined ? [] : [form]), revision];
}

/** What git is given in place of these words, without the program; nothing for anything but a known question. */
export function readOnlyGitArgv([program, subcommand, ...words]: readonly string[]): readonly string[] | undefined {
  if (program !== 'git' || subcommand === undefined || words.length + 2 > MAX_WORDS) return undefined;
  let length = program.length + subcommand.length;
  for (const word of words) {
    length += word.length;
    // oxlint-disable-next-line no-control-regex
    if (word === '' || /[\0-\x1f\x7f]/.test(word) || length > MAX_CHARACTERS) return undefined;
  }
  const known = rewrite(subcommand, words);
  // The settings must stand before the subcommand, where git reads `-c` as its own option. The
  // list is frozen, so what was decided here cannot be altered later.
  return known && Object.freeze([...LEADING, ...known]);
}

function rewrite(subcommand: string, words: readonly string[]): Arguments {
  switch (subcommand) {
    case 'log':
    case 'show':
      return readOnlyLogShowArgs(subcommand, words);
    case 'diff':
      return diffArgs(words);
    case 'rev-parse':
      return revParseArgs(words);
    case 'branch':
      return readOnlyBranchArgs(words);
    default:
      return undefined;
  }
}
