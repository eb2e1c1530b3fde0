// Append-only records: one JSON value a line. One bad line costs one record, never the file.
import { createReadStream, read, readFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream';
import { finished } from 'node:stream/promises';
import { promisify } from 'node:util';
import { createGunzip } from 'node:zlib';
import { OWNER_ONLY_FILE, writeUtf8FileAtomicSync } from './atomic-write.ts';
import { withFileLock } from './file-lock.ts';

const READ_CHUNK_BYTES = 64 * 1024;
const LINE_FEED = 10;

export interface JsonlRecordCallbacks<T> {
  accept: (value: unknown) => value is T;
  onMalformedLine: (line: string) => void;
  onReadFailure: (error: unknown) => void;
}

/**
 * Loading takes no lock, while appending and rewriting take the one of this path. A callback that
 * already holds that lock must not call `append` or `rewrite`, or it waits for itself.
 */
export class JsonlRecordFile<T> {
  readonly #path: string;
  readonly #callbacks: JsonlRecordCallbacks<T>;

  constructor(path: string, callbacks: JsonlRecordCallbacks<T>) {
    this.#path = path;
    this.#callbacks = callbacks;
  }

  loadSync(): T[] {
    let text: string;
    try {
      text = readFileSync(this.#path, 'utf8');
    } catch (error) {
      // A file that was never written is an ordinary empty start. Other failures also give an
      // empty array, so only the callback tells the two apart.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') this.#callbacks.onReadFailure(error);
      return [];
    }
    return this.parse(text);
  }

  parse(text: string): T[] {
    const records: T[] = [];
    for (const line of parseJsonlLines(text)) {
      let value: unknown;
      try {
        value = JSON.parse(line);
      } catch {
        this.#callbacks.onMalformedLine(line);
        continue;
      }
      // A value that parses but is refused is left out without a callback.
      if (this.#callbacks.accept(value)) records.push(value);
    }
    return records;
  }

  append(record: T): Promise<void> {
    // The lock spans both the look at the last byte and the write, so no other holder can append
    // between them.
    return withFileLock(this.#path, () => appendJsonlRecords(this.#path, [record]));
  }

  rewrite(records: readonly T[]): Promise<void> {
    return withFileLock(this.#path, () => {
      writeUtf8FileAtomicSync(this.#path, toJsonlText(records), OWNER_ONLY_FILE);
    });
  }
}

/** For callers that hold the file's lock already: it takes none. */
export async function appendJsonlRecords(path: string, records: readonly unknown[]): Promise<void> {
  // Returns before the open, which would otherwise create the file for an empty batch.
  if (records.length === 0) return;
  // Plain 'a' could not read the last byte back; 'a+' can, and still writes at the end.
  await using file = await open(path, 'a+', OWNER_ONLY_FILE);
  // A crash may have cut the last line short. The new record must not become the rest of it.
  const { size } = await file.stat();
  const last = Buffer.alloc(1);
  // After `1\n{"ha` the last byte is no line feed, so the new record gets one in front. The torn
  // text stays a line of its own, which fails to parse alone.
  const torn = size > 0 && (await file.read(last, 0, 1, size - 1)).bytesRead === 1 && last[0] !== LINE_FEED;
  await file.appendFile((torn ? '\n' : '') + toJsonlText(records), 'utf8');
  await file.chmod(OWNER_ONLY_FILE).catch(() => undefined); // a file system without modes still takes the record
}

function toJsonlText(records: readonly unknown[]): string {
  return records.map((record) => `${JSON.stringify(record)}\n`).join('');
}

/** The lines that carry a record, unparsed. */
export function parseJsonlLines(text: string): string[] {
  return text
    .split('\n')
    .map(withoutCarriageReturn)
    .filter((line) => line.trim() !== '');
}

export interface JsonlLineSplitter {
  push(bytes: Uint8Array): Iterable<string>;
  end(): Iterable<string>;
}

/**
 * The limit counts the UTF-8 bytes of a line without its line end. Decoder and pending text live
 * on between pushes, so each source needs its own splitter.
 */
export function createJsonlLineSplitter(maxLineBytes = Number.POSITIVE_INFINITY): JsonlLineSplitter {
  const decoder = new TextDecoder();
  let pending = '';
  let pendingBytes = 0;

  const add = (text: string) => {
    pending += text;
    pendingBytes += Buffer.byteLength(text);
  };
  const check = (bytes: number) => {
    if (bytes > maxLineBytes) throw new Error('JSONL line exceeds the maximum size');
  };
  const take = () => {
    const line = pending;
    pending = '';
    pendingBytes = 0;
    return line;
  };

  return {
    // As a generator this does nothing until it is iterated. Each result must be read to its end
    // before the next push, or text is lost.
    *push(bytes) {
      // `stream: true` keeps back the bytes of an unfinished character until the next push
      // completes it.
      const text = decoder.decode(bytes, { stream: true });
      let start = 0;
      for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', start)) {
        add(text.slice(start, end));
        start = end + 1;
        check(pendingBytes - carriageReturnBytes(pending));
        yield withoutCarriageReturn(take());
      }
      add(text.slice(start));
      // Checking the unfinished line too stops input without line feeds from growing `pending`
      // beyond the limit.
      check(pendingBytes - carriageReturnBytes(pending)); // its line feed may come with the next bytes
    },
    *end() {
      add(decoder.decode());
      // No line feed can follow now, so a final carriage return is part of the line: it is counted
      // here and kept below.
      check(pendingBytes);
      // Text that ends in a line feed leaves nothing pending and gives no extra empty line.
      if (pending !== '') yield take();
    },
  };
}

function carriageReturnBytes(line: string): number {
  return line.endsWith('\r') ? 1 : 0;
}

function withoutCarriageReturn(line: string): string {
  return line.endsWith('\r') ? line.slice(0, -1) : line;
}

/** Reads a path that ends in ".gz" through gunzip. */
export async function* iterateJsonlLines(path: string, maxLineBytes?: number): AsyncGenerator<string, void, undefined> {
  const splitter = createJsonlLineSplitter(maxLineBytes);
  const file = createReadStream(path);
  // `pipeline` also destroys the gunzip stream when the file fails, so a missing file rejects the
  // loop below. The callback is required but has nothing to add.
  const gunzip = path.endsWith('.gz') ? pipeline(file, createGunzip(), () => undefined) : undefined;
  const source = gunzip ?? file;
  try {
    for await (const chunk of source) yield* splitter.push(chunk as Buffer);
    yield* splitter.end();
  } finally {
    const streams = gunzip ? [file, gunzip] : [file];
    for (const stream of streams) stream.destroy();
    // Waits until the streams are done, also when the consumer left early. `finished` rejects for
    // a stream destroyed before its end, and `allSettled` keeps that from replacing the real
    // outcome.
    await Promise.allSettled(streams.map((stream) => finished(stream)));
  }
}

const readAt = promisify(read);

/** Never looks beyond `expectedLength`, so a writer that appends meanwhile cannot prolong the pass. */
export async function* iterateJsonlLinesFromFd(
  descriptor: number,
  expectedLength: number,
  maxLineBytes?: number,
): AsyncGenerator<string, void, undefined> {
  const splitter = createJsonlLineSplitter(maxLineBytes);
  // One buffer serves every read: the splitter has turned its bytes into text before the next read
  // overwrites them.
  const chunk = Buffer.allocUnsafe(Math.min(READ_CHUNK_BYTES, expectedLength));
  for (let offset = 0; offset < expectedLength;) {
    const wanted = Math.min(chunk.length, expectedLength - offset);
    // The explicit offset leaves the descriptor's own position alone. A read may return fewer
    // bytes than wanted, so the loop advances by what came.
    const { bytesRead } = await readAt(descriptor, chunk, 0, wanted, offset);
    if (bytesRead === 0) throw new Error('JSONL descriptor ended before its expected length');
    offset += bytesRead;
    yield* splitter.push(chunk.subarray(0, bytesRead));
  }
  yield* splitter.end();
}
