// One text that adds, changes, moves and deletes several files. Reading it touches no file: the tool applies it, the
// permission checks want the paths in it, and the transcript shows it as a diff. Errors are written for the model, which
// has to mend the text; their line numbers count from "*** Begin Patch" as line 1.
export type PatchOperation =
  | { kind: 'add'; path: string; content: string }
  | { kind: 'delete'; path: string }
  | { kind: 'update'; path: string; moveTo: string | null; chunks: PatchChunk[] };

/**
 * Context lines stand in both lists: ' kept', '-old', '+new' give the old lines kept, old and the
 * new lines kept, new.
 */
export interface PatchChunk {
  /**
   * Null if the chunk has no '@@' line or nothing but blanks follows it. Otherwise the text is
   * kept untrimmed: '@@  fn()' gives ' fn()'.
   */
  anchor: string | null;
  /** What must be in the file: context and removed lines. */
  oldLines: string[];
  newLines: string[];
  /**
   * True if the end-of-file mark closed this chunk.
   */
  endOfFile: boolean;
}

/**
 * The members of T lie beside ok, so they can be read only after ok has been checked.
 */
export type PatchReading<T> = ({ ok: true } & T) | { ok: false; error: string };

const BEGIN = '*** Begin Patch';
const END = '*** End Patch';
const ADD = '*** Add File: ';
const DELETE = '*** Delete File: ';
const UPDATE = '*** Update File: ';
const MOVE = '*** Move to: ';
const END_OF_FILE = '*** End of File';

/**
 * The closing line of the envelope counts too, so chunks can be read from lines that still contain
 * it. A move line does not count; it belongs to its update section.
 */
export const isFileHeader = (line: string): boolean =>
  line === END || [ADD, DELETE, UPDATE].some((header) => line.startsWith(header));

export function envelopeLines(text: string): string[] {
  // The pair \r\n has to come first, or each Windows line end would split twice and add an empty
  // line.
  const lines = text.split(/\r\n|\r|\n/);
  while (lines.length > 0 && lines[0]!.trim() === '') lines.shift();
  while (lines.length > 0 && lines.at(-1)!.trim() === '') lines.pop();
  // A fence is taken off only if both its ends are there, and only one layer of it.
  const isFenced = lines.length >= 2 && /^```[A-Za-z0-9_-]*$/.test(lines[0]!.trim()) && lines.at(-1)!.trim() === '```';
  return isFenced ? lines.slice(1, -1) : lines;
}

/**
 * Marks mistakes in the patch text, so that reading can tell them from faults in the program.
 */
class PatchError extends Error {}

// The body's first line is the envelope's second.
const errorAt = (index: number, problem: string) => new PatchError(`line ${index + 2}: ${problem}`);

/**
 * Turns a PatchError into a result and lets any other error through. The readers below can
 * therefore throw from any depth.
 */
function reading<T>(read: () => T): PatchReading<T> {
  try {
    return { ok: true, ...read() };
  } catch (error) {
    if (error instanceof PatchError) return { ok: false, error: error.message };
    throw error;
  }
}

/** Every path that the patch touches, each once. */
export const patchOperationPaths = (operations: readonly PatchOperation[]): string[] => [
  ...new Set(
    operations.flatMap((operation) =>
      operation.kind === 'update' && operation.moveTo !== null ? [operation.path, operation.moveTo] : [operation.path],
    ),
  ),
];

export const parsePatchEnvelope = (text: string): PatchReading<{ operations: PatchOperation[] }> =>
  reading(() => {
    const lines = envelopeLines(text);
    // A blank text leaves no lines at all, hence the optional access. Past this check there is at
    // least one, which the next line relies on.
    if (lines[0]?.trim() !== BEGIN) throw new PatchError(`the first line must be '${BEGIN}'`);
    if (lines.at(-1)!.trim() !== END) throw new PatchError(`the last line must be '${END}'`);
    const operations = readSections(lines.slice(1, -1));
    if (operations.length === 0) throw new PatchError('the patch names no files');
    return { operations };
  });

/**
 * Each section reader returns the index behind what it used, always beyond its header, so the loop
 * moves on. Blank lines are skipped only between sections; inside one, its reader decides.
 */
function readSections(body: readonly string[]): PatchOperation[] {
  const operations: PatchOperation[] = [];
  let at = 0;
  while (at < body.length) {
    if (body[at]!.trim() === '') {
      at += 1;
      continue;
    }
    const { operation, next } = readSection(body, at);
    operations.push(operation);
    at = next;
  }
  return operations;
}

function readSection(body: readonly string[], at: number): { operation: PatchOperation; next: number } {
  const line = body[at]!;
  if (line.startsWith(ADD)) return readAddedFile(body, at);
  if (line.startsWith(DELETE)) {
    return { operation: { kind: 'delete', path: pathIn(body, at, DELETE, 'Delete File') }, next: at + 1 };
  }
  if (line.startsWith(UPDATE)) return readUpdatedFile(body, at);
  throw errorAt(at, `expected '*** Add File:', '*** Update File:' or '*** Delete File:', got '${line}'`);
}

/**
 * The name is used for the message only. The path loses blanks at both ends, so '*** Delete File:
 * b.txt ' gives 'b.txt'.
 */
function pathIn(body: readonly string[], at: number, header: string, name: string): string {
  const path = body[at]!.slice(header.length).trim();
  if (path === '') throw errorAt(at, `${name} needs a path`);
  return path;
}

/**
 * Reads up to the next file header. Each line gets a line end, so '+one' and '+' give 'one\n\n',
 * and a header with no lines behind it gives an empty file. An empty line without '+' is refused.
 */
function readAddedFile(body: readonly string[], at: number): { operation: PatchOperation; next: number } {
  const path = pathIn(body, at, ADD, 'Add File');
  let next = at + 1;
  let content = '';
  for (; next < body.length && !isFileHeader(body[next]!); next += 1) {
    if (!body[next]!.startsWith('+')) throw errorAt(next, "every line of an added file must start with '+'");
    content += `${body[next]!.slice(1)}\n`;
  }
  return { operation: { kind: 'add', path, content }, next };
}

function readUpdatedFile(body: readonly string[], at: number): { operation: PatchOperation; next: number } {
  const path = pathIn(body, at, UPDATE, 'Update File');
  // A move counts only directly below the header; further down it would be read as a chunk line
  // and refused.
  const isMoved = body[at + 1]?.startsWith(MOVE);
  const moveTo = isMoved ? pathIn(body, at + 1, MOVE, 'Move to') : null;
  const { chunks, next } = readChunks(body, isMoved ? at + 2 : at + 1);
  // A move alone is a complete change, so only an update with neither move nor chunks is refused.
  if (chunks.length === 0 && moveTo === null) throw errorAt(at, `Update File ${path} has no changes`);
  return { operation: { kind: 'update', path, moveTo, chunks }, next };
}

/** Reads the changes of one updated file; `next` is the first line behind them. */
export const parseChunks = (
  body: readonly string[],
  start: number,
): PatchReading<{ chunks: PatchChunk[]; next: number }> => reading(() => readChunks(body, start));

/**
 * Walks the lines with at most one chunk open. An '@@' line closes it and opens the next, the
 * end-of-file mark closes it, and a file header or the end of the lines stops the walk. isChanged
 * belongs to the open chunk and is reset with each new one.
 */
function readChunks(body: readonly string[], start: number): { chunks: PatchChunk[]; next: number } {
  const chunks: PatchChunk[] = [];
  let open: PatchChunk | undefined;
  let isChanged = false;

  const openChunk = (anchor: string | null) => {
    isChanged = false;
    return (open = { anchor, oldLines: [], newLines: [], endOfFile: false });
  };
  const closeChunk = (at: number, endOfFile = false) => {
    // Nothing is open at the first '@@' or right after an end-of-file mark, and that is no
    // mistake.
    if (!open) return;
    if (!isChanged) throw errorAt(at, "a chunk must contain at least one '+' or '-' line");
    chunks.push({ ...open, endOfFile });
    open = undefined;
  };

  let at = start;
  for (; at < body.length && !isFileHeader(body[at]!); at += 1) {
    const line = body[at]!;
    if (line === '@@' || line.startsWith('@@ ')) {
      closeChunk(at);
      const anchor = line.slice(3);
      openChunk(anchor.trim() === '' ? null : anchor);
    } else if (line.trim() === END_OF_FILE) {
      closeChunk(at, true);
    } else {
      // Lines without an '@@' before them start a chunk of their own with no anchor.
      const chunk = open ?? openChunk(null);
      // An empty line has no mark and counts as empty context, so '' goes into both lists.
      const mark = line[0] ?? ' ';
      if (!' -+'.includes(mark)) throw errorAt(at, `chunk lines must start with ' ', '-' or '+', got '${line}'`);
      if (mark !== '+') chunk.oldLines.push(line.slice(1));
      if (mark !== '-') chunk.newLines.push(line.slice(1));
      isChanged ||= mark !== ' ';
    }
  }
  // The loop has stopped one past the last line of the section, so a chunk without changes is
  // reported at the line before.
  closeChunk(at - 1);
  return { chunks, next: at };
}
