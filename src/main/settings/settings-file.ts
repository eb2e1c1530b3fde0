import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isCommittedWriteError, OWNER_ONLY_FILE, writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { FileLockReleaseError, withFileLock } from '../files/file-lock.ts';
import { qorHomeConfigurationDirectory } from '../home/configuration/configuration-directory.ts';
import { QorHomeConfigurationRefusedWriteError } from '../home/home-errors.ts';
import { isInRefusedQorHome, qorHomeRefusalReason } from '../home/home-refusal.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

// The settings service and the permission settings share one file. Nobody else writes it, and each of them reads,
// changes and writes it within one hold of its lock, so that neither loses the other's members.
const log = createLogger('settings-file');

export type SettingsDocument = Record<string, unknown>;

/** The file is there but cannot be understood. It is left as it is until it has been repaired. */
export class SettingsUnreadableError extends CodedError {
  readonly path: string;

  constructor(path: string, cause?: unknown) {
    super('settings-unreadable', 'The settings file cannot be read. It is left as it is until it is repaired.', {
      cause,
    });
    this.name = 'SettingsUnreadableError';
    this.path = path;
  }
}

export const settingsFilePath = (home: string = qorHome()): string =>
  join(qorHomeConfigurationDirectory(home), 'settings.json');

export const defaultSettingsPath = (): string => settingsFilePath();

// What the present or last holder of the lock wrote.
const written = new Map<string, string>();

/** For a change of the file; not re-entrant. Refused in a home whose configuration may not be written. */
export async function withSettingsFileLock<T>(path: string, work: () => T | Promise<T>): Promise<T> {
  const target = resolve(path);
  if (isInRefusedQorHome(target)) {
    const reason = qorHomeRefusalReason() ?? 'permissions';
    throw new QorHomeConfigurationRefusedWriteError(target, 'save the settings', reason);
  }
  try {
    return await withFileLock(target, () => {
      written.delete(target);
      return work();
    });
  } catch (error) {
    if (!(error instanceof FileLockReleaseError) || !holds(target, written.get(target))) throw error;
    log.warn({ err: error }, 'the lock of the settings was not released; what was written under it is in place');
    return error.result as T;
  }
}

/**
 * Nothing when there is no file, or an empty one: taking the lock creates it. JSON that is no object counts as an empty
 * document; whatever else cannot be understood throws `SettingsUnreadableError`.
 */
export function readSettingsDocument(path: string): SettingsDocument | undefined {
  try {
    const text = readText(path);
    if (text === undefined || text.trim() === '') return undefined;
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : {};
  } catch (error) {
    throw new SettingsUnreadableError(path, error);
  }
}

/** Call it under the lock. When it returns, the text is in place. */
export async function writeSettingsFile(path: string, text: string, mode: number = OWNER_ONLY_FILE): Promise<void> {
  const target = resolve(path);
  try {
    await writeUtf8FileAtomic(target, text, mode);
  } catch (error) {
    if (!isCommittedWriteError(error) || !holds(target, text)) throw error;
    log.warn({ err: error }, 'the settings are written, but may not survive a power failure');
  }
  written.set(target, text);
}

export const settingsText = (document: SettingsDocument): string => `${JSON.stringify(document, null, 2)}\n`;

function holds(path: string, text: string | undefined): boolean {
  try {
    return text === undefined || readText(path) === text;
  } catch {
    return false;
  }
}

// Strict: a letter that was replaced while reading would be lost with the next save.
function readText(path: string): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(readFileSync(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}
