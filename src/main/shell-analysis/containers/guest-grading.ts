// Which commands may run without a question in a container that is thrown away: those whose programs are all known, and
// whose effects stay there.
import { gitGuestGrammars } from './guest-git-grammars.ts';
import { isGuestDestructiveArgv, splitGitInvocation } from './guest-destructive.ts';
import {
  isGuestSubcommandArgv,
  isPlainOperand,
  matchesGuestGrammar,
  matchesTransferArgv,
  rowOf,
} from './guest-grammar.ts';
import {
  goModGrammar,
  guestProgramGrammars,
  guestVerbGrammars,
  pipGuestGrammars,
  transferOptions,
  uvGuestGrammars,
  uvPythonGrammar,
} from './guest-grammar-tables.ts';
import { parsePythonInvocation } from './guest-inline-code.ts';
import { guestVerbOf, isPythonName, MAX_GUEST_RUNNERS, unwrapGuestRunner } from './guest-runners.ts';
import { type LeafCommand, listShellLeafCommands } from '../leaf-commands.ts';
import { isReadOnlyLeafCommand, isRefusedReader } from '../read-only/read-only-commands.ts';

/**
 * The worst finding decides: one destructive leaf outweighs the rest. A text that cannot be parsed
 * or holds no command is 'unlisted'.
 */
export type GuestGrade = 'destructive' | 'unlisted' | 'local';

const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

const LOCAL = set(`
  mkdir rmdir touch cp mv ln chmod chown chgrp install tee split patch mktemp md5sum sha1sum sha256sum sha512sum xxd od
  hexdump strings unzip gzip gunzip zcat bzip2 bunzip2 xz unxz zstd unzstd base64 jq nproc free lscpu : set unset exit
  wait shift umask pushd popd read [ make ninja pytest py.test tsc awk gawk`);
/**
 * Yarn takes a first word that is none of its verbs as a package script, so its own names must be
 * told apart. A name in this set is not accepted by that: `yarn publish` goes on to the yarn row
 * of guestVerbGrammars, finds no entry and is refused.
 */
const YARN_VERBS = set(`
  add audit autoclean bin cache check config create dedupe dlx exec explain generate-lock-entry global help import info
  init install licenses link list login logout node npm outdated owner pack patch plugin policies publish rebuild remove
  run search set stage tag team test unlink unplug up upgrade upgrade-interactive version versions why workspace
  workspaces`);
const COMPILERS = set('gcc g++ cc c++ clang clang++');
/** No plug-ins, no words passed on to other programs behind a ",". */
const COMPILER_OPTION = new RegExp(
  [
    '-O[0123sgz]?|-g[0-3]?|-[cSEovxw]|-[ILlDU].+|-isystem.*|-include|-W[a-z][^,]*|-std=.*|-march=.*|-pedantic.*',
    '-f(?!plugin)(?!use-ld=.*/)[a-z][a-z0-9+-]*(?:=[^,]*)?|-m[a-z0-9-]+(?:=[^,]*)?',
    '-pthread|-shared|-static|-pie|-no-pie|-rdynamic|-M[MDFTPG]?',
  ]
    .map((forms) => `^(?:${forms})$`)
    .join('|'),
  's',
);
/** Ends in a program that the shell would start by itself, or overwrites a disk. */
const RAW_DESTRUCTION = /:\s*\(\s*\)\s*\{[^}]*:\s*\|\s*:|>\s*\/dev\/(?:sd|hd|vd|nvme|mmcblk|disk|dm-)/;

/**
 * Bash itself opens a connection when a redirect names such a path, `/dev/tcp/host/80` for
 * instance, so no program name would show it.
 */
export const isNetworkDevicePath = (text: string): boolean => /^\/dev\/(?:tcp|udp)\//.test(text);

const CMAKE_VALUES = set('-S -B -G --build -j --parallel --config --target -t --install --prefix');
const CMAKE_FLAGS = set('--fresh -Wno-dev --verbose');
const CMAKE_DEFINITIONS = set('CMAKE_BUILD_TYPE CMAKE_INSTALL_PREFIX CMAKE_EXPORT_COMPILE_COMMANDS');

const isCmakeValue = (value: string | undefined) =>
  value !== undefined && (isPlainOperand(value) || /^\d+$/.test(value));

function isLocalCmake(words: readonly string[]): boolean {
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    const definition = /^-D([^=:]+)/.exec(word)?.[1];
    if (definition !== undefined) {
      // `-DCMAKE_BUILD_TYPE=Release` yields `CMAKE_BUILD_TYPE`, which is listed.
      // `-DCMAKE_CXX_COMPILER=x` is refused, and a project's own `-DFOO=1` passes.
      if (definition.startsWith('CMAKE_') && !CMAKE_DEFINITIONS.has(definition)) return false;
    } else if (CMAKE_VALUES.has(word)) {
      // The value may be absent: in `-j --target app` the next word stays in place and is checked
      // as an option. `-j 8` skips the 8, and `--prefix /usr` fails since `/usr` is no plain
      // operand.
      const next = words[index + 1];
      if (isCmakeValue(next)) index++;
      else if (next !== undefined && !next.startsWith('-')) return false;
    } else if (!CMAKE_FLAGS.has(word) && !/^-[SBG][^-/]/.test(word) && !isPlainOperand(word)) return false;
  }
  return true;
}

const sedWithoutEdit = (words: readonly string[]) =>
  words.filter((word) => !/^(?:-i.*|--in-place(?:=.*)?)$/s.test(word));

/**
 * Once a runner or an edit option is gone, argv is shorter than the leaf's own, so the dollar
 * flags are rebuilt to its length. All are false because the grading asks isGuestEligibleLeaf
 * first, which turns away expansions.
 */
function isReader(leaf: LeafCommand, argv: readonly string[]): boolean {
  const known = { ...leaf, argv: [...argv], argvHasExpandableDollar: argv.map(() => false) };
  return isReadOnlyLeafCommand(known, { ignoreRedirects: true });
}

export function isGuestLocalArgv(leaf: LeafCommand, argv: readonly string[], depth = 0): boolean {
  const [program, ...words] = argv;
  // A leaf that names no program passes only if no wrapper was stripped from it.
  if (program === undefined) return leaf.strippedWrappers.length === 0;
  const verb = guestVerbOf(program);
  if (verb === undefined || words.some(isNetworkDevicePath)) return false;
  const inner = unwrapGuestRunner(argv);
  // The inner command is graded from the start. Four nested runners are unwrapped, a fifth is
  // refused at depth 4. An empty list, from an unknown option or a runner with nothing behind it,
  // is refused too.
  if (inner) return depth < MAX_GUEST_RUNNERS && inner.length > 0 && isGuestLocalArgv(leaf, inner, depth + 1);
  // Must stay ahead of the next line, which would accept the same program by its name alone.
  if (isRefusedReader(verb, words)) return false;
  if (isReader(leaf, argv) || LOCAL.has(verb)) return true;
  if (isPythonName(verb)) {
    const { module, moduleArgs } = parsePythonInvocation(words);
    const name = module?.split('.', 1)[0]; // "pip.__main__" is pip
    // `python -m pip install x` is held to the same table as `pip install x`. Without `-m` the
    // name is undefined, so scripts and inline code pass.
    return name === 'pip' ? isGuestSubcommandArgv(pipGuestGrammars, moduleArgs) : name !== 'twine';
  }
  if (COMPILERS.has(verb)) {
    return words.every((word) =>
      word.startsWith('-') ? COMPILER_OPTION.test(word) : isPlainOperand(word) && !word.startsWith('@'),
    );
  }
  const transfer = rowOf(transferOptions, verb);
  // Addresses contain colons, which a plain operand may not, so these programs have a matcher of
  // their own.
  if (transfer) return matchesTransferArgv(words, transfer);
  switch (verb) {
    case 'sed':
      // `sed -i s/a/b/ f` is judged as `sed s/a/b/ f`.
      return isReader(leaf, [program, ...sedWithoutEdit(words)]);
    case 'node':
    case 'ruby':
    case 'perl':
    case 'php':
      return true;
    case 'java':
    case 'javac':
      // `@` names a file of arguments, `-XX:OnError=` and its kin start a command, and `-J` hands
      // an option to the JVM beneath javac.
      return !words.some((word) => /^(?:@|-XX:On|-J)/.test(word));
    case 'cmake':
      return isLocalCmake(words);
    case 'git':
      return isLocalGit(leaf, words);
    case 'uv':
      // uvGuestGrammars has no row for `pip` or `python`, so both must be caught before it. `uv
      // run` was already unwrapped above.
      if (words[0] === 'pip') return isGuestSubcommandArgv(pipGuestGrammars, words.slice(1));
      if (words[0] === 'python') return matchesGuestGrammar(words.slice(1), uvPythonGrammar);
      return isGuestSubcommandArgv(uvGuestGrammars, words);
    case 'yarn': {
      const script = words.find((word) => !word.startsWith('-'));
      // The script must be the first word: in `yarn --cwd app build` the word found is `app`, not
      // words[0], and the call is refused.
      if (script !== undefined && !YARN_VERBS.has(script) && /^[\w:.-]+$/.test(script)) return script === words[0];
      break;
    }
    case 'go':
      if (words[0] === 'mod') return matchesGuestGrammar(words.slice(1), goModGrammar);
      break;
  }
  const grammar = rowOf(guestProgramGrammars, verb);
  // `tar xzf a.tgz` is matched as `-xzf a.tgz`, where `f` takes the next word as its value.
  if (grammar) return matchesGuestGrammar(verb === 'tar' ? withDash(words) : words, grammar);
  const table = rowOf(guestVerbGrammars, verb);
  return table !== undefined && isGuestSubcommandArgv(table, words);
}

/** The old way to give tar its letters. */
const withDash = ([first, ...rest]: readonly string[]) =>
  first === undefined ? [] : [first.startsWith('-') ? first : `-${first}`, ...rest];

function isLocalGit(leaf: LeafCommand, words: readonly string[]): boolean {
  const git = splitGitInvocation(words);
  if (!git) return false;
  const grammar = rowOf(gitGuestGrammars, git.sub);
  // A listed subcommand is decided by its grammar alone; the others must count as reading.
  return grammar ? matchesGuestGrammar(git.rest, grammar) : isReader(leaf, ['git', git.sub, ...git.rest]);
}

export function isGuestEligibleLeaf(leaf: LeafCommand): boolean {
  const { hasExpansion, hasCommandSubstitution, hasProcessSubstitution, assignments, strippedWrappers } = leaf;
  // With any of these, the words seen here are not surely what will run.
  if (hasExpansion || hasCommandSubstitution || hasProcessSubstitution || assignments.length > 0) return false;
  // xargs appends words from its input, so the argv is not complete.
  if (strippedWrappers.includes('xargs')) return false;
  return ![...leaf.redirectTargets, ...leaf.inputRedirectTargets].some(isNetworkDevicePath);
}

export function gradeDisposableGuestShellCommand(command: string): GuestGrade {
  if (RAW_DESTRUCTION.test(command)) return 'destructive';
  const { leaves, parseError } = listLeaves(command);
  if (!parseError && leaves.some(({ argv }) => isGuestDestructiveArgv(argv))) return 'destructive';
  // `every` is true for an empty list, so without this test a text with no commands would be
  // 'local'.
  if (parseError || leaves.length === 0) return 'unlisted';
  return leaves.every((leaf) => isGuestEligibleLeaf(leaf) && isGuestLocalArgv(leaf, leaf.argv)) ? 'local' : 'unlisted';
}

/**
 * Turns an exception into a parse error, so that a failing parser leads to 'unlisted' and not to a
 * crash of the caller.
 */
function listLeaves(command: string): ReturnType<typeof listShellLeafCommands> {
  try {
    return listShellLeafCommands(command, 'bash');
  } catch {
    return { leaves: [], parseError: true }; // the parser itself is gone
  }
}
