/*
 * Decodes the parts of a tar archive that describe members: the header block, the extended key and
 * value records, and the long path bodies. The functions work on buffers already read and keep no
 * state, so the caller decides what applies to which member. Input outside the accepted forms
 * throws.
 */
import { TransferError } from './transfer-error.ts';

// The records of a tar archive that say what follows them. Whatever is not wholly understood ends the reading.

export const BLOCK_BYTES = 512;

export const invalidArchive = (message: string, options?: ErrorOptions): TransferError =>
  new TransferError('invalid-archive', message, options);

export interface TarHeader {
  readonly path: string;
  /** One character; an old archive has none for files. */
  readonly type: string;
  readonly size: number;
  readonly mode: number;
  readonly linkPath: string;
}

/**
 * Text ends at the first NUL; a field filled to its last byte has none and is taken whole.
 */
const field = (block: Buffer, start: number, length: number): string => {
  const bytes = block.subarray(start, start + length);
  const end = bytes.indexOf(0);
  return bytes.toString('utf8', 0, end === -1 ? length : end);
};

function octal(block: Buffer, start: number, length: number): number {
  const text = field(block, start, length).trim();
  // Blank fields count as 0, and '0000644' with its closing NUL gives 420. Sizes in binary form
  // have no octal digits and are refused.
  if (!/^[0-7]*$/.test(text)) throw invalidArchive('Archive header is malformed');
  return text === '' ? 0 : parseInt(text, 8);
}

const CHECKSUM = { start: 148, length: 8 };

function hasChecksum(block: Buffer): boolean {
  // The eight checksum bytes enter the sum as spaces, 8 * 32 = 256, because the sum is formed
  // before it is written there.
  let sum = CHECKSUM.length * 32; // its own place counts as blanks
  for (const [at, byte] of block.entries())
    if (at < CHECKSUM.start || at >= CHECKSUM.start + CHECKSUM.length) sum += byte;
  return octal(block, CHECKSUM.start, CHECKSUM.length) === sum;
}

export function readTarHeader(block: Buffer): TarHeader {
  // Comes first, so no other field is used from a block that fails its checksum.
  if (!hasChecksum(block)) throw invalidArchive('Archive header checksum or path is invalid');
  // Others keep something else in the place of the prefix.
  const prefix = block.toString('latin1', 257, 263) === 'ustar\0' ? field(block, 345, 155) : '';
  const name = field(block, 0, 100);
  const type = String.fromCharCode(block[156]!);
  return {
    path: prefix === '' ? name : `${prefix}/${name}`,
    type: type === '\0' ? '' : type,
    size: octal(block, 124, 12),
    mode: octal(block, 100, 8),
    linkPath: field(block, 157, 100),
  };
}

/**
 * Keys of files stored with holes, whose body is not simply the file's content.
 */
const SPARSE = /^(?:GNU\.sparse(?:\..*)?|SCHILY\.realsize|SCHILY\.holes|SCHILY\.sparse(?:\..*)?|SUN\.holesdata)$/;

/** What an archive says of the next member beyond its header. */
export function readPaxRecords(body: Buffer): Map<string, string> {
  const records = new Map<string, string>();
  for (let start = 0; start < body.length;) {
    const space = body.indexOf(0x20, start);
    const length = space === -1 ? '' : body.toString('latin1', start, space);
    if (!/^[1-9]\d{0,15}$/.test(length)) throw invalidArchive('Invalid extended metadata length');
    // The length counts the whole record, its own digits and the newline included: '12 path=a/b'
    // and a newline make 12 bytes.
    const end = start + Number(length);
    // Besides the digits a record needs at least a space, a one-character key, '=' and the
    // newline, hence the 4.
    if (Number(length) < length.length + 4 || end > body.length || body[end - 1] !== 0x0a) {
      throw invalidArchive('Invalid extended metadata record boundary');
    }
    const equals = body.indexOf(0x3d, space);
    // An '=' at or beyond the end belongs to a later record, so this one has no key.
    const key = equals === -1 || equals >= end ? '' : body.toString('latin1', space + 1, equals);
    if (!/^[\w.-]+$/.test(key)) throw invalidArchive('Invalid extended metadata key');
    const value = body.subarray(equals + 1, end - 1);
    if (value.includes(0) || value.includes(0x0a)) throw invalidArchive('Unsupported extended metadata value');
    const text = value.toString('utf8');
    if (SPARSE.test(key) || (key === 'SCHILY.filetype' && text === 'sparse')) {
      throw new TransferError('unsupported-entry', 'Sparse archive entries are not supported');
    }
    // A repeated key keeps its last value.
    records.set(key, text);
    start = end;
  }
  return records;
}

export function readLongPath(body: Buffer): string {
  const end = body.indexOf(0);
  // NULs may only close the path; text after one would otherwise be dropped silently.
  if (end !== -1 && body.subarray(end).some((byte) => byte !== 0)) {
    throw invalidArchive('Archive long path contains an embedded NUL');
  }
  return body.toString('utf8', 0, end === -1 ? body.length : end);
}
