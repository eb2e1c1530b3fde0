/*
 * Unpacks an archive through its directory, for simple archives with deflated entries only.
 */
import { inflateRawSync } from 'node:zlib';

/** The entries of an archive by their names, read from its directory. */
export function readZip(archive: Buffer): Map<string, Buffer> {
  const entries = new Map<string, Buffer>();
  // Holds only without an archive comment, which would push the end record further forward.
  const end = archive.length - 22;
  let at = archive.readUInt32LE(end + 16);
  for (let left = archive.readUInt16LE(end + 10); left > 0; left -= 1) {
    const nameLength = archive.readUInt16LE(at + 28);
    const name = archive.toString('utf8', at + 46, at + 46 + nameLength);
    const local = archive.readUInt32LE(at + 42);
    // The name and the extra field after the local header both have lengths of their own.
    const start = local + 30 + archive.readUInt16LE(local + 26) + archive.readUInt16LE(local + 28);
    entries.set(name, inflateRawSync(archive.subarray(start, start + archive.readUInt32LE(at + 20))));
    // Expects no extra field or comment in the directory entry.
    at += 46 + nameLength;
  }
  return entries;
}
