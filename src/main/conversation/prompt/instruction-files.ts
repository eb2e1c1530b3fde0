import { closeSync, fstatSync, realpathSync } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { openWithoutFollowing } from '../../home/pinned-folder.ts';
import { readExactly } from '../../secrets/stable-read.ts';
import { admissionDeniedFilePattern } from '../../shell-analysis/paths/file-admission.ts';
import { decodeStart } from './cut-to-bytes.ts';

// Instruction files belong to whoever wrote the project: they may be pipes, enormous, or name files that are none of
// the project's business. They are read on the main thread, so nothing here waits, and nothing is read that would only
// be cut off again.
const FILE_NAMES = ['AGENTS.md', 'CLAUDE.md'];
const MAX_IMPORT_DEPTH = 4;
export const INSTRUCTION_BYTES = 32 * 1024;
const MAX_FILE_BYTES = 4 * INSTRUCTION_BYTES;

export interface InstructionLayer {
  /** From the root of the repository. */
  relativePath: string;
  content: string;
  truncated: boolean;
}

export interface Discovery {
  readonly root: string;
  /** Files that are in the result already: each joins it once, however often it is named. */
  readonly seen: Set<string>;
  readonly watched: Set<string>;
  /** How many more bytes the result can take. */
  room: number;
}

export const startDiscovery = (root: string, room: number): Discovery => ({
  root,
  seen: new Set(),
  watched: new Set(),
  room,
});

interface InstructionFile {
  canonicalPath: string;
  text: string;
}

function readConfined(root: string, path: string): InstructionFile | undefined {
  try {
    const canonicalPath = realpathSync(path);
    if (!isPathWithin(root, canonicalPath) || admissionDeniedFilePattern(canonicalPath) !== null) return undefined;
    const descriptor = openWithoutFollowing(canonicalPath);
    try {
      const status = fstatSync(descriptor);
      if (!status.isFile()) return undefined;
      const bytes = readExactly(descriptor, Math.min(status.size, MAX_FILE_BYTES));
      return bytes && { canonicalPath, text: decodeStart(bytes).replaceAll('\r\n', '\n') };
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return undefined; // what cannot be read counts as absent
  }
}

export function readFolderLayer(
  discovery: Discovery,
  folder: string,
): Pick<InstructionLayer, 'relativePath' | 'content'> | undefined {
  const { root, seen, watched } = discovery;
  for (const name of FILE_NAMES) {
    const path = join(folder, name);
    watched.add(path);
    const file = readConfined(root, path);
    if (!file || file.text.trim() === '') continue;
    if (seen.has(file.canonicalPath)) return undefined;
    seen.add(file.canonicalPath);
    return { relativePath: relative(root, path) || name, content: expandImports(discovery, file, 0) };
  }
  return undefined;
}

function expandImports(discovery: Discovery, file: InstructionFile, depth: number): string {
  const { root, seen, watched } = discovery;
  const text = file.text.trimEnd();
  discovery.room -= Buffer.byteLength(text);
  if (depth >= MAX_IMPORT_DEPTH) return text;

  const parts = [text];
  for (const reference of referencesOf(text)) {
    if (discovery.room < 0) break; // the result is cut before whatever follows here
    if (isAbsolute(reference) || reference.startsWith('~')) continue;
    const imported = readConfined(root, resolve(dirname(file.canonicalPath), reference));
    if (!imported || seen.has(imported.canonicalPath)) continue;
    seen.add(imported.canonicalPath);
    watched.add(imported.canonicalPath);
    const expansion = expandImports(discovery, imported, depth + 1);
    if (expansion.trim() === '') continue;
    parts.push(`<!-- imported: ${relative(root, imported.canonicalPath)} -->\n${expansion}`);
  }
  return parts.join('\n\n');
}

const CLOSING_MARKS = '.,;:!?)]';

/** What follows an at sign, outside code. */
export function referencesOf(text: string): string[] {
  const references: string[] = [];
  let isInCode = false;
  for (const line of text.split('\n')) {
    if (/^\s*(?:```|~~~)/.test(line)) isInCode = !isInCode;
    else if (!isInCode) {
      for (const [, reference = ''] of line.replace(/`[^`]*`/g, ' ').matchAll(/(?:^|\s)@([^\s`]+)/g)) {
        let end = reference.length;
        while (end > 0 && CLOSING_MARKS.includes(reference[end - 1]!)) end -= 1;
        if (end > 0) references.push(reference.slice(0, end));
      }
    }
  }
  return references;
}
