// Files that the user picked for one input of one page. They are copied away first, so that what the page gets is what he
// picked, and they go nowhere but to that input.
import { lstat, open, realpath, rmdir } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import { basename, extname, isAbsolute, join } from 'node:path';
import { homeNamespace } from '../../home/home-namespace.ts';
import { sensitiveFilePattern } from '../../shell-analysis/paths/file-admission.ts';
import { assertBrowserSignal, BrowserActionError } from '../contracts.ts';
import { liveUploads } from './live-uploads.ts';
import {
  OPEN_SAFELY,
  readBoundedFile,
  removeOwnedFile,
  sameFile,
  type StagedFile,
  writeStagedFile,
} from './staged-files.ts';

/**
 * 20 MiB for a file, 40 MiB for a selection and 100 MiB for all selections together.
 */
export const BROWSER_UPLOAD_LIMITS = Object.freeze({
  files: 8,
  fileBytes: 20_971_520,
  selectionBytes: 41_943_040,
  processBytes: 104_857_600,
});

/**
 * Matched against the last extension in lower case, so 'run.PS1' is refused as '.ps1'.
 */
const REFUSED_UPLOAD_EXTENSIONS = new Set(
  'exe bat cmd com scr vbs msi app dmg pkg deb rpm sh ps1'.split(' ').map((extension) => `.${extension}`),
);

/**
 * `multiple` and `signal` are left out, so a later request that brings its own signal can still
 * match.
 */
const NAMED = ['windowId', 'sessionId', 'tabId', 'origin', 'documentId', 'controlGeneration', 'ref'] as const;

export interface BrowserUploadDestination {
  readonly windowId: number;
  readonly sessionId: string;
  readonly tabId: string;
  readonly origin: string;
  readonly documentId: number;
  readonly controlGeneration: number;
  readonly ref: string;
  readonly multiple: boolean;
  readonly signal: AbortSignal;
}

export const sameDestination = (a: BrowserUploadDestination, b: BrowserUploadDestination): boolean =>
  NAMED.every((key) => a[key] === b[key]);

/**
 * Carries cleaned names and sizes, but no paths.
 */
export interface UploadSelectionResult {
  readonly status: 'selected';
  readonly files: readonly { readonly name: string; readonly bytes: number }[];
  readonly count: number;
  readonly bytes: number;
}

export type FilePicker = (destination: BrowserUploadDestination) => Promise<readonly string[]>;

const failure = (code: string, message: string) => new BrowserActionError(code, message);
/** Says neither which file nor which rule: the agent would learn about files that it was not given. */
const refused = () =>
  failure(
    'upload-refused',
    'the selected files cannot be uploaded; choose ordinary non-sensitive files within the upload limits',
  );
const failed = () => failure('upload-failed', 'the selected files could not be staged for this destination');
const revoked = (message = 'the upload selection is no longer valid; choose files again') =>
  failure('upload-revoked', message);
const cleanupFailed = () => failure('upload-cleanup-failed', 'upload staging cleanup could not be completed');

/**
 * Bytes of all live selections plus the full reservations of those still being staged. The share
 * of a finished selection is its #bytes, and both change together in #count.
 */
let stagedBytes = 0;

function assertUploadActive(signal: AbortSignal): void {
  assertBrowserSignal(signal);
  if (liveUploads.areEnding) throw revoked('browser uploads are shutting down');
}

/** Nothing when the user picked nothing. */
export async function stageBrowserUpload(
  destination: BrowserUploadDestination,
  pick: FilePicker,
  assertCurrent: () => void,
): Promise<BrowserUploadSelection | null> {
  // Runs again after waits, since the page, the signal or the program may have moved on meanwhile.
  const check = () => {
    assertUploadActive(destination.signal);
    assertCurrent();
  };
  check();
  // A copy of its own, so that later changes to the caller's object cannot alter what dispatch
  // compares with.
  const frozen = Object.freeze({ ...destination });
  const paths = await pick(frozen).catch(() => {
    throw failure('upload-picker-failed', 'the file picker could not complete');
  });
  if (paths.length === 0) return null;
  check();
  const { files: maxFiles, selectionBytes, processBytes } = BROWSER_UPLOAD_LIMITS;
  if (paths.length > maxFiles || new Set(paths).size !== paths.length) throw refused();
  // The whole 40 MiB is reserved before the sizes are known, with no await between test and
  // reservation, so that parallel calls cannot both take the last room. Two may stage at once; a
  // third would need 120 MiB of 100 and is refused.
  if (stagedBytes + selectionBytes > processBytes) throw refused();

  stagedBytes += selectionBytes; // given back below, but for what the files take
  const staging = new Staging(`selection-${process.pid}-${randomUUID()}`);
  let bytes = 0;
  try {
    await staging.create();
    const files: { name: string; bytes: number }[] = [];
    for (const path of paths) {
      const file = await readPickedFile(path, selectionBytes - bytes, check);
      const name = nameOf(path);
      await staging.add(name, file);
      bytes += file.length;
      files.push({ name, bytes: file.length });
      check();
    }
    // Keeps only what was used: for 18 bytes, 41,943,022 go back. Nothing below may throw, because
    // the catch returns the full reservation and would subtract too much.
    stagedBytes -= selectionBytes - bytes;
    const result = Object.freeze({
      status: 'selected',
      files: Object.freeze(files),
      count: files.length,
      bytes,
    } as const);
    const selection = new BrowserUploadSelection(frozen, staging, result);
    // No await lies between the last check and this line, so the end of the program is either seen
    // by that check or finds the selection in the set.
    liveUploads.add(selection);
    return selection;
  } catch (error) {
    // The bytes are given back only once the copies are gone.
    await staging.remove();
    stagedBytes -= selectionBytes;
    // An abort takes precedence over whatever error it caused on the way.
    destination.signal.throwIfAborted();
    throw error instanceof BrowserActionError ? error : failed();
  }
}

async function readPickedFile(path: unknown, room: number, check: () => void): Promise<Buffer> {
  const isPlain =
    typeof path === 'string' &&
    isAbsolute(path) &&
    !REFUSED_UPLOAD_EXTENSIONS.has(extname(path).toLowerCase()) &&
    sensitiveFilePattern(path) === null;
  if (!isPlain) throw refused();
  // OPEN_SAFELY refuses a link only in the last part of the path; this also refuses linked folders
  // above it. It runs before and after the reading.
  const assertUnmoved = async () => {
    if ((await realpath(path)) !== path) throw refused();
  };
  await assertUnmoved();
  const seen = await lstat(path, { bigint: true });
  // With a second hard link, the name rules above would have judged only one of the file's names.
  const isOrdinary = seen.isFile() && seen.nlink === 1n && seen.size <= Math.min(BROWSER_UPLOAD_LIMITS.fileBytes, room);
  if (!isOrdinary) throw refused();
  check();
  await using file = await open(path, OPEN_SAFELY);
  const opened = await file.stat({ bigint: true });
  // The path may have been given to another file between lstat and open, so the handle must show
  // the same facts.
  if (!opened.isFile() || opened.nlink !== 1n || !sameFile(opened, seen)) throw refused();
  const content = await readBoundedFile(file, Number(opened.size), check, refused);
  // The handle tells whether the content changed during the reading, the path whether another file
  // took its place.
  const [after, there] = [await file.stat({ bigint: true }), await lstat(path, { bigint: true })];
  if (!sameFile(after, seen) || !sameFile(there, seen)) throw refused();
  await assertUnmoved();
  check();
  return content;
}

/**
 * Control characters become underscores, as in 'two_lines.txt', and an empty name becomes 'file'.
 */
const nameOf = (path: string) =>
  basename(path)
    .replaceAll(/\p{Cc}/gu, '_')
    .slice(0, 200) || 'file';

/** Files in folders of their own, below one that belongs to the selection. */
class Staging {
  readonly folder: string;
  /**
   * Filled as soon as a file exists, before its content is written, so that remove also finds a
   * half-written one.
   */
  readonly files: StagedFile[] = [];
  readonly #home = homeNamespace('browser-uploads');
  readonly #slots: string[] = [];
  /**
   * Until create has succeeded, remove touches nothing, so a folder that was already there stays.
   */
  #isCreated = false;

  constructor(folder: string) {
    this.folder = folder;
  }

  async create(): Promise<void> {
    await this.#home.childDir(this.folder, { exclusive: true });
    this.#isCreated = true;
  }

  async add(name: string, content: Buffer): Promise<StagedFile> {
    // A numbered folder for each file keeps two picked files with the same base name apart.
    const slot = await this.#home.childDir(`${this.folder}/${this.#slots.length}`, { exclusive: true });
    this.#slots.push(slot);
    const file = await writeStagedFile(join(slot, name), content, refused, (record) => this.files.push(record));
    return file;
  }

  /** Throws when something is left that is not ours to delete, or could not be deleted. */
  async remove(): Promise<void> {
    if (!this.#isCreated) return;
    const errors: unknown[] = [];
    // Every file is tried even after one fails. The folders are then left alone, since they are
    // not empty.
    for (const file of this.files) await removeOwnedFile(file).catch((error: unknown) => errors.push(error));
    if (errors.length > 0) throw errors[0];
    // Slots go before their parent, because rmdir takes only empty folders. One that is already
    // gone is no failure.
    for (const folder of [...this.#slots, join(this.#home.dir, this.folder)])
      await rmdir(folder).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw cleanupFailed();
      });
  }
}

/**
 * Holds staged copies for one dispatch, and owns them until release has deleted them.
 */
export class BrowserUploadSelection {
  readonly result: UploadSelectionResult;
  readonly #destination: BrowserUploadDestination;
  readonly #staged: Staging;
  readonly #delivered: Staging;
  #bytes: number;
  /**
   * 'used' is set before the destination is compared, so a failed attempt uses the selection up
   * too. 'dispatched' follows only when `deliver` has succeeded, and retainUntil requires it.
   */
  #state: 'staged' | 'used' | 'dispatched' = 'staged';
  #delivery: Promise<void> | undefined;
  /**
   * Also the mark that release has begun: once it is set, dispatch, a running delivery and
   * retainUntil refuse.
   */
  #removal: Promise<void> | undefined;
  #isRetained = false;
  #endRetention: (() => void) | undefined;

  constructor(destination: BrowserUploadDestination, staged: Staging, result: UploadSelectionResult) {
    this.#destination = destination;
    this.#staged = staged;
    // Lies inside the staged folder, which is why #remove has to clear it first.
    this.#delivered = new Staging(`${staged.folder}/dispatch-${randomUUID()}`);
    this.#bytes = result.bytes;
    this.result = result;
  }

  /** Once. `deliver` gets copies that nobody else knows of. */
  async dispatch(
    destination: BrowserUploadDestination,
    deliver: (paths: readonly string[]) => Promise<void>,
  ): Promise<void> {
    if (this.#state !== 'staged' || this.#removal) throw revoked();
    this.#state = 'used';
    if (!sameDestination(destination, this.#destination))
      throw revoked('the upload destination changed; choose files again');
    const check = () => {
      if (this.#removal) throw revoked();
      assertUploadActive(this.#destination.signal);
      assertUploadActive(destination.signal);
    };
    check();
    // Kept before it is awaited, so that a release in the meantime can wait for it. `deliver` must
    // therefore not await release: each would wait for the other.
    this.#delivery = this.#deliver(check, deliver);
    await this.#delivery;
    this.#state = 'dispatched';
  }

  /** `subscribe` gets the release, and answers how to stop listening for its time. */
  retainUntil(subscribe: (release: () => Promise<void>) => () => void): void {
    if (this.#state !== 'dispatched' || this.#isRetained || this.#removal)
      throw revoked('the upload selection is no longer valid');
    this.#isRetained = true;
    const stop = subscribe(() => this.release());
    // `subscribe` may have called release at once, before there was a #endRetention to call, so
    // the listening is stopped here.
    if (this.#removal) stop();
    else this.#endRetention = stop;
  }

  /**
   * Every caller gets the same promise, and with it the same failure.
   */
  release(): Promise<void> {
    this.#removal ??= this.#remove();
    return this.#removal;
  }

  async #deliver(check: () => void, deliver: (paths: readonly string[]) => Promise<void>): Promise<void> {
    try {
      await this.#delivered.create();
      for (const staged of this.#staged.files) {
        check();
        const content = await readStagedFile(staged, check);
        if (stagedBytes + content.length > BROWSER_UPLOAD_LIMITS.processBytes) throw refused();
        // Both copies count while both exist. With files of 5 and 13 bytes the share goes 18, 23,
        // 18, 31, 18. If the write fails, the surplus stays in #bytes until release.
        this.#count(content.length);
        await this.#delivered.add(basename(staged.path), content);
        check();
        await removeOwnedFile(staged);
        this.#count(-content.length);
      }
      check();
    } catch (error) {
      this.#destination.signal.throwIfAborted();
      throw error instanceof BrowserActionError ? error : failed();
    }
    // Outside the try, so that errors of `deliver` reach the caller unchanged.
    await deliver(this.#delivered.files.map(({ path }) => path));
  }

  async #remove(): Promise<void> {
    this.#endRetention?.();
    await this.#delivery?.catch(() => {}); // its caller has heard
    await this.#delivered.remove();
    await this.#staged.remove();
    // Reached only when both removals succeeded; otherwise the bytes stay counted and the
    // selection stays among the live ones.
    this.#count(-this.#bytes);
    liveUploads.delete(this);
  }

  #count(bytes: number): void {
    this.#bytes += bytes;
    stagedBytes += bytes;
  }
}

async function readStagedFile(staged: StagedFile, check: () => void): Promise<Buffer> {
  const file = await open(staged.path, OPEN_SAFELY).catch(() => {
    throw refused();
  });
  await using _closing = file;
  const opened = await file.stat({ bigint: true });
  // The record dates from the end of staging, so a copy that was replaced or rewritten since then
  // is refused.
  if (!opened.isFile() || opened.nlink !== 1n || !sameFile(opened, staged)) throw refused();
  const content = await readBoundedFile(file, Number(opened.size), check, refused);
  if (!sameFile(await file.stat({ bigint: true }), staged)) throw refused();
  return content;
}
