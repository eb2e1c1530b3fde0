/*
 * Terminal commands are matched here with the files that agents wrote before those commands began.
 * `recordWrite` fills a map keyed by canonical path, and `snapshot` later resolves each command
 * block to paths and looks them up in that map. Files that were used are then compared with the
 * text they held before the first recorded write. Texts, cached commands and the reviews in one
 * snapshot each have a limit; beyond it a file stays listed but loses its review.
 */
import type { TurnReviewFile } from '../../contract/types/chat.ts';
import type { TerminalFileReviewSnapshot, TerminalReviewedFile } from '../../contract/types/terminal.ts';
import { countLineChanges, countTextLines } from '../../shared/line-changes.ts';
import { lstat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { type FileIdentity, sameFileIdentity } from '../files/file-identity.ts';
import { canonicalCheckpointPath } from './checkpoint-file.ts';
import { CommandFiles, type ListLeafCommands } from './command-files.ts';
import { computeDiffHunks } from './diff-hunks.ts';
import { MAX_EVIDENCE_TEXT_BYTES, readEvidenceText } from './terminal-baseline.ts';

// A user who runs a command in a terminal should know that it runs what an agent wrote. So the host remembers which files
// agents wrote since it started, and what they held before.

interface RecordedFile {
  /**
   * Equal to the key in the map, and looked up with the paths that `CommandFiles` finds.
   */
  readonly path: string;
  /** Of the file as it was written last. */
  identity: FileIdentity | undefined;
  readonly sessionIds: Set<string>;
  /** Null when there was no file; absent when its text is not known. */
  before: string | null | undefined;
  /**
   * The latest block known to have used the file, by start time.
   */
  lastUsed: { command: string; when: number } | null;
  /**
   * Set by the first write and not renewed by later ones, so a command that ran between two writes
   * still counts as using an agent's work.
   */
  readonly recordedAt: number;
  reviewed?: { stamp: string; review: TurnReviewFile | undefined };
}

export interface TerminalCommandBlock {
  readonly id: number;
  readonly startedAt: number;
  readonly cwd: string;
  readonly command: string;
}

interface UsedFiles {
  readonly blockId: number;
  readonly command: string;
  readonly files: readonly string[];
}

/**
 * Counted in UTF-16 units, as `length` gives them, whereas the two limits on evidence text and on
 * reviews count UTF-8 bytes.
 */
const MAX_KEPT_TEXT_CHARS = 32 * 1024 * 1024;
const MAX_SNAPSHOT_REVIEW_BYTES = 1024 * 1024;
const MAX_CACHED_COMMANDS = 2048;

export class TerminalFileEvidence {
  /**
   * Insertion order matters: the texts recorded first are the first to be dropped.
   */
  readonly #files = new Map<string, RecordedFile>();
  /**
   * Null is a finished answer, that the command used no recorded file; a missing key means that it
   * has not been resolved yet.
   */
  readonly #commands = new Map<string, UsedFiles | null>();
  readonly #listLeafCommands: ListLeafCommands;
  /**
   * The sum of the lengths of all `before` texts in the map. Whoever sets or drops such a text
   * must adjust it.
   */
  #keptChars = 0;

  constructor(listLeafCommands: ListLeafCommands) {
    this.#listLeafCommands = listLeafCommands;
  }

  async recordWrite(
    sessionId: string,
    path: string,
    before: string | null | undefined,
    identity: FileIdentity | undefined,
  ): Promise<void> {
    if (!sessionId) throw new Error('Missing changed-file session');
    const canonical = normalized(path);
    if (canonical === undefined) return;
    const known = this.#files.get(canonical);
    // The first `before` stays, so the review shows everything that changed since the first
    // recorded write, not just the last step. The identity has to follow the latest write, or
    // `review` would take the file for a different one.
    if (known) {
      known.sessionIds.add(sessionId);
      known.identity = identity;
      return;
    }
    // Null passes as it is, because it records that the file did not exist. A text that is too
    // large or holds a NUL is stored as unknown.
    const isKept = typeof before !== 'string' || isEvidenceText(before);
    this.#files.set(canonical, {
      path: canonical,
      identity,
      sessionIds: new Set([sessionId]),
      before: isKept ? before : undefined,
      lastUsed: null,
      recordedAt: Date.now(),
    });
    if (isKept) this.#keptChars += before?.length ?? 0;
    this.#forgetOldTexts();
  }

  #forgetOldTexts(): void {
    // Goes from the oldest record on and stops as soon as the sum fits. The record itself stays,
    // so its file can still cause warnings.
    for (const file of this.#files.values()) {
      if (this.#keptChars <= MAX_KEPT_TEXT_CHARS) return;
      if (typeof file.before !== 'string') continue;
      this.#keptChars -= file.before.length;
      file.before = undefined;
      // The cached hunks contain parts of the dropped text and would keep them in memory.
      delete file.reviewed;
    }
  }

  async review(
    file: Pick<RecordedFile, 'path' | 'before' | 'identity' | 'reviewed'>,
  ): Promise<TurnReviewFile | undefined> {
    const { path, before, identity } = file;
    if (before === undefined || !identity) return undefined;
    const status = await lstat(path, { bigint: true }).catch(() => undefined);
    // A different file now stands at this path, so comparing it with the old text would credit the
    // agent with someone else's content.
    if (!status || !sameFileIdentity(status, identity)) return undefined;
    // While inode, size and both times are unchanged, the earlier comparison is reused and the
    // file is not read again.
    const stamp = `${status.ino}:${status.size}:${status.mtimeNs}:${status.ctimeNs}`;
    if (file.reviewed?.stamp !== stamp) {
      const current = await readEvidenceText(path, identity);
      file.reviewed = { stamp, review: typeof current === 'string' ? reviewOf(path, before, current) : undefined };
    }
    return file.reviewed.review;
  }

  /** The commands that used what an agent had written before they began, and these files. */
  async snapshot(
    cwd: string,
    blocks: readonly TerminalCommandBlock[],
    prefix = '',
  ): Promise<TerminalFileReviewSnapshot> {
    const warnings: UsedFiles[] = [];
    // One block after the other, and all of them before the files are listed, because `#usedBy`
    // also updates the `lastUsed` that is read below.
    for (const block of blocks) {
      const used = await this.#usedBy(block, prefix);
      if (used) warnings.push(used);
    }
    const used = new Set(warnings.flatMap(({ files }) => files));
    const files: TerminalReviewedFile[] = [];
    let size = 0;
    for (const file of this.#files.values()) {
      if (!used.has(file.path)) continue;
      const { path, sessionIds, lastUsed } = file;
      const review = await this.review(file);
      const reviewSize = review ? hunkBytes(review) : 0;
      // A review that doesn't fit is left out, but a smaller one after it may still go in: of 700,
      // 500 and 200 KiB, the first and the third are sent, 900 KiB in all.
      const fits = review !== undefined && size + reviewSize <= MAX_SNAPSHOT_REVIEW_BYTES;
      if (fits) size += reviewSize;
      files.push({ path, sessionIds: [...sessionIds], lastUsed, ...(fits && { review }) });
    }
    // `Math.max` of nothing would be -Infinity.
    const latestBlockId = blocks.length > 0 ? Math.max(...blocks.map(({ id }) => id)) : null;
    return { cwd: resolve(cwd), latestBlockId, files, warnings };
  }

  async #usedBy({ id, startedAt, cwd, command }: TerminalCommandBlock, prefix: string): Promise<UsedFiles | null> {
    // The prefix separates blocks of different callers that otherwise agree in id, start, folder
    // and command.
    const key = [prefix, startedAt, id, cwd, command].join(':');
    const cached = this.#commands.get(key);
    if (cached !== undefined) return cached;
    const resolution = new CommandFiles(this.#listLeafCommands);
    if (this.#files.size > 0) await resolution.resolveCommandFiles(command, cwd);
    // A path that no agent wrote gets Infinity and fails the comparison. Files recorded after the
    // block began fail it too, which is why the answer for a block that has already started can be
    // cached.
    const files = [...resolution.paths].filter((path) => (this.#files.get(path)?.recordedAt ?? Infinity) <= startedAt);
    for (const path of files) {
      const file = this.#files.get(path)!;
      // Blocks may arrive in any order, so an older one must not replace a newer use.
      if ((file.lastUsed?.when ?? 0) <= startedAt) file.lastUsed = { command, when: startedAt };
    }
    const used = files.length > 0 ? { blockId: id, command, files } : null;
    this.#commands.set(key, used);
    // A map yields its keys in insertion order, so this drops the entry added first, even if it
    // was read recently.
    if (this.#commands.size > MAX_CACHED_COMMANDS) this.#commands.delete(this.#commands.keys().next().value!);
    return used;
  }
}

function normalized(path: string): string | undefined {
  try {
    return canonicalCheckpointPath(resolve(path));
  } catch {
    return undefined;
  }
}

/**
 * Measured in bytes because `length` would undercount: a text of 600,000 `é` has 1,200,000 bytes
 * and is too large.
 */
const isEvidenceText = (text: string) => Buffer.byteLength(text) <= MAX_EVIDENCE_TEXT_BYTES && !text.includes('\0');

/**
 * A file that did not exist is compared with an empty text, and its hunks are requested for the
 * whole file. An existing but empty file has the same base, yet counts as modified.
 */
function reviewOf(path: string, before: string | null, current: string): TurnReviewFile {
  const base = before ?? '';
  const { added, removed, exact } = countLineChanges(base, current);
  return {
    path,
    bytes: Buffer.byteLength(current),
    lineCount: countTextLines(current),
    added,
    removed,
    countsKnown: exact,
    operation: before === null ? 'create' : 'modify',
    referenceable: false,
    hunks: computeDiffHunks(base, current, before === null, path),
  };
}

const hunkBytes = ({ hunks }: TurnReviewFile) =>
  hunks.reduce((sum, { oldText, newText }) => sum + Buffer.byteLength(oldText) + Buffer.byteLength(newText), 0);

/** One for the process: whoever writes for an agent reports to it. */
export const terminalFileEvidence = new TerminalFileEvidence(async (text) => {
  const { listShellLeafCommands } = await import('../shell-analysis/leaf-commands.ts'); // the parser takes a while to load
  return listShellLeafCommands(text);
});
