/*
 * Builds a whole ZIP archive in memory. For each entry a local header, the name and the deflated
 * data go to one list and a matching directory record to another, while a running offset tells
 * where each entry begins. The directory can only follow the last entry, and the end record, which
 * gives its size and place, closes the archive.
 */
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';

// Archives for people, small enough to be made in memory.

export interface ZipEntry {
  readonly name: string;
  readonly data: Uint8Array;
}

const LOCAL_HEADER = 0x04034b50;
const CENTRAL_HEADER = 0x02014b50;
const END_OF_DIRECTORY = 0x06054b50;

const VERSION = 20;
const MADE_ON_UNIX = (3 << 8) | VERSION;
const UTF8_NAMES = 0x0800;
const DEFLATED = 8;
const OWNER_ONLY_FILE = 0o100600;

const compress = promisify(deflateRaw);

export async function zipArchive(entries: readonly ZipEntry[], at: Date = new Date()): Promise<Buffer> {
  const pieces: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data } of entries) {
    const path = Buffer.from(name);
    const body = await compress(data);
    // Used twice: after the signature it fills the local header to 30 bytes; with the maker's
    // version and `rest` the central one reaches 46.
    const facts = Buffer.alloc(26); // what both headers say of the entry
    facts.writeUInt16LE(VERSION, 0);
    facts.writeUInt16LE(UTF8_NAMES, 2);
    facts.writeUInt16LE(DEFLATED, 4);
    // Seconds are kept in steps of two: 13:45:30 becomes 26624 + 1440 + 15 = 28079.
    facts.writeUInt16LE((at.getHours() << 11) | (at.getMinutes() << 5) | (at.getSeconds() >> 1), 6);
    // Years count from 1980, and a date before that makes the write throw.
    facts.writeUInt16LE(((at.getFullYear() - 1980) << 9) | ((at.getMonth() + 1) << 5) | at.getDate(), 8);
    facts.writeUInt32LE(crc32(data), 10);
    facts.writeUInt32LE(body.length, 14);
    facts.writeUInt32LE(data.length, 18);
    facts.writeUInt16LE(path.length, 22);

    const rest = Buffer.alloc(14); // comment, disk, attributes, place
    // Multiplied, because a shift by 16 would give a negative number, which the unsigned write
    // refuses.
    rest.writeUInt32LE(OWNER_ONLY_FILE * 0x10000, 6);
    // Still the start of this entry; the offset moves on only below.
    rest.writeUInt32LE(offset, 10);
    directory.push(uint32(CENTRAL_HEADER), uint16(MADE_ON_UNIX), facts, rest, path);

    const entry = [uint32(LOCAL_HEADER), facts, path, body];
    pieces.push(...entry);
    offset += entry.reduce((sum, { length }) => sum + length, 0);
  }
  const size = directory.reduce((sum, { length }) => sum + length, 0);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(END_OF_DIRECTORY, 0);
  // Sixteen bits: more than 65535 entries throw here.
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(size, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...pieces, ...directory, end]);
}

function uint16(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeUInt16LE(value);
  return bytes;
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}
