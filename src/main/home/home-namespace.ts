import { mkdir, lstat, open, readFile, type FileHandle } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { qorHome } from './qor-home.ts';

// A subsystem's own folder of the home, which only the user can open. It appears with the first thing put into it.
export interface HomeNamespace {
  readonly dir: string;
  /** Makes the folder itself, for callers that hand `dir` to something else. */
  ensureDir(): Promise<string>;
  /** With `exclusive`, a child that is already there is refused with `EEXIST`. */
  childDir(path: string, options?: { exclusive?: boolean }): Promise<string>;
  /** A new file; one that is already there is refused with `EEXIST`. */
  createFile(path: string): Promise<FileHandle>;
  /** The fallback stands for a missing file only: one that cannot be read or parsed throws, so nobody replaces it. */
  readJson<T>(name: string, fallback: T): Promise<T>;
  writeJson(name: string, value: unknown): Promise<void>;
}

export function homeNamespace(name: string, home: string = qorHome()): HomeNamespace {
  const own = segmentsOf(name);
  const dir = join(home, ...own);
  const locate = (path: string): string => join(dir, ...segmentsOf(path));
  const parentOf = (path: string): Promise<string> => ensureFolders(home, [...own, ...segmentsOf(path).slice(0, -1)]);
  return {
    dir,
    ensureDir: () => ensureFolders(home, own),
    async childDir(path, { exclusive = false } = {}) {
      if (!exclusive) return ensureFolders(home, [...own, ...segmentsOf(path)]);
      await parentOf(path);
      await mkdir(locate(path), { mode: OWNER_ONLY_FOLDER });
      return locate(path);
    },
    async createFile(path) {
      await parentOf(path);
      return open(locate(path), 'wx', OWNER_ONLY_FILE);
    },
    async readJson<T>(path: string, fallback: T): Promise<T> {
      const text = await readFile(locate(path), 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return undefined;
        throw error;
      });
      return text === undefined ? fallback : (JSON.parse(text) as T);
    },
    async writeJson(path, value) {
      await parentOf(path);
      await writeUtf8FileAtomic(locate(path), `${JSON.stringify(value, null, 2)}\n`);
    },
  };
}

// Names come from ids of sessions, packages and peers too: none of them may lead out of the folder.
function segmentsOf(path: string): string[] {
  const segments = path.split('/');
  const isPlain = (segment: string) => !['', '.', '..'].includes(segment) && !/[\\\0]/.test(segment);
  if (!segments.every(isPlain)) throw new CodedError('home-path-invalid', `Not a path inside a home folder: "${path}"`);
  return segments;
}

// Each level is looked at by itself: a link in the middle would lead the rest somewhere else.
async function ensureFolders(home: string, segments: readonly string[]): Promise<string> {
  await mkdir(home, { recursive: true, mode: OWNER_ONLY_FOLDER });
  let folder = home;
  for (const segment of segments) {
    folder = join(folder, segment);
    await mkdir(folder, { mode: OWNER_ONLY_FOLDER }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    if (!(await lstat(folder)).isDirectory()) {
      throw new CodedError('home-folder-replaced', `${folder} is a link or not a folder (in ${dirname(folder)})`);
    }
  }
  return folder;
}
