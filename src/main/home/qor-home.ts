import { homedir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';

// Everything that Qor keeps for its user lies in one folder: where it is, and the names that several modules share.

export const QOR_HOME_CONFIGURATION_DIRECTORY = 'config';
export const QOR_HOME_RUNTIME_DIRECTORY = 'runtime';
// What only the user may open, besides the home itself.
export const QOR_HOME_PROTECTED_DIRECTORIES = [QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_RUNTIME_DIRECTORY] as const;

// Written last when the configuration folder is set up: without it the folder is unfinished.
export const QOR_HOME_CONFIGURATION_MARKER = '.qor-config-committed';
export const QOR_HOME_CONFIGURATION_MARKER_CONTENT = 'qor configuration 1\n';
export const QOR_HOME_CONFIGURATION_SOURCES = '.qor-config-sources.json';
export const QOR_HOME_TRUST_MANIFEST = '.qor-trust-manifest.json';

export const QOR_RUNTIME_LAYOUT = {
  uv: 'uv',
  pythonEnvs: 'python-envs',
  venv: 'venv',
  python: 'python',
} as const;

export const AGENTS_DOC_NAME = 'AGENTS.md';
export const AGENTS_CUSTOM_DOC_NAME = 'AGENTS.custom.md';
export const AGENTS_MERGED_DOC_NAME = 'AGENTS.merged.md';

export const defaultQorHome = (): string => join(homedir(), '.qor');

export function qorHome(): string {
  const named = process.env.QOR_HOME;
  if (!named) return defaultQorHome();
  // Children and this process, after it has changed its working folder, must still mean the same place.
  if (!isAbsolute(named)) process.env.QOR_HOME = resolve(named);
  return resolve(process.env.QOR_HOME!);
}
