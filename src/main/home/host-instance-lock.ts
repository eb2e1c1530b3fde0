import { chmodSync, closeSync, fchmodSync, lstatSync, openSync, rmSync, truncateSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { CodedError } from '../../shared/coded-error.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import { homeNamespace } from './home-namespace.ts';
import { PinnedFolder } from './pinned-folder.ts';

// One host owns all stores of a home. An open exclusive transaction says so, and the system ends it with the process,
// however that ends. On POSIX systems, though, any file tool of this process that opens and closes the database lets go
// of the lock unnoticed; so the owner also answers on a socket, and who gets the lock asks there first.

/** For scans of the home: nothing in it is of use to anybody else. */
export const HOST_RUNTIME_DIRECTORY = 'host-runtime';

const DATABASE = 'instance.sqlite';
const SOCKET = 'host.sock';
const SQLITE_BUSY = 5;
const SQLITE_LOCKED = 6;
const DAMAGED: readonly number[] = [11, 26]; // SQLITE_CORRUPT, SQLITE_NOTADB

const log = createLogger('home');

interface Ownership {
  readonly database: DatabaseSync;
  readonly answers: Disposable | undefined;
}

let ownership: Ownership | 'being taken' | undefined;
let isOwnedElsewhere = false;

export async function acquireHostInstanceLock(): Promise<void> {
  if (ownership) throw new CodedError('host-already-running');
  ownership = 'being taken';
  try {
    ownership = await takeOwnership();
    isOwnedElsewhere = false;
  } catch (error) {
    ownership = undefined;
    isOwnedElsewhere = error instanceof CodedError && error.code === 'host-already-running';
    throw error;
  }
}

export const hasSingleInstanceLock = (): boolean =>
  typeof ownership === 'object' && ownership.database.isOpen && ownership.database.isTransaction;

/** Another host works on the home: what this one still has in mind must not reach the files. */
export const isQorHomeConfigurationAuthorityAbsent = (): boolean => isOwnedElsewhere;

/** For a host that starts its successor. Every other one keeps the home until its process ends. */
export function releaseHostInstanceLock(): void {
  if (typeof ownership !== 'object') return;
  ownership.answers?.[Symbol.dispose]();
  ownership.database.close();
  ownership = undefined;
}

async function takeOwnership(): Promise<Ownership> {
  const folder = await homeNamespace(HOST_RUNTIME_DIRECTORY).ensureDir();
  const isPosix = process.platform !== 'win32';
  if (isPosix && (lstatSync(folder).mode & 0o777) !== OWNER_ONLY_FOLDER) {
    throw new CodedError('host-ownership-directory-not-private', `Other accounts can open ${folder}`);
  }
  const database = await lockDatabase(join(folder, DATABASE));
  try {
    return { database, answers: isPosix ? await answerOnSocket(folder) : undefined };
  } catch (error) {
    database.close();
    throw error;
  }
}

async function lockDatabase(path: string, isRepaired = false): Promise<DatabaseSync> {
  const file = openSync(path, 'a', OWNER_ONLY_FILE);
  try {
    if (process.platform !== 'win32') fchmodSync(file, OWNER_ONLY_FILE);
  } finally {
    closeSync(file);
  }
  const { DatabaseSync: Database } = await import('node:sqlite');
  const database = new Database(path, { timeout: 0 });
  try {
    database.exec('BEGIN EXCLUSIVE');
    return database;
  } catch (error) {
    database.close();
    const { errcode } = error as { errcode?: number };
    if (!isRepaired && DAMAGED.includes(errcode ?? 0)) {
      // Only its lock means anything. Emptied in place: another host may hold it all the same.
      truncateSync(path);
      return lockDatabase(path, true);
    }
    if (errcode !== SQLITE_BUSY && errcode !== SQLITE_LOCKED) throw error;
    throw new CodedError('host-already-running', undefined, { cause: error });
  }
}

async function answerOnSocket(directory: string): Promise<Disposable | undefined> {
  const folder = new PinnedFolder(directory); // its path is short: socket paths may have about a hundred letters
  const path = folder.pathOf(SOCKET);
  if (await isAnswered(path)) {
    folder[Symbol.dispose]();
    throw new CodedError('host-already-running');
  }
  try {
    rmSync(path, { force: true }); // a host that was killed leaves it behind
    const server = await listen(path);
    return {
      [Symbol.dispose]() {
        server.close();
        folder[Symbol.dispose]();
      },
    };
  } catch (error) {
    folder[Symbol.dispose]();
    log.warn('home: no second guard against another host: %s', errorMessageOf(error)); // some file systems have no sockets
    return undefined;
  }
}

function isAnswered(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path);
    const answer = (value: boolean): void => {
      socket.destroy();
      resolve(value);
    };
    socket.once('connect', () => answer(true));
    // A host that is too busy to take the connection is there all the same.
    socket.once('error', (error: NodeJS.ErrnoException) => answer(error.code === 'EAGAIN'));
  });
}

function listen(path: string): Promise<Server> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => socket.destroy());
    server.once('error', reject);
    server.listen(path, () => {
      chmodSync(path, OWNER_ONLY_FILE);
      resolve(server);
    });
    server.unref();
  });
}
