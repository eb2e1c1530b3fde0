import { closeSync, constants, fstatSync, fsyncSync, openSync, type BigIntStats } from 'node:fs';
import { join } from 'node:path';

const { O_DIRECTORY, O_NOFOLLOW, O_NONBLOCK, O_RDONLY } = constants;

// A folder held open while it is judged and changed. What is reached through it stays in it, also when somebody puts
// another folder in its place meanwhile; Linux alone has paths for that, other systems take the name again.
export class PinnedFolder implements Disposable {
  readonly descriptor: number;
  readonly #path: string;

  constructor(path: string) {
    this.descriptor = openSync(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    this.#path = process.platform === 'linux' ? `/proc/self/fd/${this.descriptor}` : path;
  }

  status(): BigIntStats {
    return fstatSync(this.descriptor, { bigint: true });
  }

  pathOf(name: string): string {
    return join(this.#path, name);
  }

  sync(): void {
    fsyncSync(this.descriptor);
  }

  [Symbol.dispose](): void {
    closeSync(this.descriptor);
  }
}

/** A descriptor of what stands at the path itself; a pipe there cannot make the caller wait. */
export const openWithoutFollowing = (path: string): number => openSync(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);

export const isMissing = (error: unknown): boolean => codeOf(error) === 'ENOENT';

/** A link or something else than a folder stands where a folder is opened. */
export const isNotAFolder = (error: unknown): boolean => ['ELOOP', 'ENOTDIR', 'EEXIST'].includes(codeOf(error) ?? '');

const codeOf = (error: unknown): string | undefined => (error as NodeJS.ErrnoException | undefined)?.code;
