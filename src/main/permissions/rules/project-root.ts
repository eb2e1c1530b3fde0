import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { pathKey } from '../../workspace/canonical-path.ts';

// To which project a folder belongs: to the repository around it. What only looks like one, or points to one elsewhere,
// must not hand its rules to a folder, so a repository has to show all that makes it one.

const MAX_LEVELS = 256;
/** A path, with a few words around it. */
const MAX_METADATA_BYTES = 8 * 1024;
const HEAD = /^(?:ref: refs\/\S+|[\da-f]{40}|[\da-f]{64})$/;
const ONE_LINE = /^[^\r\n\0]+$/;

export function findProjectRoot(folder: string): string {
  const start = canonicalFolder(folder);
  const home = homedir();
  if (!isAbsolute(home) || dirname(home) === home) return start;
  const homeKey = pathKey(canonicalFolder(home));
  let level = start;
  for (let climbed = 0; climbed < MAX_LEVELS; climbed++) {
    if (level !== start && isPathWithin(pathKey(level), homeKey)) break;
    try {
      const gitPath = join(level, '.git');
      if (lstatSync(gitPath, { throwIfNoEntry: false })) return isRepositoryGitEntry(gitPath) ? level : start;
    } catch {
      return start;
    }
    const parent = dirname(level);
    if (parent === level) break;
    level = parent;
  }
  return start;
}

function canonicalFolder(folder: string): string {
  try {
    return realpathSync.native(folder);
  } catch {
    return resolve(folder); // it is gone, or not there yet
  }
}

/** `gitPath`: the ".git" of a folder, which for a linked work tree is a file that leads to the repository. */
export function isRepositoryGitEntry(gitPath: string): boolean {
  const entry = lstatSync(gitPath, { bigint: true });
  let gitDirectory = gitPath;
  if (entry.isFile()) {
    const target = /^gitdir: ([^\r\n\0]+)$/.exec(readRepositoryMetadataFile(gitPath))?.[1];
    if (target === undefined) return false;
    gitDirectory = resolve(dirname(gitPath), target);
  } else if (!entry.isDirectory()) return false;
  if (!isFolder(gitDirectory) || !HEAD.test(readRepositoryMetadataFile(join(gitDirectory, 'HEAD')))) return false;

  let common = gitDirectory;
  if (lstatSync(join(gitDirectory, 'commondir'), { throwIfNoEntry: false })) {
    const target = readRepositoryMetadataFile(join(gitDirectory, 'commondir'));
    const back = readRepositoryMetadataFile(join(gitDirectory, 'gitdir'));
    if (!ONE_LINE.test(target) || !ONE_LINE.test(back)) return false;
    common = resolve(gitDirectory, target);
    if (!sameFileIdentity(lstatSync(resolve(gitDirectory, back), { bigint: true }), entry)) return false;
  }
  return isFolder(join(common, 'objects')) && isFolder(join(common, 'refs'));
}

const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

export function readRepositoryMetadataFile(path: string): string {
  const invalid = () => new Error('Invalid repository metadata');
  if (!lstatSync(path).isFile()) throw invalid();
  const noFollow = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const descriptor = openSync(path, constants.O_RDONLY | noFollow);
  try {
    const status = fstatSync(descriptor);
    if (!status.isFile() || status.size > MAX_METADATA_BYTES) throw invalid();
    const buffer = Buffer.alloc(MAX_METADATA_BYTES + 1);
    const length = readSync(descriptor, buffer, 0, buffer.length, 0);
    if (length > MAX_METADATA_BYTES) throw invalid();
    return buffer.toString('utf8', 0, length).trim();
  } finally {
    closeSync(descriptor);
  }
}
