import { realpathSync, statSync } from 'node:fs';
import { fileIdentityKey } from '../files/file-identity.ts';

/** A folder as it is: another one that takes its name later is another folder. */
export interface FolderIdentity {
  readonly realPath: string;
  readonly file: string;
}

/** Nothing when there is no such folder. */
export function folderIdentityOf(folder: string): FolderIdentity | undefined {
  try {
    return { realPath: realpathSync(folder), file: fileIdentityKey(statSync(folder, { bigint: true })) };
  } catch {
    return undefined;
  }
}

export const isSameFolder = (a: FolderIdentity | undefined, b: FolderIdentity | undefined): boolean =>
  a !== undefined && a.realPath === b?.realPath && a.file === b.file;
