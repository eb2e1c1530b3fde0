import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import type { FilesystemPolicy, PathEntry } from '../contracts.ts';
import { mountIdentity } from './mount-identity.ts';
import { quoteWrapperArgument, tokenizeWrapperCommand } from './wrapper-tokens.ts';

// What the runtime answers on Linux is one call of bubblewrap. Each of its options is known here, or the command does not
// run. It is then written anew with just the mounts that our own policy asks for.

const OPERANDS: Readonly<Record<string, number>> = {
  '--new-session': 0,
  '--die-with-parent': 0,
  '--unshare-net': 0,
  '--unshare-pid': 0,
  '--unshare-user': 0,
  '--disable-userns': 0,
  '--cap-drop': 1,
  '--cap-add': 1,
  '--tmpfs': 1,
  '--dev': 1,
  '--proc': 1,
  '--remount-ro': 1,
  '--unsetenv': 1,
  '--bind': 2,
  '--ro-bind': 2,
  '--setenv': 2,
};
const REQUIRED = ['--new-session', '--die-with-parent', '--unshare-net', '--unshare-pid', '--unshare-user'];
const MOUNTS = new Set(['--tmpfs', '--bind', '--ro-bind', '--dev', '--proc']);

interface Option {
  readonly option: string;
  readonly operands: readonly string[];
  /** Of mounts. */
  readonly identity?: string;
}

export interface LinuxWrapperNeeds {
  readonly policy?: FilesystemPolicy;
  /** Through these the inside reaches the proxy. */
  readonly sockets: readonly string[];
  /** Folders that do not exist and must not be made by the command: each is covered by an empty one. */
  readonly absentFolders?: readonly string[];
  /** Found while the runtime was at work, which knows nothing of them: nothing in them can be written. */
  readonly readOnlyPaths?: readonly string[];
}

export interface CheckedWrapper {
  readonly argv: readonly string[];
  /** What the runtime sets for the command, out of the argument list, which others can read. */
  readonly env: Readonly<Record<string, string>>;
}

export function checkLinuxWrappedCommand(argv: readonly string[], needs: LinuxWrapperNeeds): CheckedWrapper {
  const [shell, flag, text] = argv;
  if (argv.length !== 3 || flag !== '-c' || !shell || text === undefined) {
    throw new Error('Linux sandbox wrapper has an unexpected command shape');
  }
  const { options, command } = parse(text);
  checkIsolation(options);
  const env = Object.fromEntries(options.flatMap(({ option, operands }) => (option === '--setenv' ? [operands] : [])));
  const kept = options.filter((each) => each.option !== '--setenv' && isOurs(each, needs));
  const guards = [
    ...(needs.absentFolders ?? []).map((path) => mount('--tmpfs', [path])),
    ...(needs.readOnlyPaths ?? []).map((path) => mount('--ro-bind', [path, path])),
  ];
  const mounted = [...withNestedMounts(kept, needs.policy), ...guards];
  const words = [...mounted, ...readOnlyMasks(mounted)].flatMap(({ option, operands }) => [option, ...operands]);
  const line = ['bwrap', ...words, '--'].map(quoteWrapperArgument).join(' ');
  return { argv: [shell, '-c', `${line} ${command}`], env };
}

function parse(text: string): { options: Option[]; command: string } {
  const tokens = tokenizeWrapperCommand(text, 'Linux sandbox wrapper');
  if (basename(tokens[0]?.value ?? '') !== 'bwrap') throw new Error('Linux sandbox wrapper does not invoke bubblewrap');
  const options: Option[] = [];
  let at = 1;
  while (at < tokens.length && tokens[at]!.value !== '--') {
    const option = tokens[at]!.value;
    const count = Object.hasOwn(OPERANDS, option) ? OPERANDS[option]! : undefined;
    if (count === undefined) throw new Error(`Linux sandbox wrapper has an unsupported option: ${option}`);
    const operands = tokens.slice(at + 1, at + 1 + count).map(({ value }) => value);
    if (operands.length < count || operands.includes('--')) {
      throw new Error(`Linux sandbox wrapper has a missing operand: ${option}`);
    }
    options.push(MOUNTS.has(option) ? mount(option, operands) : { option, operands });
    at += 1 + count;
  }
  const rest = tokens.slice(at + 1);
  if (tokens[at]?.value !== '--' || rest.length !== 3 || rest[1]!.value !== '-c') {
    throw new Error('Linux sandbox wrapper has no command separator');
  }
  return { options, command: text.slice(rest[0]!.start) };
}

function mount(option: string, operands: readonly string[]): Option {
  const target = operands.at(-1)!;
  if (!isMountPath(target)) throw new Error(`Linux sandbox wrapper has an invalid mount target: ${option}`);
  const [source] = operands;
  if (operands.length === 2 && (!isMountPath(source!) || (option === '--bind' && source !== target))) {
    throw new Error(`Linux sandbox wrapper has an unsupported mount source: ${option}`);
  }
  return { option, operands, identity: mountIdentity(target) };
}

const isMountPath = (path: string): boolean => path.startsWith('/') && !path.includes('\0');

function checkIsolation(options: readonly Option[]): void {
  let hasOwnUsers = false;
  let hasNoRights = false;
  for (const { option, operands } of options) {
    if (option === '--unshare-user') hasOwnUsers = true;
    if (option === '--cap-drop' && operands[0] === 'ALL') hasNoRights = true;
    if (option !== '--cap-add') continue;
    if (operands[0] !== 'CAP_SETFCAP') throw new Error('Linux sandbox wrapper has an unsupported capability addition');
    if (!hasOwnUsers || !hasNoRights) {
      throw new Error(
        'Linux sandbox wrapper capability addition requires an isolated user namespace and dropped capabilities',
      );
    }
  }
  const missing = REQUIRED.find((name) => !options.some(({ option }) => option === name));
  if (missing) throw new Error(`Linux sandbox wrapper is missing required process isolation: ${missing}`);
}

const pathOf = (entry: PathEntry): string => (typeof entry === 'string' ? entry : entry.path);
const identitiesOf = (entries: readonly PathEntry[] = []): Set<string> =>
  new Set(entries.map((entry) => mountIdentity(pathOf(entry))));

/**
 * The runtime opens a few folders of its own for writing, and covers names that do not exist, which leaves empty files in
 * the user's project while the command runs. Neither is in our policy.
 */
function isOurs({ option, operands, identity }: Option, { policy, sockets }: LinuxWrapperNeeds): boolean {
  const [source, target] = operands;
  if (option === '--bind') return sockets.includes(target!) || identitiesOf(policy?.allowWrite).has(identity!);
  if (option !== '--ro-bind' || source === target || existsSync(target!)) return true;
  return identitiesOf(policy?.denyWrite).has(identity!);
}

/** A folder that is opened for reading covers what was mounted inside it before: that is mounted once more on top. */
function withNestedMounts(options: readonly Option[], policy: FilesystemPolicy | undefined): Option[] {
  const readable = identitiesOf(policy?.allowRead);
  const closed = [...identitiesOf(policy?.denyWrite)];
  const result: Option[] = [];
  const isInside = (folder: string, { identity }: Option) =>
    identity !== undefined && identity !== folder && isPathWithin(folder, identity);
  for (const option of options) {
    result.push(option);
    const { identity } = option;
    const reopens = option.option === '--ro-bind' && option.operands[0] === option.operands[1];
    if (!reopens || !readable.has(identity!)) continue;
    const before = result.slice(0, -1);
    const outer = before.findLastIndex((each) => each.identity !== undefined && isPathWithin(each.identity, identity!));
    const isClosed = (each: Option) =>
      each.option === '--bind' && closed.some((place) => isPathWithin(place, each.identity!));
    result.push(...before.slice(outer + 1).filter((each) => isInside(identity!, each) && !isClosed(each)));
  }
  return result;
}

/** Writing into a covered folder would seem to work, and what was written would be gone. */
function readOnlyMasks(options: readonly Option[]): Option[] {
  const last = new Map<string, Option>();
  for (const option of options) if (option.identity !== undefined) last.set(option.identity, option);
  const masks = options.filter(({ option }) => option === '--tmpfs');
  const identities = new Set(masks.map(({ identity }) => identity!));
  return [...identities].flatMap((identity) => {
    const { option, operands } = last.get(identity)!;
    if (option === '--dev' || option === '--proc') {
      throw new Error('Linux sandbox wrapper replaces a mask with an unsupported mount');
    }
    return option === '--tmpfs' ? [{ option: '--remount-ro', operands: [operands[0]!] }] : [];
  });
}
