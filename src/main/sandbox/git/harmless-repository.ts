import { lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { configuredPlaces, gitPointerTarget, inheritedGitConfigFiles, readGitControlFile } from './control-files.ts';

// A repository that a confined command made may stay where git, run in it by the user, does nothing but git's own work.
// Only what is known to be harmless is: a name, a setting or a link that nobody foresaw decides against it.

const FILES = new Set([
  ...['HEAD', 'ORIG_HEAD', 'FETCH_HEAD', 'COMMIT_EDITMSG', 'config', 'description', 'index', 'packed-refs', 'shallow'],
]);
const FOLDERS = new Set(['branches', 'hooks', 'info', 'logs', 'objects', 'refs']);
const SETTINGS = [
  /^core\.(repositoryformatversion|filemode|bare|logallrefupdates|symlinks|ignorecase|precomposeunicode|autocrlf|eol)$/,
  /^(user\.(name|email)|init\.defaultbranch|commit\.gpgsign|gc\.auto|pull\.rebase|push\.default)$/,
  /^remote\..+\.(fetch|tagopt)$/,
  /^branch\..+\.(merge|rebase)$/,
];
/** Their values are addresses, which can name programs too. */
const ADDRESSES = /^(remote\..+\.url|branch\..+\.remote)$/;
const PLAIN_ADDRESS = /^(?!-)(?!.*::)(?!.*:\/\/-)[^#;]+$/;
const ENTRY_LIMIT = 20_000;

/**
 * `protectedFolders` could not be written by any confined command: what leads to a work tree or a submodule in them was made
 * by the user.
 */
export function isHarmlessRepository(path: string, protectedFolders: readonly string[]): boolean {
  try {
    const status = lstatSync(path);
    if (status.isFile()) return isOwnPointer(path, protectedFolders);
    return status.isDirectory() && hasPlainSettings(path) && hasPlainFiles(path) && !hasInheritedHooks(path);
  } catch {
    return false; // somebody is still changing it
  }
}

function isOwnPointer(marker: string, protectedFolders: readonly string[]): boolean {
  const target = gitPointerTarget(marker);
  const holder = target === undefined ? undefined : protectedFolders.find((each) => isPathWithin(each, target));
  if (target === undefined || holder === undefined) return false;
  const [kind] = target.slice(holder.length + 1).split('/');
  if (kind === 'worktrees') {
    return resolve(target, readGitControlFile(join(target, 'gitdir'))?.trim() ?? '') === marker;
  }
  const workTree = /^\s*worktree = (.+)$/m.exec(readGitControlFile(join(target, 'config')) ?? '')?.[1];
  return kind === 'modules' && workTree !== undefined && resolve(target, workTree) === dirname(marker);
}

function hasPlainSettings(folder: string): boolean {
  const text = readGitControlFile(join(folder, 'config')) ?? '';
  if (/[\\\r\0]/.test(text)) return false;
  let section = '';
  return text.split('\n').every((line) => {
    if (/^\s*([#;].*)?$/.test(line)) return true;
    const header = /^\[(\w+)(?: "([^"]+)")?\]$/.exec(line);
    if (header) {
      section = header[2] === undefined ? header[1]!.toLowerCase() : `${header[1]!.toLowerCase()}.${header[2]}`;
      return true;
    }
    const [, key, value] = /^\s*([a-z][a-z\d-]*) = ([^"]*)$/i.exec(line) ?? [];
    if (key === undefined) return false;
    const name = `${section}.${key.toLowerCase()}`;
    return ADDRESSES.test(name) ? PLAIN_ADDRESS.test(value!) : SETTINGS.some((each) => each.test(name));
  });
}

function hasPlainFiles(folder: string): boolean {
  let left = ENTRY_LIMIT;
  const isPlain = (path: string, inner: string): boolean =>
    readdirSync(path, { withFileTypes: true }).every((entry) => {
      left -= 1;
      const name = inner === '' ? entry.name : `${inner}/${entry.name}`;
      const isFolder = entry.isDirectory();
      // A link would let git write where the command could not; a pipe would make it wait.
      if (left < 0 || !(isFolder || entry.isFile())) return false;
      if (inner === '' && !(isFolder ? FOLDERS : FILES).has(name)) return false;
      if (inner === 'hooks') return !isFolder && name.endsWith('.sample');
      if (inner === 'info') return name === 'info/exclude' || name === 'info/refs';
      if (inner === 'objects/info') return !name.endsWith('alternates');
      const isLeaf = /^objects\/(..|pack)$/.test(name);
      return !isFolder || isLeaf || isPlain(join(path, entry.name), name);
    });
  return isPlain(folder, '');
}

/** The user may keep hooks in a folder of this name in every project. */
function hasInheritedHooks(folder: string): boolean {
  const workTree = basename(folder) === '.git' ? dirname(folder) : folder;
  const places = configuredPlaces(inheritedGitConfigFiles(), [workTree]);
  return places.some((each) => isPathWithin(workTree, each) && lstatSync(each, { throwIfNoEntry: false }));
}
