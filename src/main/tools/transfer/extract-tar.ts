/*
 * Turns a stream of bytes, plain tar or gzipped tar, into calls on a sink. The first bytes choose
 * the format, and the stream then runs through a chain of generators with one byte limit before
 * decompression and one after it. From the resulting reader the records are taken in order:
 * metadata records gather what they say of the next member, and that member uses it up. All steps
 * share one reader position, so a body and its padding must be consumed before the next header is
 * read.
 */
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { ArchiveMembers, archiveMemberPath } from './archive-members.ts';
import { ByteReader, truncated } from './byte-reader.ts';
import {
  BLOCK_BYTES,
  invalidArchive,
  readLongPath,
  readPaxRecords,
  readTarHeader,
  type TarHeader,
} from './tar-header.ts';
import { TransferError } from './transfer-error.ts';
import type { TransferLimits } from './transfer-limits.ts';
import type { TransferSink } from './transfer-sink.ts';

// Reads a tar archive strictly: regular files and folders, each in a place of its own. What else it holds ends the
// extraction, as a part of an archive is worse than nothing.

export type ArchiveFormat = 'tar' | 'tar.gz';

/**
 * Goes by the content to tell the format. It undoes nothing itself: when it rejects, what the sink
 * has made so far is left to the caller.
 */
export async function extractTarArchive(
  source: AsyncIterable<Uint8Array>,
  sink: TransferSink,
  limits: TransferLimits,
): Promise<{ format: ArchiveFormat }> {
  const input = new ByteReader(limited(source, limits.maxArchiveInputBytes, 'input bytes'));
  try {
    // Taking these bytes moves the reader on, so withStart puts them back in front. When nothing
    // comes, the empty buffer counts as plain tar.
    const start = (await input.take(START_BYTES)) ?? Buffer.alloc(0);
    const isGzip = start[0] === 0x1f && start[1] === 0x8b;
    const whole = withStart(start, input);
    const tar = isGzip ? gunzip(whole, limits.bufferBytes) : whole;
    // A small gzip input can unfold into far more than the input limit, so the decoded bytes have
    // a limit of their own.
    const reader = new ByteReader(limited(tar, limits.maxDecodedArchiveBytes, 'decoded bytes'));
    try {
      await extractMembers(reader, sink, limits);
    } finally {
      // This reader draws from the outer one, so it is closed first.
      await reader.close();
    }
    return { format: isGzip ? 'tar.gz' : 'tar' };
  } finally {
    await input.close();
  }
}

const START_BYTES = 4;

async function* withStart(start: Buffer, rest: ByteReader): AsyncGenerator<Buffer, void> {
  if (start.length > 0) yield start;
  yield* rest.all();
}

async function* limited(
  source: AsyncIterable<Uint8Array>,
  maximum: number,
  label: string,
): AsyncGenerator<Uint8Array, void> {
  let total = 0;
  for await (const chunk of source) {
    total += chunk.length;
    // The chunk that crosses the maximum is not passed on. With a maximum of 100, chunks of 60 and
    // 40 pass and one more byte throws.
    if (total > maximum) throw new TransferError('limit-exceeded', `Archive ${label} limit exceeded`);
    yield chunk;
  }
}

async function* gunzip(source: AsyncIterable<Buffer>, bufferBytes: number): AsyncGenerator<Buffer, void> {
  // zlib refuses a chunkSize under 64.
  const decoder = createGunzip({ chunkSize: Math.max(64, bufferBytes) });
  let bytesRead = 0;
  // Kept so that a limit or read error from the source reaches the caller as it was, and is not
  // reported as a corrupt gzip stream.
  let sourceFailure: unknown;
  async function* counted() {
    try {
      for await (const chunk of source) {
        bytesRead += chunk.length;
        yield chunk;
      }
    } catch (error) {
      sourceFailure = error;
      throw error;
    }
  }
  const feeding = pipeline(counted, decoder).catch(() => undefined); // the decoder hands the failure on
  try {
    for await (const chunk of decoder) yield chunk as Buffer;
  } catch (cause) {
    throw sourceFailure ?? invalidArchive('Gzip stream is corrupt or incomplete', { cause });
  } finally {
    // Also runs when the consumer stops early. Destroying the decoder lets the pipeline settle;
    // otherwise the wait for it could hang.
    decoder.destroy();
    await feeding;
  }
  // The decoder can leave bytes after the gzip data unread without an error; the two counts then
  // differ. This is reached only if the consumer reads to the end, as readEnd does.
  if (decoder.bytesWritten !== bytesRead) throw invalidArchive('Gzip stream contains unconsumed trailing data');
}

const isZero = (bytes: Uint8Array): boolean => bytes.every((byte) => byte === 0);
/**
 * Bytes from the end of a body to the next block boundary: 1000 gives 24, and 1024 gives 0 because
 * of the outer remainder.
 */
const paddingOf = (size: number): number => (BLOCK_BYTES - (size % BLOCK_BYTES)) % BLOCK_BYTES;

/** What was said of the next member. */
interface Announced {
  path?: string;
  size?: number;
  linkPath?: string;
}

async function extractMembers(reader: ByteReader, sink: TransferSink, limits: TransferLimits): Promise<void> {
  const members = new ArchiveMembers();
  let announced: Announced | undefined;
  for (let records = 0; ; records += 1) {
    const block = await reader.take(BLOCK_BYTES);
    if (!block) throw truncated();
    if (isZero(block)) {
      if (announced) throw invalidArchive('Archive ends with unapplied entry metadata');
      return readEnd(reader);
    }
    // Metadata records count too. The zero block is handled above, so an archive with exactly
    // maxEntries records can still end normally.
    if (records >= limits.maxEntries) throw new TransferError('limit-exceeded', 'Archive record count limit exceeded');
    // Comes before the header is parsed, so that another format is named instead of failing on a
    // checksum.
    if (records === 0) assertTarFormat(block);
    const header = readTarHeader(block);
    // Several metadata records may precede one member; where two say the same thing, the later one
    // holds.
    if (isMetadata(header)) announced = { ...announced, ...(await readMetadata(reader, header, limits)) };
    else {
      // Announced values replace those of the header. Keys that were not announced are absent, not
      // undefined, so the header's values survive.
      await extractMember(reader, sink, limits, members, { ...header, ...announced });
      announced = undefined;
    }
  }
}

/** Only zeros follow the two blocks of zeros that end an archive. */
async function readEnd(reader: ByteReader): Promise<void> {
  const second = await reader.take(BLOCK_BYTES);
  if (!second) throw truncated();
  for (let block: Buffer | undefined = second; block; block = await reader.take(BLOCK_BYTES)) {
    if (!isZero(block)) throw invalidArchive('Archive has nonzero data after its terminal blocks');
  }
}

/**
 * Compared as latin1, where one byte is one character. The gzip signature can only match inside an
 * outer gzip layer, as the first layer is already undone.
 */
const OTHER_FORMATS: readonly (readonly [name: string, signature: string])[] = [
  ['ZIP', 'PK\x03\x04'],
  ['bzip2', 'BZh'],
  ['xz', '\xfd7zXZ\0'],
  ['Zstandard', '\x28\xb5\x2f\xfd'],
  ['7-Zip', "7z\xbc\xaf'\x1c"],
  ['RAR', 'Rar!\x1a\x07'],
  ['gzip', '\x1f\x8b'],
];

/** A member may have a name that begins like another format: then the header holds all the same. */
function assertTarFormat(block: Buffer): void {
  const start = block.toString('latin1', 0, 8);
  const format = OTHER_FORMATS.find(([, signature]) => start.startsWith(signature));
  if (!format || block.toString('latin1', 257, 262) === 'ustar') return;
  throw new TransferError('unsupported-entry', `Archive format is not supported: ${format[0]}`);
}

const PAX_TYPES = ['x', 'X', 'g'];
const LONG_PATH_TYPES = ['L', 'N'];
const isMetadata = ({ type }: TarHeader): boolean => [...PAX_TYPES, ...LONG_PATH_TYPES].includes(type);

async function readMetadata(
  reader: ByteReader,
  { type, size }: TarHeader,
  { maxArchiveMetaEntryBytes }: TransferLimits,
): Promise<Announced | undefined> {
  if (size > maxArchiveMetaEntryBytes) {
    throw new TransferError('limit-exceeded', 'Archive metadata bytes limit exceeded');
  }
  if (size === 0 && LONG_PATH_TYPES.includes(type)) throw invalidArchive('Archive long path metadata is empty');
  // A body of 700 bytes is taken as 1024, and the last 324 must be zero.
  const padded = size + paddingOf(size);
  const bytes = padded === 0 ? Buffer.alloc(0) : await reader.take(padded);
  if (!bytes) throw truncated();
  if (!isZero(bytes.subarray(size))) throw invalidArchive('Archive metadata padding is nonzero');
  const body = bytes.subarray(0, size);
  if (LONG_PATH_TYPES.includes(type)) return { path: readLongPath(body) };
  const records = readPaxRecords(body);
  if (type === 'g') return undefined; // what holds for all members names none of them
  const [path, linkPath, length] = ['path', 'linkpath', 'size'].map((key) => records.get(key));
  // Up to 15 digits stay below 2^53, so Number keeps the size exact.
  if (length !== undefined && !/^\d{1,15}$/.test(length)) throw invalidArchive('Unsupported extended metadata value');
  return {
    ...(path && { path }),
    ...(linkPath && { linkPath }),
    ...(length !== undefined && { size: Number(length) }),
  };
}

async function extractMember(
  reader: ByteReader,
  sink: TransferSink,
  limits: TransferLimits,
  members: ArchiveMembers,
  { path, type, size, mode, linkPath }: TarHeader,
): Promise<void> {
  const isFile = type === '' || type === '0';
  if (!isFile && type !== '5') throw new TransferError('unsupported-entry', 'Archive entry type is not supported');
  if (linkPath !== '') throw new TransferError('unsupported-entry', 'Linked archive entries are not supported');
  if (path === '') throw invalidArchive('Archive header checksum or path is invalid');
  // Old archives have no type for folders.
  const isDirectory = !isFile || path.endsWith('/');
  if (isDirectory && size > 0) throw invalidArchive('Archive directory declares a body');
  const member = archiveMemberPath(path, isDirectory, limits);
  // The empty path stands for the destination itself, which is not registered as a member.
  if (member !== '') members.register(member, isDirectory);
  if (isDirectory) return sink.directory(member);
  // Body and padding come from the same reader, so the sink must have drawn the whole body before
  // the padding is taken. Of the mode only the owner's execute bit is passed on: 0o755 has it,
  // 0o644 does not.
  await sink.file(member, reader.stream(size), { expectedBytes: size, ownerExecutable: (mode & 0o100) !== 0 });
  const padding = paddingOf(size);
  if (padding > 0 && !(await reader.take(padding))) throw truncated();
}
