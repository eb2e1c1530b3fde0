import { closeSync, fstatSync, readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { openWithoutFollowing } from '../../home/pinned-folder.ts';

// A repository can keep its settings and hooks elsewhere, also among the files that agents work on. These are the places
// that git would read or run for it.

const GIT_METADATA_FILE_LIMIT = 1024 * 1024;
/** Git itself follows no more. */
const GIT_INCLUDE_DEPTH_LIMIT = 10;

/** Nothing for what git could not read either. */
export function readGitControlFile(path: string): string | undefined {
  let descriptor: number;
  try {
    descriptor = openWithoutFollowing(path);
  } catch {
    return undefined;
  }
  try {
    const status = fstatSync(descriptor);
    return status.isFile() && status.size <= GIT_METADATA_FILE_LIMIT ? readFileSync(descriptor, 'utf8') : undefined;
  } finally {
    closeSync(descriptor);
  }
}

/** As far as the path exists, through its links. */
export function physicalPath(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(physicalPath(parent), path.slice(parent.length));
  }
}

/** Where a `.git` file leads. */
export function gitPointerTarget(marker: string): string | undefined {
  const [, target] = /^gitdir: ([^\r\n\0]+)[\r\n]*$/.exec(readGitControlFile(marker) ?? '') ?? [];
  return target === undefined ? undefined : resolve(dirname(marker), target);
}

/** The folders that hold the repository behind a marker: a work tree has a small one and shares a large one. */
export function repositoryFolders(marker: string): string[] {
  const own = gitPointerTarget(marker) ?? marker;
  const shared = readGitControlFile(join(own, 'commondir'))?.trim();
  return shared ? [own, resolve(own, shared)] : [own];
}

/** The settings that hold for every repository of the user. */
export function inheritedGitConfigFiles(env: NodeJS.ProcessEnv = process.env): string[] {
  const home = env['HOME'] ?? homedir();
  const system = env['GIT_CONFIG_NOSYSTEM'] === '1' ? [] : [env['GIT_CONFIG_SYSTEM'] ?? '/etc/gitconfig'];
  const own = env['GIT_CONFIG_GLOBAL'];
  const ofUser = [join(home, '.gitconfig'), join(env['XDG_CONFIG_HOME'] || join(home, '.config'), 'git', 'config')];
  return [...system, ...(own === undefined ? ofUser : [own])].filter((path) => path.startsWith('/'));
}

/**
 * The files that settings are read from and the folders of hooks that they name. What a condition includes counts too: the
 * condition may hold tomorrow.
 */
export function configuredPlaces(files: readonly string[], workTrees: readonly string[]): string[] {
  const places = new Set<string>();
  const visited = new Set<string>();
  const read = (file: string, depth: number) => {
    const physical = physicalPath(file);
    places.add(file).add(physical);
    if (visited.has(physical) || depth > GIT_INCLUDE_DEPTH_LIMIT) return;
    visited.add(physical);
    for (const { name, value } of pathSettings(readGitControlFile(physical) ?? '')) {
      if (name === 'core.hookspath') {
        for (const workTree of value === '/dev/null' ? [] : workTrees) places.add(resolve(workTree, value));
      } else {
        for (const folder of new Set([dirname(file), dirname(physical)])) read(resolve(folder, value), depth + 1);
      }
    }
  };
  for (const file of files) read(file, 0);
  return [...places];
}

const SECTION = /^\s*\[((?:[^\]"]|"(?:[^"\\]|\\.)*")*)\]/;
const ENTRY = /^\s*([a-z][a-z\d-]*)\s*=(.*)$/is;

function* pathSettings(text: string): Generator<{ name: 'core.hookspath' | 'include.path'; value: string }> {
  let section = '';
  const lines = text.replace(/(?<!\\)((?:\\\\)*)\\\r?\n/g, '$1').split(/\r?\n/);
  for (const line of lines) {
    const header = SECTION.exec(line);
    if (header) section = header[1]!.trim().toLowerCase();
    const [, key, raw] = ENTRY.exec(line.slice(header?.[0].length ?? 0)) ?? [];
    if (key === undefined) continue;
    const name = `${section.replace(/^includeif\s.*/s, 'include')}.${key.toLowerCase()}`;
    const value = name === 'core.hookspath' || name === 'include.path' ? parseGitConfigPath(raw!) : undefined;
    if (value !== undefined) yield { name: name as 'include.path', value };
  }
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', b: '\b', '\\': '\\', '"': '"' };

/** Nothing for a value that git refuses, and for one that leads into git's own installation. */
export function parseGitConfigPath(raw: string): string | undefined {
  let value = '';
  let kept = 0; // blanks count only in quotes or before something else
  let isQuoted = false;
  for (let at = 0; at < raw.length; at += 1) {
    let character = raw[at]!;
    if (character === '"') {
      isQuoted = !isQuoted;
      continue;
    }
    if (!isQuoted && (character === '#' || character === ';')) break;
    const isBlank = !isQuoted && (character === ' ' || character === '\t');
    if (isBlank && value === '') continue;
    if (character === '\\') {
      at += 1;
      const escaped = ESCAPES[raw[at] ?? ''];
      if (escaped === undefined) return undefined;
      character = escaped;
    }
    value += character;
    if (!isBlank) kept = value.length;
  }
  value = value.slice(0, kept);
  if (isQuoted || value === '' || value.includes('\0') || value.startsWith('%(')) return undefined;
  return value.replace(/^~(?=$|\/)/, () => process.env['HOME'] ?? homedir());
}
