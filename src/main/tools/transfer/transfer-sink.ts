/*
 * Writes the members of a source into a destination tree that a registry of owned entries keeps
 * track of. A member's path is checked and turned into a relative one, its missing parents are
 * created, and then the member itself is created or claimed. The summary belongs to the caller and
 * is updated on the way, and its byte count is also what the payload limit is measured against. A
 * failure is thrown with no undoing here, so whoever holds the registry has to remove what was
 * already made.
 */
import { sep } from 'node:path';
import { type OwnedEntries, type OwnedEntry, parentsOf } from './owned-entries.ts';
import { changed, TransferError } from './transfer-error.ts';
import type { TransferLimits } from './transfer-limits.ts';

export interface TransferSummary {
  sourcePath: string;
  destinationPath: string;
  files: number;
  directories: number;
  bytesWritten: number;
}

export interface FileOptions {
  readonly expectedBytes: number;
  readonly ownerExecutable: boolean;
}

/** Takes the members of a source, one after the other, by their paths with "/" between the names. */
export interface TransferSink {
  directory(path: string): Promise<void>;
  file(path: string, chunks: AsyncIterable<Uint8Array>, options: FileOptions): Promise<void>;
}

const tooMuch = () => new TransferError('limit-exceeded', 'Transfer payload limit exceeded');

/** Where a member goes below the destination; empty for the destination itself. */
function memberPath(path: string, { maxDepth, maxRelativePathBytes }: TransferLimits): string {
  // Must come before the name check, because splitting an empty string gives one empty name, which
  // that check refuses.
  if (path === '') return '';
  const names = path.split('/');
  // A leading, trailing or doubled slash shows up as an empty name: "/x" splits into "" and "x".
  // The pattern below adds drive prefixes, backslashes and control characters, which could mean
  // something else on another system.
  const isOdd = names.some((name) => name === '' || name === '.' || name === '..');
  // oxlint-disable-next-line no-control-regex
  if (isOdd || /^[a-z]:|[\\\0-\x1f\x7f]/i.test(path)) {
    throw new TransferError('path-denied', `Invalid transfer member path: ${path}`);
  }
  // Depth counts the member's own name, so "a/b/c" has depth 3. Length is in UTF-8 bytes and not
  // in characters.
  if (names.length > maxDepth || Buffer.byteLength(path) > maxRelativePathBytes) {
    throw new TransferError('limit-exceeded', 'Transfer member path exceeds the path or depth limit');
  }
  return names.join(sep);
}

interface SinkNeeds {
  readonly entries: OwnedEntries;
  readonly kind: OwnedEntry['kind'];
  readonly limits: TransferLimits;
  readonly summary: TransferSummary;
  readonly check: () => void;
}

export function createTransferSink({ entries, kind, limits, summary, check }: SinkNeeds): TransferSink {
  const ensureParents = async (relativePath: string) => {
    for (const parent of parentsOf(relativePath)) {
      check();
      const known = entries.find(parent);
      if (known && known.kind !== 'directory') {
        throw new TransferError('destination-exists', 'A transfer member conflicts with its parent');
      }
      if (known) continue;
      // Not explicit means that it exists only because something below it needed it. After file
      // "b/c", one directory call for "b" may still claim the folder, and a second one is a
      // duplicate.
      await entries.create(parent, 'directory', false);
      summary.directories += 1;
    }
  };

  return {
    async directory(path) {
      const relativePath = memberPath(path, limits);
      if (kind === 'file') {
        throw new TransferError('unsupported-entry', 'A single-file destination cannot contain a directory');
      }
      await ensureParents(relativePath);
      const known = entries.find(relativePath);
      if (!known) {
        await entries.create(relativePath, 'directory', true);
        summary.directories += 1;
        return;
      }
      if (known.kind !== 'directory' || known.explicit) {
        throw new TransferError('destination-exists', 'Duplicate transfer directory');
      }
      await entries.verify(known);
      known.explicit = true;
    },

    async file(path, chunks, { expectedBytes, ownerExecutable }) {
      const relativePath = memberPath(path, limits);
      // In a single-file transfer the only valid path is the empty one; in a folder transfer a
      // file needs a name.
      if ((kind === 'file') !== (relativePath === '')) {
        throw new TransferError('unsupported-entry', 'File member does not match the destination kind');
      }
      if (!Number.isSafeInteger(expectedBytes) || expectedBytes < 0) throw changed('Invalid expected file size');
      // Compares with what is left, before anything is created for this member. With a limit of 3
      // and nothing written, a file of 4 bytes is refused here.
      if (expectedBytes > limits.maxPayloadBytes - summary.bytesWritten) throw tooMuch();
      await ensureParents(relativePath);
      const known = entries.find(relativePath);
      // A single-file destination may be registered already but not yet explicit, and is then
      // filled once. In a folder, a known entry at this path is a duplicate.
      if (known && (kind !== 'file' || known.explicit)) {
        throw new TransferError('destination-exists', 'Duplicate transfer file');
      }
      const entry = known ?? (await entries.create(relativePath, 'file', true));
      entry.explicit = true;
      const handle = entry.handle;
      if (!handle) throw new Error('Owned file descriptor is missing');
      try {
        let received = 0;
        let buffered: Uint8Array[] = [];
        let bufferedBytes = 0;
        const flush = async () => {
          const bytes = Buffer.concat(buffered);
          buffered = [];
          bufferedBytes = 0;
          // A write may take fewer bytes than it was given, so the loop goes on from where it
          // stopped and proves ownership again each time. With nothing buffered it does not run,
          // which is how an empty file passes.
          for (let written = 0; written < bytes.length;) {
            check();
            await entries.verify(entry);
            const { bytesWritten } = await handle.write(bytes, written);
            if (bytesWritten < 1) throw new Error('File write made invalid progress');
            written += bytesWritten;
            summary.bytesWritten += bytesWritten;
          }
        };
        for await (const chunk of chunks) {
          check();
          received += chunk.length;
          // Tested before the chunk is buffered, so no more than the declared size can reach the
          // file.
          if (received > expectedBytes) throw changed('Source provided more bytes than its declared size');
          buffered.push(chunk);
          bufferedBytes += chunk.length;
          if (bufferedBytes >= limits.bufferBytes) await flush();
        }
        if (received < expectedBytes) throw changed('Source provided fewer bytes than its declared size');
        await flush();
        check();
        await entries.verify(entry);
        // Set through the open handle and not by path, so it applies to the file that was written
        // even if the name now leads elsewhere.
        await handle.chmod(ownerExecutable ? 0o700 : 0o600);
        summary.files += 1;
      } finally {
        // Taken off the entry before closing, so that nobody finds a handle there that is already
        // closed.
        delete entry.handle;
        await handle.close();
      }
    },
  };
}
