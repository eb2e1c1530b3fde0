import { type GuestGrammar, type GuestGrammars, isPlainOperand as plain } from './guest-grammar.ts';

const list = (text: string): readonly string[] => (text.trim() === '' ? [] : text.trim().split(/\s+/));

const SCP_SOURCE = /^[\w.-]+@[A-Za-z\d.-]+:[\w./~-]+$/;
const REF = /^\+?[\w@./~^{}-]+(?::[\w@./~^{}-]*)?$/;

/** Git runs a program for sources such as "ext::sh -c ...". */
export function isGuestGitSource(word: string): boolean {
  if (word.includes('::') || /^(?:ext:|-)/i.test(word)) return false;
  return /^(?:https?|ssh|git):\/\//i.test(word) || SCP_SOURCE.test(word) || plain(word);
}

const isRef = (word: string) => REF.test(word);
const sourceOrRef = (word: string) => isGuestGitSource(word) || isRef(word);
const isStash = (word: string) => /^(?:stash@\{\d+\}|\d+)$/.test(word);

const row = (
  flags: string,
  values = '',
  short = '',
  shortValues = '',
  rest: Pick<GuestGrammar, 'positional' | 'subcommands' | 'restAfterDoubleDash' | 'textValues'> = {},
): GuestGrammar => ({ flags: list(flags), values: list(values), short, shortValues, ...rest });

const ref = { positional: isRef };
const files = { positional: plain, restAfterDoubleDash: true } as const;
const message = { textValues: list('--message -m') };
const replay = row('--no-edit --no-commit --continue --abort --skip', '', 'nx', '', ref);
const moving = '--quiet --detach --track --no-track';

export const gitGuestGrammars: GuestGrammars = Object.freeze({
  clone: row(
    `--single-branch --no-single-branch --recurse-submodules --recursive --shallow-submodules --quiet --no-checkout
     --sparse --no-tags --bare --progress`,
    '--depth --branch --filter --origin --shallow-since',
    'qn',
    'bo',
    { positional: isGuestGitSource },
  ),
  fetch: row(
    '--all --prune --tags --unshallow --quiet --no-tags --force --progress --prune-tags',
    '--depth --shallow-since',
    'ptqf',
    '',
    { positional: sourceOrRef },
  ),
  pull: row(
    '--ff-only --rebase --no-rebase --quiet --all --tags --no-edit --ff --no-ff --autostash --progress',
    '--depth',
    'rq',
    '',
    { positional: sourceOrRef },
  ),
  status: row(
    `--short --branch --porcelain --ignored --long -uno -uall --untracked-files=no --untracked-files=all
     --untracked-files=normal`,
    '',
    'sbz',
    '',
    { positional: plain },
  ),
  checkout: row(moving, '-b -B', 'qt', '', ref),
  switch: row(moving, '--create -c -C', 'qt', '', ref),
  branch: row(
    '--all --remotes --list --verbose -vv --show-current --merged --no-merged',
    '--set-upstream-to --sort --format',
    'arlvdm',
    'u',
    { ...ref, textValues: list('--sort --format') },
  ),
  add: row('--all --update --intent-to-add --force --verbose --dry-run', '', 'AuNfvn', '', files),
  commit: row(
    '--all --quiet --allow-empty --amend --no-edit --no-verify --signoff',
    '--message --file --author --date',
    'aqsn',
    'mF',
    { textValues: list('--message -m --author --date') },
  ),
  restore: row('--staged --quiet', '--source', 'Sq', 's', files),
  reset: row('--soft --mixed --quiet --keep --merge', '', 'q', '', {
    positional: (word) => isRef(word) || plain(word),
    restAfterDoubleDash: true,
  }),
  stash: row('--include-untracked --keep-index --quiet --index', '--message', 'ukq', 'm', {
    ...message,
    subcommands: list('push list show pop apply'),
    positional: isStash,
  }),
  merge: row(
    '--no-ff --ff-only --ff --no-edit --abort --continue --squash --quiet --no-commit',
    '--message',
    'q',
    'm',
    { ...message, ...ref },
  ),
  rebase: row('--continue --abort --skip --autostash --quiet --no-autostash', '--onto', 'q', '', ref),
  'cherry-pick': replay,
  revert: replay,
  tag: row('--list --annotate --force --delete', '--message', 'lafd', 'm', { ...message, ...ref }),
  init: row('--quiet --bare', '--initial-branch', 'q', 'b', { positional: plain }),
  mv: row('--force --dry-run --verbose', '', 'fnvk', '', { positional: plain }),
  rm: row('--cached --quiet --dry-run', '', 'rqn', '', files),
  apply: row('--check --stat --3way --index --cached --reverse --verbose', '-p', 'R3v', '', { positional: plain }),
  grep: row(
    `--line-number --ignore-case --files-with-matches --count --cached --untracked --no-index --word-regexp
     --extended-regexp --fixed-strings --invert-match --recurse-submodules`,
    '-e --max-depth',
    'nilwEFcvhHIrPz',
    'eABC',
    { textValues: ['-e'], positional: (word) => !word.startsWith('-'), restAfterDoubleDash: true },
  ),
  submodule: row('--init --recursive --quiet --remote', '', 'q', '', {
    subcommands: list('update init status sync'),
    positional: plain,
  }),
  remote: row('--verbose', '', 'v', '', {
    subcommands: list('add show get-url set-url rename remove prune'),
    positional: sourceOrRef,
  }),
  clean: row('', '', '', '', { positional: plain }),
  version: {},
});
