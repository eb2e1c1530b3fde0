/*
 * Reads, writes and removes the small JSON file that remembers an accepted move of the service.
 * Reading tells three cases apart: a usable record, none at all, and one whose content is invalid.
 * Failures to read or remove are logged and swallowed, while a failed write reaches the caller.
 */
import { readFile, rm } from 'node:fs/promises';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { writeUtf8FileAtomic } from '../files/atomic-write.ts';
import { createLogger } from '../logging/logger.ts';
import { type OriginRules, validateServiceOrigin } from './service-origin.ts';

const log = createLogger('service-client');

/** The service has moved, and both ends said so: later starts go straight to its new place. */
export interface ServiceMoveRecord {
  version: 1;
  /** The origin that the application was built with when it followed. */
  buildBase: string;
  movedTo: string;
  acceptedAt: string;
}

/** Nothing when there is none that can be read. */
export async function readMoveRecord(
  path: string,
  rules: OriginRules,
): Promise<ServiceMoveRecord | 'invalid' | undefined> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    // No file is the normal case and stays silent. Other read errors are logged, but give the same
    // answer, not 'invalid'.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      log.warn('service move record cannot be read; ignored: %s', errorMessageOf(error));
    }
    return undefined;
  }
  try {
    const value: unknown = JSON.parse(text);
    if (isMoveRecord(value)) {
      // Both origins are validated again under the current rules, since the file may have been
      // edited or the rules may differ. A refused origin throws and ends in the catch below as
      // 'invalid'.
      const [buildBase, movedTo] = [value.buildBase, value.movedTo].map((base) => validateServiceOrigin(base, rules));
      return { ...value, buildBase: buildBase!, movedTo: movedTo! };
    }
    log.warn('service move record has the wrong shape; dropped');
  } catch {
    log.warn('service move record unreadable; dropped');
  }
  return 'invalid';
}

/**
 * Checks types alone: acceptedAt may be any string, and the origins are judged by the caller.
 */
const isMoveRecord = (value: unknown): value is ServiceMoveRecord =>
  isRecord(value) &&
  value.version === 1 &&
  [value.buildBase, value.movedTo, value.acceptedAt].every((text) => typeof text === 'string');

export async function removeMoveRecord(path: string): Promise<void> {
  try {
    // With force, a file that is already gone is no error.
    await rm(path, { force: true });
  } catch (error) {
    log.warn('service move record could not be removed: %s', errorMessageOf(error));
  }
}

export const writeMoveRecord = (path: string, record: ServiceMoveRecord): Promise<void> =>
  writeUtf8FileAtomic(path, `${JSON.stringify(record, null, 2)}\n`);
