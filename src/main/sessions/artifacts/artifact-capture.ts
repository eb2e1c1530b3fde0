/*
 * Copies a program's output into a temporary file while it runs, then publishes that file with a
 * metadata record. `append` queues copies of the bytes, a single background pump writes them in
 * order, and `finish` waits for the pump before it publishes or gives up. The first obstacle sets
 * a reason, after which further bytes are counted but not kept, so the file holds a beginning of
 * the output without gaps. After `finish`, `append` throws.
 */
import { createHash } from 'node:crypto';
import { close, fstatSync, fsync, openSync, write, type BigIntStats } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { promisify } from 'node:util';
import type { OutputCaptureMeta, OutputCaptureReason } from '../../../shared/chat-message.ts';
import { OWNER_ONLY_FILE, syncParentDirectory } from '../../files/atomic-write.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { TOOL_RESULT_BYTE_CAP } from '../../conversation/history/output-capture.ts';
import { type CapturePaths, isNamedFile, publishFile } from './capture-files.ts';
import type { ToolOutputFolder } from './tool-output-folder.ts';

/** What one capture holds in memory when the disk is slower than the program that writes. */
export const CAPTURE_QUEUE_LIMIT = 8 * 1024 * 1024;

const writeBytes = promisify(write);
const syncFile = promisify(fsync);
const closeFile = promisify(close);

interface CaptureNeeds {
  captureId: string;
  sessionId: string;
  toolUseId: string;
  /** Where the bytes go, or why they go nowhere. */
  target: { folder: ToolOutputFolder; paths: CapturePaths } | OutputCaptureReason;
  /**
   * Called once when the capture settles, whatever the outcome, after the attempt to close the
   * file. It is not called until `finish` is.
   */
  release: () => void;
}

interface OpenFile {
  folder: ToolOutputFolder;
  paths: CapturePaths;
  descriptor: number;
  /**
   * Taken from the descriptor at opening, and compared before each write and before publication.
   */
  identity: BigIntStats;
}

// The output of a program on its way to a file while the program runs. The program never waits for the disk unless its
// caller wants it to, and no failure here reaches it: the record at the end says how much was kept, and why not all.
export class ArtifactCapture {
  readonly captureId: string;
  readonly #needs: CaptureNeeds;
  readonly #decoder = new StringDecoder('utf8');
  readonly #hash = createHash('sha256');
  #file: OpenFile | undefined;
  #reason: OutputCaptureReason | undefined;
  #queue: Buffer[] = [];
  #pump: Promise<void> | undefined;
  #settlement: Promise<OutputCaptureMeta> | undefined;
  /**
   * Observed counts everything offered, accepted what was queued, and captured what reached the
   * file. Pending is the accepted part whose pieces are not yet fully written.
   */
  #observedBytes = 0;
  #acceptedBytes = 0;
  #pendingBytes = 0;
  #capturedBytes = 0;
  #capturedChars = 0;

  constructor(needs: CaptureNeeds) {
    this.captureId = needs.captureId;
    this.#needs = needs;
    if (typeof needs.target === 'string') {
      this.#reason = needs.target;
      return;
    }
    const { folder, paths } = needs.target;
    try {
      folder.verify();
      // `wx` fails if the name already exists, so no other file is overwritten.
      const descriptor = openSync(paths.temporary, 'wx', OWNER_ONLY_FILE);
      this.#file = { folder, paths, descriptor, identity: fstatSync(descriptor, { bigint: true }) };
    } catch {
      this.#reason = 'write-failed';
    }
  }

  /** False asks the program to pause until `waitForDrain` answers. */
  append(bytes: Uint8Array): boolean {
    if (this.#settlement) throw new Error('tool-output-capture-finished');
    if (!(bytes instanceof Uint8Array)) throw new TypeError('tool-output-chunk-invalid');
    this.#observedBytes = Math.min(Number.MAX_SAFE_INTEGER, this.#observedBytes + bytes.length);
    if (this.#reason || bytes.length === 0) return true;

    const length = Math.min(bytes.length, TOOL_RESULT_BYTE_CAP - this.#acceptedBytes);
    // With 6 MiB pending, a piece of 3 MiB would make 9 and is dropped whole. The answer is true
    // because nothing more will be queued, so a pause would gain nothing.
    if (bytes.length > CAPTURE_QUEUE_LIMIT || this.#pendingBytes + length > CAPTURE_QUEUE_LIMIT) {
      this.#reason = 'queue-limit';
      return true;
    }
    // The part that still fits is queued below. The reason set here stops the next call, and marks
    // the result as partial.
    if (length < bytes.length) this.#reason = 'artifact-limit';
    if (length === 0) return true;
    // A copy, because the caller may reuse its buffer before the pump gets to it.
    this.#queue.push(Buffer.copyBytesFrom(bytes, 0, length));
    this.#acceptedBytes += length;
    this.#pendingBytes += length;
    this.#pump ??= this.#flushQueue();
    // Asks for a pause from 4 MiB on, which leaves the other half of the limit for output that
    // arrives before the program stops.
    return this.#pendingBytes < CAPTURE_QUEUE_LIMIT / 2;
  }

  async waitForDrain(): Promise<void> {
    // A loop, because an `append` may start another pump before this continues. The pump handles
    // its own errors, so waiting does not reject.
    while (this.#pump) await this.#pump;
  }

  finish(interrupted = false): Promise<OutputCaptureMeta> {
    // Only the first call can mark an interruption, and an earlier reason stays. Later calls get
    // the same promise.
    if (interrupted && !this.#settlement) this.#reason ??= 'interrupted';
    return (this.#settlement ??= this.#settle());
  }

  async #flushQueue(): Promise<void> {
    await Promise.resolve(); // the pump is known before it can end
    try {
      for (let bytes = this.#queue.shift(); bytes; bytes = this.#queue.shift()) {
        await this.#write(bytes);
        this.#pendingBytes -= bytes.length;
      }
    } catch {
      // Replaces an earlier reason. What was queued is lost, but bytes already written may still
      // be published as partial.
      this.#reason = 'write-failed';
      this.#queue = [];
      this.#pendingBytes = 0;
    } finally {
      this.#pump = undefined;
    }
  }

  async #write(bytes: Buffer): Promise<void> {
    // A write may take fewer bytes than offered. If 4 of 10 are taken, the next round offers the
    // other 6, at the file position given by `#capturedBytes`.
    for (let at = 0; at < bytes.length;) {
      const { descriptor } = this.#unchangedFile();
      const rest = bytes.length - at;
      const { bytesWritten } = await writeBytes(descriptor, bytes, at, rest, this.#capturedBytes);
      if (!Number.isInteger(bytesWritten) || bytesWritten < 1 || bytesWritten > rest) {
        throw new Error('tool-output-write-incomplete');
      }
      const written = bytes.subarray(at, at + bytesWritten);
      // Hash and counts cover only bytes that were written, so they describe the file even after a
      // failure.
      this.#hash.update(written);
      // The decoder holds back an unfinished character, which is counted with the piece that
      // completes it. The length is in UTF-16 units.
      this.#capturedChars += this.#decoder.write(written).length;
      this.#capturedBytes += bytesWritten;
      at += bytesWritten;
    }
  }

  #unchangedFile(): OpenFile & { size: bigint } {
    const file = this.#file!;
    file.folder.verify();
    const status = fstatSync(file.descriptor, { bigint: true });
    // The descriptor must still be the file that was opened, and the temporary path must still
    // name it.
    if (!sameFileIdentity(status, file.identity) || !isNamedFile(status, file.paths.temporary)) {
      throw new Error('tool-output-file-changed');
    }
    return { ...file, size: status.size };
  }

  async #settle(): Promise<OutputCaptureMeta> {
    await this.waitForDrain();
    try {
      // A program that printed nothing still gets a complete, empty file. Nothing captured for a
      // reason is unavailable instead.
      if (!this.#file || (this.#reason && this.#capturedBytes === 0)) return this.#unavailable();
      return await this.#publish();
    } catch {
      this.#reason = 'write-failed';
      return this.#unavailable();
    } finally {
      await this.#closeFile().catch(() => undefined);
      this.#needs.release();
    }
  }

  async #publish(): Promise<OutputCaptureMeta> {
    const { folder, paths, descriptor, size } = this.#unchangedFile();
    // A different size means that something other than this capture changed the file.
    if (size !== BigInt(this.#capturedBytes)) throw new Error('tool-output-file-changed');
    // The bytes are synced before the file gets its final name, so the name does not stand for
    // data still in memory.
    await syncFile(descriptor);
    // Half a character at the end counts only when no more was to come.
    if (!this.#reason) this.#capturedChars += this.#decoder.end().length;
    const info = this.#info(this.#reason ? 'partial' : 'complete', this.#hash.digest('hex'));
    try {
      // Data comes before its record, so a record does not appear ahead of the bytes it describes.
      // The folder is synced last, when both names are in it.
      await publishFile(paths.temporary, paths.data);
      await this.#publishMetadata(paths, info);
      syncParentDirectory(folder.path);
      return info;
    } catch (error) {
      await Promise.all([rm(paths.data, { force: true }), rm(paths.metadata, { force: true })]);
      throw error;
    }
  }

  async #publishMetadata({ metadata, metadataTemporary }: CapturePaths, info: OutputCaptureMeta): Promise<void> {
    const { sessionId, toolUseId } = this.#needs;
    try {
      await using file = await open(metadataTemporary, 'wx', OWNER_ONLY_FILE);
      await file.writeFile(JSON.stringify({ sessionId, toolUseId, info }));
      await file.sync();
      await file.close();
      await publishFile(metadataTemporary, metadata);
    } catch (error) {
      await rm(metadataTemporary, { force: true });
      throw error;
    }
  }

  async #closeFile(): Promise<void> {
    const file = this.#file;
    if (!file) return;
    this.#file = undefined;
    await closeFile(file.descriptor);
    // Publication has already removed this name; `force` makes that no error.
    await rm(file.paths.temporary, { force: true });
  }

  #unavailable(): OutputCaptureMeta {
    this.#reason ??= 'write-failed';
    // Nothing can be read back, so the captured counts return to zero while `#observedBytes` still
    // tells how much the program wrote.
    this.#capturedBytes = 0;
    this.#capturedChars = 0;
    return this.#info('unavailable');
  }

  /** Records are compared by their text, so the order of the fields matters. */
  #info(status: OutputCaptureMeta['status'], sha256?: string): OutputCaptureMeta {
    return {
      version: 1,
      captureId: this.captureId,
      status,
      ...(this.#reason && { reason: this.#reason }),
      capturedBytes: this.#capturedBytes,
      observedBytes: this.#observedBytes,
      capturedChars: this.#capturedChars,
      ...(sha256 !== undefined && { sha256 }),
    };
  }
}
