import { randomUUID } from 'node:crypto';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ONLY_FILE } from '../../files/atomic-write.ts';

/** Images from the clipboard have no file. They get one for as long as the application runs. */
export class PastedImages {
  #folder: string | undefined;

  async save(content: Buffer, extension: string): Promise<string> {
    const path = join(this.#ownFolder(), `${randomUUID()}.${extension}`);
    await writeFile(path, content, { mode: OWNER_ONLY_FILE, flag: 'wx' });
    return path;
  }

  /** False for any other file. */
  async discard(path: string): Promise<boolean> {
    if (this.#folder === undefined || join(path, '..') !== this.#folder) return false;
    await rm(path, { force: true });
    return true;
  }

  #ownFolder(): string {
    if (this.#folder !== undefined) return this.#folder;
    const folder = realpathSync(mkdtempSync(join(tmpdir(), 'qor-pasted-'))); // only this user may open it
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    return (this.#folder = folder);
  }
}
