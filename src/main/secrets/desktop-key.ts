import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import {
  OWNER_ONLY_FILE,
  OWNER_ONLY_FOLDER,
  syncParentDirectory,
  writeUtf8FileAtomicSync,
} from '../files/atomic-write.ts';
import { withFileLock } from '../files/file-lock.ts';
import { createLogger } from '../logging/logger.ts';
import { createKeyEncryption, createNodeSecretEncryption, SECRET_KEY_BYTES } from './external-key.ts';
import { desktopKeyring, type Keyring } from './keyring.ts';
import type { SecretEncryption } from './secret-encryption.ts';

// On the desktop nobody hands Qor a key, so it makes its own: in the keyring where one answers, else in a file. The
// place is chosen once. A second key made while the first cannot be reached would shut the user out of every secret.

/** What keeps other programs of the same machine from the key. The settings tell it to the user. */
export type SecretProtection = 'keyring' | 'file-permissions' | 'unavailable';

export interface DesktopSecretEncryption {
  readonly encryption: SecretEncryption;
  readonly protection: SecretProtection;
  /** Where the key lies as a file: a host without windows shares the home when it is given the same one. */
  readonly keyFile?: string;
}

export interface DesktopKeyOptions {
  /** Outside the home, so that a copy of the home alone opens nothing. */
  folder?: string;
  keyring?: Keyring;
}

const log = createLogger('desktop-key');

export const SECRET_KEY_FILE_NAME = 'secret.key';
const KEYRING_MARKER = 'secret-key-in-keyring';

export function secretKeyFolder(env: NodeJS.ProcessEnv = process.env): string {
  const configured = env.XDG_CONFIG_HOME;
  return join(configured && isAbsolute(configured) ? configured : join(homedir(), '.config'), 'qor');
}

export async function openDesktopSecretEncryption({
  folder = secretKeyFolder(),
  keyring = desktopKeyring(),
}: DesktopKeyOptions = {}): Promise<DesktopSecretEncryption> {
  try {
    await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
    const keyFile = join(folder, SECRET_KEY_FILE_NAME);
    if (existsSync(keyFile)) return fromFile(keyFile);
    // Two first starts at once must end with one key, also when the first waits for the password of the keyring.
    const openKey = () => openOrCreate(folder, keyFile, keyring);
    return await withFileLock(join(folder, 'secret-key.lock-anchor'), openKey, { retries: 150 });
  } catch (error) {
    log.error({ error }, 'The key for secrets could not be opened: none can be read or stored until a restart');
    return { encryption: createKeyEncryption(undefined), protection: 'unavailable' };
  }
}

async function openOrCreate(folder: string, keyFile: string, keyring: Keyring): Promise<DesktopSecretEncryption> {
  if (existsSync(keyFile)) return fromFile(keyFile);
  const marker = join(folder, KEYRING_MARKER);
  if (existsSync(marker)) {
    const key = await keyring.lookup();
    if (!key) throw new Error(`The keyring no longer holds the key. Remove ${marker} to begin with a new one`);
    return { encryption: createKeyEncryption(key), protection: 'keyring' };
  }
  const key = await firstKeyringKey(keyring);
  if (key) {
    writeUtf8FileAtomicSync(marker, '');
    return { encryption: createKeyEncryption(key), protection: 'keyring' };
  }
  await createKeyFile(keyFile);
  return fromFile(keyFile);
}

async function firstKeyringKey(keyring: Keyring) {
  try {
    return (await keyring.lookup()) ?? (await keyring.create());
  } catch {
    log.info('No keyring answers: the key for secrets lies in a file that only the user can read');
    return undefined;
  }
}

const fromFile = (keyFile: string): DesktopSecretEncryption => ({
  encryption: createNodeSecretEncryption(keyFile),
  protection: 'file-permissions',
  keyFile,
});

async function createKeyFile(path: string): Promise<void> {
  const temporary = `${path}.new`;
  await rm(temporary, { force: true }); // left by a start that ended here
  const key = randomBytes(SECRET_KEY_BYTES);
  try {
    await using file = await open(temporary, 'wx', OWNER_ONLY_FILE);
    await file.writeFile(key);
    await file.sync();
  } finally {
    key.fill(0);
  }
  await rename(temporary, path);
  syncParentDirectory(join(path, '..'));
}
