/*
 * Reads and updates the user's permission rules through the shared document functions and adds the
 * permission mode to them. Updates start from what the same reader returns, or from an empty
 * document with the default mode when there is none.
 */
import { join } from 'node:path';
import {
  DEFAULT_PERMISSION_MODE,
  isPermissionMode,
  type PermissionMode,
} from '../../../shared/permission-vocabulary.ts';
import { CONFIG_TRUST_FILES } from '../../home/trust/config-trust-items.ts';
import { qorHome } from '../../home/qor-home.ts';
import type { ApprovalAuthority } from '../contracts.ts';
import { readRulesDocument, type RulesDocument, updateRulesDocument } from './rules-document.ts';

/** The user's own rules, and the mode that outlives the application. */
export interface PermissionRulesFile extends RulesDocument {
  mode?: PermissionMode;
}

export const permissionsFilePath = (): string => join(qorHome(), CONFIG_TRUST_FILES.permissionRules);

export function readPermissionRulesFile(filePath: string): PermissionRulesFile | undefined {
  const read = readRulesDocument(filePath);
  if (!read) return undefined;
  const { document, rules, isTrusted } = read;
  // Taken out of the remaining fields so that an unknown mode, or one from a document that isn't
  // trusted, can't slip back in through the spread. Other extra fields are kept.
  const { mode, ...others } = document;
  return {
    ...others,
    version: 1,
    rules,
    ...(isTrusted && isPermissionMode(mode) && { mode }),
    updatedAt: typeof document.updatedAt === 'string' ? document.updatedAt : '',
  };
}

export const updatePermissionRulesFile = (
  filePath: string,
  change: (document: PermissionRulesFile) => void,
  authority?: ApprovalAuthority,
): Promise<PermissionRulesFile> =>
  updateRulesDocument({
    filePath,
    writer: 'save the permission rules',
    // The default mode applies only without a document; where the reader dropped the mode, it
    // stays absent.
    read: () =>
      readPermissionRulesFile(filePath) ?? { version: 1, rules: [], mode: DEFAULT_PERMISSION_MODE, updatedAt: '' },
    change,
    authority,
  });
