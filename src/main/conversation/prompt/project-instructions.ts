import { existsSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { cutToBytes } from './cut-to-bytes.ts';
import { isIgnoredByGit, type GitIgnoreOptions } from './git-ignore.ts';
import { INSTRUCTION_BYTES, readFolderLayer, startDiscovery, type InstructionLayer } from './instruction-files.ts';

export type { InstructionLayer } from './instruction-files.ts';

// A project tells agents how to work in it, in files that lie in its folders. Those above the work are known from the
// start; those of deeper folders join when something there is read.
export interface ProjectInstructions {
  projectRoot: string;
  layers: InstructionLayer[];
  totalBytes: number;
  /** Whatever the answer depends on, also files that are not there yet. */
  watchedPaths: string[];
}

export interface ProjectInstructionOptions {
  maxTotalBytes?: number;
  homeDir?: string;
}

export function discoverProjectAgentsMd(
  projectRoot: string,
  { maxTotalBytes = INSTRUCTION_BYTES, homeDir }: ProjectInstructionOptions = {},
): ProjectInstructions {
  const absoluteRoot = resolve(projectRoot);
  const canonicalRoot = canonical(absoluteRoot);
  if (!canonicalRoot) return { projectRoot: absoluteRoot, layers: [], totalBytes: 0, watchedPaths: [absoluteRoot] };

  const repositoryRoot = findRepositoryRoot(canonicalRoot, homeDir);
  const discovery = startDiscovery(repositoryRoot, maxTotalBytes);
  const found = [repositoryRoot, ...foldersBetween(repositoryRoot, canonicalRoot)].flatMap(
    (folder) => readFolderLayer(discovery, folder) ?? [],
  );

  const layers: InstructionLayer[] = [];
  let totalBytes = 0;
  for (const { relativePath, content } of found) {
    if (totalBytes >= maxTotalBytes) break;
    const marked = found.length > 1 ? `<!-- instructions: ${relativePath} -->\n${content}` : content;
    const layer = fit(relativePath, marked, maxTotalBytes - totalBytes);
    layers.push(layer);
    totalBytes += Buffer.byteLength(layer.content);
    if (layer.truncated) break;
  }
  return { projectRoot: absoluteRoot, layers, totalBytes, watchedPaths: [...discovery.watched] };
}

export interface DirectoryInstructionOptions extends GitIgnoreOptions {
  homeDir?: string;
}

/** The instructions of the folders below the project's own that lead to `targetPath`. */
export function discoverDirectoryInstructions(
  projectRoot: string,
  targetPath: string,
  attached: ReadonlySet<string>,
  { homeDir, ...gitOptions }: DirectoryInstructionOptions = {},
): InstructionLayer[] {
  const canonicalRoot = canonical(resolve(projectRoot));
  const folder = canonicalRoot && canonical(folderOf(resolve(canonicalRoot, targetPath)));
  if (!folder || !isPathWithin(canonicalRoot, folder)) return [];

  const repositoryRoot = findRepositoryRoot(canonicalRoot, homeDir);
  const layers: InstructionLayer[] = [];
  for (const step of foldersBetween(canonicalRoot, folder)) {
    if (basename(step) === 'node_modules' || existsSync(join(step, '.git'))) break; // another project begins here
    const layer = readFolderLayer(startDiscovery(repositoryRoot, INSTRUCTION_BYTES), step);
    if (!layer || attached.has(layer.relativePath)) continue;
    if (isIgnoredByGit(repositoryRoot, join(repositoryRoot, layer.relativePath), gitOptions)) continue;
    layers.push(fit(layer.relativePath, layer.content, INSTRUCTION_BYTES));
  }
  return layers;
}

function fit(relativePath: string, content: string, maxBytes: number): InstructionLayer {
  const truncated = Buffer.byteLength(content) > maxBytes;
  return { relativePath, content: truncated ? cutToBytes(content, maxBytes) : content, truncated };
}

function canonical(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

function folderOf(path: string): string {
  try {
    return statSync(path).isDirectory() ? path : dirname(path);
  } catch {
    return dirname(path); // a file that is about to be written
  }
}

/** From the first folder below `top` down to `bottom` itself; both are canonical. */
function foldersBetween(top: string, bottom: string): string[] {
  const names = relative(top, bottom).split(sep).filter(Boolean);
  return names.map((_, depth) => join(top, ...names.slice(0, depth + 1)));
}

/** People keep their settings under version control in their home: that makes it no part of every project below. */
function findRepositoryRoot(start: string, homeDir = homedir()): string {
  const home = canonical(homeDir) ?? resolve(homeDir);
  for (let folder = start; ; folder = dirname(folder)) {
    if (folder !== start && isPathWithin(folder, home)) return start;
    if (existsSync(join(folder, '.git'))) return folder;
    if (dirname(folder) === folder) return start;
  }
}
