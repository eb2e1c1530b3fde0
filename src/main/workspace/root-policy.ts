import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { t } from '../../i18n/translate.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { qorHome } from '../home/qor-home.ts';
import { admissionDeniedFilePattern } from '../shell-analysis/paths/file-admission.ts';
import { canonicalPathKey } from './canonical-path.ts';
import { isNetworkPath, isPlainPath } from './path-form.ts';

// Some folders are never opened for the agent, whoever asks; others only after the user has read what comes with them.
export type RootRefusal =
  | 'invalid-path'
  | 'network-target'
  | 'root-too-broad'
  | 'root-is-system-folder'
  | 'root-is-application-folder'
  | 'root-is-sensitive';

export type RootCheck =
  | { ok: true; canonicalPath: string; adjacencyWarnings: string[] }
  | { ok: false; reason: RootRefusal; adjacencyWarnings: string[] };

// In the form of path keys, without the letter of a drive.
const SYSTEM_FOLDERS = [
  ...['/etc', '/proc', '/sys', '/dev', '/boot', '/bin', '/sbin', '/lib', '/lib64', '/usr/bin', '/usr/sbin', '/usr/lib'],
  ...['/System', '/Library', '/Applications', '/private/etc'],
  ...['/windows', '/program files', '/program files (x86)', '/programdata'],
];
/** They hold the folders of everybody. */
const BROAD_FOLDERS = [
  ...['', '/', '/home', '/usr', '/var', '/opt', '/mnt', '/media', '/run', '/srv'],
  ...['/Users', '/Volumes', '/private', '/private/var', '/users'],
];

export function checkWorkspaceRootHardDeny(path: string): RootCheck {
  const refuse = (reason: RootRefusal): RootCheck => ({ ok: false, reason, adjacencyWarnings: [] });
  if (!isPlainPath(path)) return refuse('invalid-path');
  if (isNetworkPath(path)) return refuse('network-target');
  let key: string;
  try {
    key = canonicalPathKey(path);
  } catch {
    return refuse('invalid-path'); // it cannot be followed to its end
  }
  const place = key.replace(/^[a-z]:/, '');
  if (BROAD_FOLDERS.includes(place)) return refuse('root-too-broad');
  if (SYSTEM_FOLDERS.some((folder) => isPathWithin(folder, place))) return refuse('root-is-system-folder');
  const ownHome = canonicalPathKey(qorHome());
  if (isPathWithin(ownHome, key) && !isPathWithin(`${ownHome}/workspace`, key)) {
    return refuse('root-is-application-folder');
  }
  if (admissionDeniedFilePattern(key) !== null) return refuse('root-is-sensitive');

  const adjacencyWarnings: string[] = [];
  if (key === canonicalPathKey(homedir())) adjacencyWarnings.push(t('mainDialog.rootIsHomeWarning'));
  if (isPathWithin(key, ownHome)) adjacencyWarnings.push(t('mainDialog.rootHoldsApplicationWarning'));
  return { ok: true, canonicalPath: realPathOf(path), adjacencyWarnings };
}

/** Where nothing is yet, the path stays as it is written: looking for a folder there will say so. */
function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}
