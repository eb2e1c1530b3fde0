import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { listLogFiles, logDay, logFileName, logsDir, pruneLogDirectory, sizeOf } from './log-files.ts';

// Writes the log into numbered pieces of one day. Lines are written at once, not queued: the last ones before the
// process ends are those that tell why.
export interface RollingLogSink {
  readonly currentFile: string;
  write(text: string): void;
  destroy(): void;
}

export interface RollingLogSinkOptions {
  readonly dir?: string;
  readonly maxBytes?: number;
}

const MAX_PIECE_BYTES = 10 * 1024 * 1024;

// Days are not pruned here: how many the user keeps is known only once the settings are read.
export function createRollingLogSink(options: RollingLogSinkOptions = {}): RollingLogSink {
  const { dir = logsDir(), maxBytes = MAX_PIECE_BYTES } = options;
  mkdirSync(dir, { recursive: true, mode: 0o700 });
  const day = logDay();
  const last = listLogFiles(dir).findLast((file) => file.day === day);
  const lastIsFull = last !== undefined && sizeOf(join(dir, last.name)) >= maxBytes;
  let sequence = (last?.sequence ?? 1) + (lastIsFull ? 1 : 0);
  let currentFile = '';
  let descriptor: number | undefined;
  let written = 0;

  const open = () => {
    currentFile = join(dir, logFileName(day, sequence));
    written = sizeOf(currentFile);
    try {
      descriptor = openSync(currentFile, 'a', 0o600);
    } catch {
      descriptor = undefined;
    }
    try {
      pruneLogDirectory(dir, { keepFile: currentFile });
    } catch {
      // A folder that cannot be listed is no reason to stop logging.
    }
  };
  const close = () => {
    try {
      if (descriptor !== undefined) closeSync(descriptor);
    } catch {
      // Nothing more can be done for this piece.
    }
    descriptor = undefined;
  };

  open();
  return {
    get currentFile() {
      return currentFile;
    },
    write(text) {
      if (descriptor === undefined) return;
      try {
        written += writeSync(descriptor, text);
      } catch {
        return; // a full disk must not reach whoever logged
      }
      if (written < maxBytes) return;
      close();
      sequence += 1;
      open();
    },
    destroy: close,
  };
}
