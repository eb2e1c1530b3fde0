// What destroys data even in a container that is thrown away: the folder of the project is still the user's.
import { ArgumentReading } from '../operands/argument-reading.ts';
import { hasInlineInterpreterCode } from './guest-inline-code.ts';
import { MAX_GUEST_RUNNERS, unwrapGuestRunner } from './guest-runners.ts';
import { commandName } from '../programs/program-names.ts';

const ALWAYS = new Set(['rm', 'unlink', 'shred', 'dd', 'sudo', 'doas', 'su', 'truncate']);

export interface GitInvocation {
  readonly sub: string;
  readonly rest: readonly string[];
  readonly index: number;
}

/** Nothing for a call with an option that could change what git does. */
export function splitGitInvocation(words: readonly string[]): GitInvocation | undefined {
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (!word.startsWith('-')) return { sub: word, rest: words.slice(index + 1), index };
    if (/^(?:-C|--git-dir|--work-tree)$/.test(word)) index++;
    else if (!/^(?:--(?:git-dir|work-tree)=.*|--no-pager|-P|--bare|--no-replace-objects)$/s.test(word))
      return undefined;
  }
  return undefined;
}

/** One of the letters stands in a cluster of short options, before a letter whose value begins. */
export function gitClusterHas(word: string, letters: string, stops = ''): boolean {
  if (!/^-[^-]/.test(word)) return false;
  for (const letter of word.slice(1)) {
    if (letters.includes(letter)) return true;
    if (stops.includes(letter)) return false;
  }
  return false;
}

/** The name of a branch that is made doesn't count. */
export function gitCheckoutOperands(words: readonly string[]): number {
  let count = 0;
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (word === '--') return count + words.length - index - 1;
    if (/^-[A-Za-z]*[bB]$/.test(word)) index++;
    else if (!word.startsWith('-')) count++;
  }
  return count;
}

export const firstOperand = (words: readonly string[]): string | undefined =>
  words.find((word) => !word.startsWith('-'));

function destroysInGit(sub: string, words: readonly string[]): boolean {
  const given = new ArgumentReading(words);
  const cluster = (letters: string, stops?: string) => words.some((word) => gitClusterHas(word, letters, stops));
  const operandIs = (...names: string[]) => names.includes(firstOperand(words) ?? '');
  switch (sub) {
    case 'clean':
    case 'gc':
    case 'prune':
    case 'filter-branch':
    case 'replace':
      return true;
    case 'reset':
      return given.long('hard');
    case 'checkout': {
      const isForced = cluster('fB', 'b') || given.long('force');
      return isForced || words.includes('--') || words.includes('.') || gitCheckoutOperands(words) >= 2;
    }
    case 'switch':
      return cluster('fC', 'c') || given.long('force', 'discard-changes', 'force-create');
    case 'restore':
      return !(cluster('S') || given.longExactly('staged')) || cluster('W') || given.long('worktree');
    case 'stash':
      return words.includes('drop') || words.includes('clear');
    case 'branch':
      return cluster('dDfMC', 'u') || given.long('delete', 'force');
    case 'tag':
      return cluster('df', 'mFun') || given.long('delete', 'force');
    case 'fetch':
    case 'pull':
      return (
        cluster('pPf', 'jo') ||
        given.long('prune', 'prune-tags', 'force') ||
        words.some((word) => word.startsWith('+') && word.includes(':'))
      );
    case 'remote':
      return operandIs('remove', 'rm', 'prune');
    case 'mv':
      return cluster('f') || given.long('force');
    case 'merge':
    case 'rebase':
    case 'cherry-pick':
    case 'revert':
    case 'am':
      return given.long('abort', 'skip', 'quit');
    case 'rm':
      return !given.longExactly('cached');
    case 'reflog':
      return operandIs('expire', 'delete');
    case 'worktree':
    case 'notes':
      return operandIs('remove', 'prune');
    case 'update-ref':
    case 'symbolic-ref':
      return cluster('d', 'm') || given.long('delete');
    case 'push':
      return (
        cluster('df', 'o') ||
        words.some((word) => /^[:+]/.test(word)) ||
        given.long('delete', 'force', 'force-with-lease', 'force-if-includes', 'prune', 'mirror')
      );
    default:
      return false;
  }
}

export function isGuestDestructiveArgv(argv: readonly string[], depth = 0): boolean {
  const [program = '', ...words] = argv;
  const name = commandName(program);
  if (ALWAYS.has(name) || name.startsWith('mkfs') || hasInlineInterpreterCode(name, words)) return true;
  switch (name) {
    case 'find':
      // its commands run for whatever it finds
      return words.some(
        (word, at) =>
          word === '-delete' ||
          (/^-(?:exec|ok)(?:dir)?$/.test(word) && isGuestDestructiveArgv(words.slice(at + 1), depth)),
      );
    case 'rsync':
      return words.some((word) => /^--(?:del|remove-so)/.test(word));
    case 'tar':
      return words.some((word) => word.startsWith('--remove'));
    case 'git': {
      const git = splitGitInvocation(words);
      return git !== undefined && destroysInGit(git.sub, git.rest);
    }
  }
  const inner = depth < MAX_GUEST_RUNNERS ? unwrapGuestRunner(argv) : undefined;
  return inner !== undefined && inner.length > 0 && isGuestDestructiveArgv(inner, depth + 1);
}
