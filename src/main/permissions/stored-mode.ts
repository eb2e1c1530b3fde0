/*
 * Reads and saves the permission mode in the JSON document that also holds the user's rules. Both
 * ways go through readDocument, which yields an empty record for a file that is empty or not
 * trusted and throws for one that it can't understand. Saving merges the mode into what was read,
 * so the other fields survive.
 */
import { join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isPermissionMode, type PermissionMode } from '../../shared/permission-vocabulary.ts';
import { withFileLock } from '../files/file-lock.ts';
import { readTrustedConfigFile } from '../home/config-trust.ts';
import { CONFIG_TRUST_FILES } from '../home/config-trust-items.ts';
import { writeTrustedConfigFile } from '../home/config-trust-write.ts';
import { qorHome } from '../home/qor-home.ts';

// The mode that outlives the application stands in the file of the user's rules.

export const permissionsFilePath = (): string => join(qorHome(), CONFIG_TRUST_FILES.permissionRules);

/** Nothing in a file that the user has not looked at. Throws for one that can't be understood. */
export function readStoredMode(path: string = permissionsFilePath()): PermissionMode | undefined {
  // An absent or unknown mode gives undefined, which leaves the choice of a default to the caller.
  const { mode } = readDocument(path);
  return isPermissionMode(mode) ? mode : undefined;
}

export function storeMode(mode: PermissionMode, path: string = permissionsFilePath()): Promise<void> {
  // Reading happens inside the lock too; otherwise a rule saved between reading and writing would
  // be lost.
  return withFileLock(path, () => {
    // Order decides here: version and rules are defaults that the document overrides, while mode
    // and updatedAt override the document. If reading throws, nothing is written.
    const document = { version: 1, rules: [], ...readDocument(path), mode, updatedAt: new Date().toISOString() };
    writeTrustedConfigFile(path, 'save the permission mode', `${JSON.stringify(document, null, 2)}\n`);
  });
}

function readDocument(path: string): Record<string, unknown> {
  const file = readTrustedConfigFile(path);
  const text = file.status === 'trusted' ? file.bytes.toString('utf8') : '';
  if (text.trim() === '') return {};
  // Broken JSON comes back as undefined and so fails the same check as a list or a number.
  const document = parse(text);
  if (!isRecord(document))
    throw new CodedError('permission-rules-unreadable', 'the permission rules are not an object');
  if (document.version !== 1) {
    throw new CodedError(
      'permission-rules-unreadable',
      `the permission rules have the unsupported version ${JSON.stringify(document.version)}`,
    );
  }
  return document;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
