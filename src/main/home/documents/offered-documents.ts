import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import { writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';

// Which packaged versions of each document the user already has or has declined. Without it every start would offer the
// same version again, and call the user's own edit of it a reason to upgrade.
const fileOf = (home: string): string => join(home, '.offered-documents.json');

/** Digests by the document's path in the home. */
export type OfferedDocuments = ReadonlyMap<string, readonly string[]>;

export function readOffered(home: string): OfferedDocuments {
  try {
    const value: unknown = JSON.parse(readFileSync(fileOf(home), 'utf8'));
    const entries = isRecord(value) ? Object.entries(value) : [];
    return new Map(entries.map(([name, digests]) => [name, Array.isArray(digests) ? digests.map(String) : []]));
  } catch {
    return new Map(); // at worst a version is offered once more
  }
}

export function noteOffered(home: string, offers: ReadonlyMap<string, string>): void {
  if (offers.size === 0) return;
  const all = new Map(readOffered(home));
  for (const [name, digest] of offers) all.set(name, [...new Set([...(all.get(name) ?? []), digest])]);
  writeUtf8FileAtomicSync(fileOf(home), `${JSON.stringify(Object.fromEntries(all), null, 2)}\n`);
}
