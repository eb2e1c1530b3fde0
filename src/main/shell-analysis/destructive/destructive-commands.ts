// Whether a command could destroy data, as far as its words are literal. Where a word that is not could change the
// answer, it counts as destructive: no rule allows such a command without a question.
import { ArgumentReading } from '../operands/argument-reading.ts';
import { findCommandHeads, possibleHeads } from '../programs/command-heads.ts';
import type { StaticArgv } from '../contracts.ts';
import { isDestructiveGit } from './destructive-git.ts';
import { leadingValueOptionsOf } from '../programs/leading-options.ts';
import { normalizedProgramName } from '../programs/program-names.ts';
import { bindWrapperChain } from '../programs/wrapper-binding.ts';

/**
 * A program listed here counts whatever its words are, so even `fdisk -l` is destructive.
 */
const OVERWRITING = new Set([
  'shred',
  'srm',
  'wipe',
  'wipefs',
  'blkdiscard',
  'truncate',
  'fdisk',
  'sfdisk',
  'sgdisk',
  'parted',
  'mke2fs',
  'mkswap',
]);
const ALWAYS = new Set([
  'dropdb',
  'dropuser',
  'userdel',
  'groupdel',
  'lvremove',
  'vgremove',
  'pvremove',
  'shutdown',
  'reboot',
  'halt',
  'poweroff',
  'bfg',
  'git-filter-repo',
]);
const CONTAINERS = new Set(['docker', 'podman', 'nerdctl', 'docker-compose']);
/**
 * Matched against the second positional word, the operation behind the service: `rb` in `aws s3
 * rb`, `terminate-instances` in `aws ec2 terminate-instances`.
 */
const AWS_DELETIONS = /^(?:rm|rb|delete-|terminate-|remove-|deregister-|purge-)/;

/**
 * Accepts one operator per clause, as in u+x,g+w or -w. A mode outside this form, such as u+x-w,
 * is not ordinary for isOrdinaryMode and therefore counts as destructive.
 */
const isSymbolicMode = (word: string) => /^[ugoa]*[-+=][rwxXstugo]*(?:,[ugoa]*[-+=][rwxXstugo]*)*$/.test(word);
/** Neither writable for everybody nor run with the rights of its owner. */
function isOrdinaryMode(mode: string | undefined): boolean {
  if (mode === undefined) return false;
  if (/^[0-7]{3,4}$/.test(mode)) {
    // The mask holds setuid, setgid and write for others. 755 leaves 0 and is ordinary, 777 leaves
    // 0o002 and 4755 leaves 0o4000, so both are not.
    const bits = Number.parseInt(mode, 8);
    return (bits & 0o6002) === 0;
  }
  if (!isSymbolicMode(mode)) return false;
  // u+x,g+w passes because neither clause names o or a before the w. o+w fails on the first
  // alternative and u+s on the second, while o-w passes since it takes a right away.
  return !mode.split(',').some((clause) => /^[ugoa]*[oa][ugoa]*[+=].*w|[+=].*s/.test(clause));
}

function changesPermissions(program: string, words: StaticArgv): boolean {
  const isChmod = program === 'chmod';
  // In `chmod -w file` the mode looks like an option. The predicate keeps it among the operands;
  // otherwise operands[0] would be the file name and the command would count as destructive.
  const given = new ArgumentReading(words, isChmod ? isSymbolicMode : undefined);
  if (given.hasUnknownOption || given.short('R') || given.long('recursive')) return true;
  // With --reference the rights come from another file, so the words do not show them. The other
  // programs that reach this point count only when recursive or when an option is unknown.
  return isChmod && (given.long('reference') || !isOrdinaryMode(given.operands[0]));
}

function fileCommandDestroys(program: string, words: StaticArgv): boolean {
  const given = new ArgumentReading(words);
  if (OVERWRITING.has(program) || program.startsWith('mkfs')) return true;
  switch (program) {
    case 'rm':
      return given.hasUnknownOption || given.short('rRf') || given.long('recursive', 'force', 'no-preserve-root');
    case 'dd':
      // dd writes to standard output unless of= names a target, and a word that is not literal
      // could turn out to be that operand.
      return words.some((word) => word === undefined || /^of=/i.test(word));
    case 'chmod':
    case 'chown':
    case 'chgrp':
    case 'chattr':
    case 'setfacl':
      return changesPermissions(program, words);
    case 'find':
      // A command behind -exec is not judged here: anyHead tests it as a head of its own, so in
      // `find . -exec rm -rf {} ;` the rm rule answers.
      return words.includes(undefined) || words.includes('-delete');
    default:
      return false;
  }
}

function containerDestroys(program: string, given: ArgumentReading): boolean {
  // Three positions reach a verb that stands behind a group, as in `docker system prune` or
  // `docker compose down`.
  const verbs = given.positionals(leadingValueOptionsOf(program)).slice(0, 3);
  if (verbs.some((verb) => verb === undefined || ['prune', 'rm', 'rmi'].includes(verb))) return true;
  return verbs.includes('down') && (given.short('v') || given.long('volumes', 'rmi'));
}

function terraformDestroys(program: string, given: ArgumentReading): boolean {
  const [verb, next] = given.positionals(leadingValueOptionsOf(program));
  // Bare `terraform` does nothing, but options without a verb, or a verb that is not literal,
  // leave the action open and count.
  if (verb === undefined) return given.words.length > 0;
  if (verb === 'destroy') return true;
  if (verb === 'state') return next === undefined || next === 'rm';
  return (
    verb === 'apply' && given.words.some((word) => word === undefined || word === '-destroy' || word === '--destroy')
  );
}

function githubDestroys(given: ArgumentReading): boolean {
  const verbs = given.positionals(leadingValueOptionsOf('gh')).slice(0, 3);
  if (verbs.some((verb) => verb === undefined || verb === 'delete')) return true;
  if (verbs[0] !== 'api') return false;
  return given.words.some((word, i) => {
    // The method can share a word with its option (`-Xdelete`, `--method=DELETE`) or follow it
    // (`-X delete`). The pattern needs a character after the option, so a lone `-X` yields nothing
    // attached and the next word is taken. If that one is absent or not literal, the call counts.
    const attached = /^(?:-X|--method)=?([^]+)$/.exec(word ?? '')?.[1];
    const method = word === '-X' || word === '--method' ? given.words[i + 1] : attached;
    const isMethod = word === '-X' || word === '--method' || attached !== undefined;
    return isMethod && (method === undefined || method.toUpperCase() === 'DELETE');
  });
}

function awsDestroys(given: ArgumentReading): boolean {
  const verbs = given.positionals(leadingValueOptionsOf('aws'));
  if (given.words.some((word) => word === undefined || word === '--delete')) return true;
  return AWS_DELETIONS.test(verbs[1] ?? '') || (verbs.length > 1 && verbs[1] === undefined);
}

function toolCommandDestroys(program: string, words: StaticArgv): boolean {
  if (ALWAYS.has(program)) return true;
  if (program === 'git') return isDestructiveGit(words);
  const given = new ArgumentReading(words);
  // Skips leading options with their values, so in `kubectl -n a delete pod x` the verb is
  // `delete` and not `a`. Without a literal verb the answer is true for any list of names, unless
  // there are no words at all.
  const firstIs = (...names: string[]) => {
    const [verb] = given.positionals(leadingValueOptionsOf(program));
    return verb === undefined ? words.length > 0 : names.includes(verb);
  };
  if (CONTAINERS.has(program)) return containerDestroys(program, given);
  switch (program) {
    case 'tee':
      // tee empties the files it is given unless told to append; without operands it merely passes
      // its input on.
      return given.operands.length > 0 && !(given.short('a') || given.longExactly('append'));
    case 'kubectl':
      return firstIs('delete', 'drain') || (firstIs('apply', 'replace') && given.long('prune', 'force'));
    case 'gh':
      return githubDestroys(given);
    case 'helm':
      return firstIs('uninstall', 'delete', 'del', 'un');
    case 'terraform':
    case 'tofu':
      return terraformDestroys(program, given);
    case 'aws':
      return awsDestroys(given);
    case 'rsync':
      return given.hasUnknownOption || given.long('delete', 'remove-source-files') || words.some(deletesWhileSyncing);
    case 'ln':
      return given.hasUnknownOption || given.short('f') || given.long('force');
    case 'npm':
    case 'pnpm':
    case 'yarn':
      // npm accepts shortened command names, so `unpub` counts, while `uninstall` is no beginning
      // of `unpublish`. The second position covers `yarn npm unpublish`.
      return given
        .positionals(leadingValueOptionsOf(program))
        .slice(0, 2)
        .some((verb) => verb === undefined || (verb.length >= 3 && 'unpublish'.startsWith(verb)));
    case 'xattr':
      return given.hasUnknownOption || given.short('cd');
    case 'redis-cli':
      return words.some((word) => word === undefined || /flush(?:all|db)/i.test(word));
    default:
      return false;
  }
}

/** "--delete" and its kin: "--delete-after", "--del". */
const deletesWhileSyncing = (word: string | undefined) => /^--del(?:ete.*)?$/.test(word ?? '');

/** Text that a wrapper gives to a shell, cut into words as a shell would roughly do. */
function codeWords(argv: StaticArgv): string[] {
  // For `watch 'date; rm -rf x'` this gives date, rm, -rf, x. Quotes are cut away too, so the
  // limits of quoted text inside the code are lost.
  const { code } = bindWrapperChain(argv, argv.length);
  const text = code && argv.slice(code.range.from, code.range.to).join(' ');
  return text ? text.split(/[\s;&|()<>`'"]+/).filter(Boolean) : [];
}

function anyHead(argv: StaticArgv, destroys: (program: string, words: StaticArgv) => boolean): boolean {
  // A head that is not literal names no program to judge and answers false; the check on isOpen
  // below handles a wrapper whose command is unknown.
  const test = (words: StaticArgv) =>
    words[0] !== undefined && destroys(normalizedProgramName(words[0]), words.slice(1));
  const heads = findCommandHeads(argv);
  // a wrapper runs something that no word settles
  const isOpen = heads.ambiguous && heads.headIndexes.size === 0 && argv[0] !== undefined;
  // In `nice ?` the wrapper is literal but what it runs is not, so no rule could match and the
  // command has to count here.
  if (isOpen && argv.includes(undefined)) return true;
  const code = codeWords(argv);
  // Code words are tried from each position, since the cut has removed the separators that would
  // show where a command begins. Text that is only an argument inside the code can therefore match
  // as well.
  return possibleHeads(heads).some((index) => test(argv.slice(index))) || code.some((_, i) => test(code.slice(i)));
}

export const isDestructiveFileCommandArgv = (argv: StaticArgv): boolean => anyHead(argv, fileCommandDestroys);
export const isDestructiveToolCommandArgv = (argv: StaticArgv): boolean => anyHead(argv, toolCommandDestroys);
export const isDestructiveCommandArgv = (argv: StaticArgv): boolean =>
  isDestructiveFileCommandArgv(argv) || isDestructiveToolCommandArgv(argv);
