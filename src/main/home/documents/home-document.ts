import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { withFileLock } from '../../files/file-lock.ts';
import { isMissing } from '../pinned-folder.ts';
import { qorHome } from '../qor-home.ts';

/** A document that the user writes for agents. People edit it in other programs too, so it is always read anew. */
export interface HomeDocument {
  readonly path: string;
  /** Empty when there is none. */
  read(): string;
  write(text: string): Promise<void>;
  /** Answers false, and writes nothing, when it no longer says what the caller has seen. */
  replace(expected: string, text: string): Promise<boolean>;
}

export function homeDocument(name: string, home: string = qorHome()): HomeDocument {
  const path = join(home, name);
  const read = (): string => {
    try {
      return readFileSync(path, 'utf8');
    } catch (error) {
      if (isMissing(error)) return '';
      throw error;
    }
  };
  const write = (text: string) => writeUtf8FileAtomic(path, text, OWNER_ONLY_FILE);
  return {
    path,
    read,
    write: (text) => withFileLock(path, () => write(text)),
    replace: (expected, text) =>
      withFileLock(path, async () => {
        if (read() !== expected) return false;
        await write(text);
        return true;
      }),
  };
}
