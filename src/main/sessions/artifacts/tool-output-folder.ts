import { lstatSync, mkdirSync, realpathSync, type BigIntStats } from 'node:fs';
import { join } from 'node:path';
import { OWNER_ONLY_FOLDER } from '../../files/atomic-write.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';

const PERMISSION_BITS = 0o777n;
const WRITABLE_BY_OTHERS = 0o022n;

/**
 * The folder where a session's captured output lies. What runs in a session could put another folder in its place, so
 * it is judged when it is opened, and looked at again before each step that relies on it.
 */
export class ToolOutputFolder {
  readonly path: string;
  readonly #chain: readonly { path: string; status: BigIntStats }[];

  constructor(sessionsFolder: string, sessionId: string, create: boolean) {
    const session = join(sessionsFolder, sessionId);
    this.path = join(session, 'tool-output');
    this.#chain = [sessionsFolder, session, this.path].map((path) => {
      if (create) makeFolder(path);
      return { path, status: judge(path, path === this.path) };
    });
    this.verify();
  }

  /** One name for one folder, however it is reached. */
  get realPath(): string {
    return realpathSync(this.path);
  }

  verify(): void {
    for (const { path, status } of this.#chain) {
      if (!sameFileIdentity(judge(path, path === this.path), status)) throw invalidFolder();
    }
  }
}

const invalidFolder = () => new Error('tool-output-directory-invalid');

function makeFolder(path: string): void {
  try {
    mkdirSync(path, { mode: OWNER_ONLY_FOLDER });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
}

function judge(path: string, ownerOnly: boolean): BigIntStats {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!status?.isDirectory() || !isOwn(status)) throw invalidFolder();
  if (process.platform !== 'win32') {
    const mode = status.mode & PERMISSION_BITS;
    if (ownerOnly ? mode !== BigInt(OWNER_ONLY_FOLDER) : (mode & WRITABLE_BY_OTHERS) !== 0n) throw invalidFolder();
  }
  return status;
}

export function isOwn(status: BigIntStats): boolean {
  const user = process.geteuid?.();
  return user === undefined || status.uid === BigInt(user);
}
