import { mkdtemp, rm, rmdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('terminal');

/** A folder for the start-up files of one shell. The user alone can read them: one holds the terminal's nonce. */
export class PrivateFiles {
  readonly folder: string;
  readonly #names = new Set<string>();

  constructor(folder: string) {
    this.folder = folder;
  }

  static async create(): Promise<PrivateFiles> {
    return new PrivateFiles(await mkdtemp(join(tmpdir(), 'qor-host-terminal-')));
  }

  at = (name: string): string => join(this.folder, name);

  write = async (name: string, text: string): Promise<void> => {
    this.#names.add(name);
    await writeFile(this.at(name), text, { mode: 0o600 });
  };

  // By name, not whatever lies there by now: another process may have put a link in its place.
  remove = async (): Promise<void> => {
    try {
      for (const name of this.#names) await rm(this.at(name), { force: true });
      await rmdir(this.folder);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      log.warn({ err: error }, 'terminal: the start-up files of a shell could not be removed');
    }
  };
}
