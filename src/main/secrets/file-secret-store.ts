import { chmodSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { readStableRegularFileUtf8 } from './stable-read.ts';

// Secrets that Qor makes for itself, each in a file of its own that only the user can open.
export interface SecretStore {
  /** Null when there is no such secret; one that is longer than the limit is an error. */
  read(name: string, maxBytes?: number): string | null;
  write(name: string, text: string): void;
}

export const secretsFolder = (): string => join(qorHome(), 'secrets');

const DEFAULT_MAX_BYTES = 64 * 1024;

export class FileSecretStore implements SecretStore {
  readonly #folder: string;

  constructor(folder: string = secretsFolder()) {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
    chmodSync(folder, OWNER_ONLY_FOLDER); // it may have been there before
    this.#folder = folder;
  }

  path(name: string): string {
    return secretPath(this.#folder, name);
  }

  read(name: string, maxBytes: number = DEFAULT_MAX_BYTES): string | null {
    return readSecretFile(this.path(name), maxBytes);
  }

  write(name: string, text: string): void {
    writeUtf8FileAtomicSync(this.path(name), text);
  }
}

export function secretPath(folder: string, name: string): string {
  const isPlain = name !== '' && name !== '.' && !/[/\\\0]|\.\./.test(name);
  const isStream = process.platform === 'win32' && name.includes(':');
  if (!isPlain || isStream) throw new Error(`invalid secret name: ${name}`);
  return join(folder, name);
}

export function readSecretFile(path: string, maxBytes: number): string | null {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) throw new RangeError('A secret needs a read limit');
  return readStableRegularFileUtf8(path, maxBytes, 'Secret file', process.platform !== 'win32');
}
