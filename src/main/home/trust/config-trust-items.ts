import { lstatSync, readdirSync, realpathSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';

// What in the home grants power, and therefore counts only when Qor wrote it or the user approved it. Each item has one
// key however its path is spelt.

/** Single files, by their paths in the home. Readers and writers take the names from here. */
export const CONFIG_TRUST_FILES = {
  permissionRules: 'permissions.json',
  userApprovals: 'permissions/approvals.json',
  egressGrants: 'permissions/grants.json',
  verdictCache: 'permissions/verdict-cache.jsonl',
  skillApprovals: 'permissions/skill-approvals.json',
  pluginRegistry: 'plugins/registry.json',
  pluginHookTrust: 'plugins/.cache/plugin-contribution-trust/hooks.json',
  pluginMcpTrust: 'plugins/.cache/plugin-contribution-trust/mcp-servers.json',
  mcpServers: 'mcp/servers.json',
  mcpServersBackup: 'mcp/servers.json.bak',
  mcpPolicy: 'governance/mcp-policy.json',
  mcpInstalls: 'packages/mcp-installs.json',
  packageLedger: 'packages/ledger.json',
} as const;

/** Folders whose children, a file or a whole folder each, are trusted as one. */
const CONFIG_TRUST_ENTRY_FOLDERS = ['agents', 'skills'] as const;

export type ConfigTrustPlace =
  | { readonly kind: 'file' | 'entry'; readonly key: string; readonly segments: readonly string[] }
  | {
      readonly kind: 'inside';
      readonly key: string;
      readonly segments: readonly string[];
      readonly entry: string;
      readonly inner: string;
    };

export interface ConfigTrustItem {
  readonly kind: 'file' | 'entry';
  readonly key: string;
  /** As it is on the disk, with "/" between the parts. */
  readonly name: string;
  readonly path: string;
  readonly blocked?: 'link' | 'unreadable';
}

const IGNORES_CASE = process.platform !== 'linux';

/** Names that denote the same file are equal afterwards. */
export function normalizeKeySegment(segment: string, platform: string = process.platform): string {
  if (platform === 'linux') return segment;
  const folded = segment.normalize('NFC').toLowerCase();
  return platform === 'win32' ? folded.replace(/[. ]+$/, '') : folded;
}

export const isSameInnerPath = (a: string, b: string): boolean =>
  a === b || (IGNORES_CASE && normalizedKey(a.split('/')) === normalizedKey(b.split('/')));

const normalizedKey = (segments: readonly string[]): string =>
  segments.map((segment) => normalizeKeySegment(segment)).join('/');

const fixedKeys: ReadonlySet<string> = new Set(
  Object.values(CONFIG_TRUST_FILES).map((name) => normalizedKey(name.split('/'))),
);
const entryFolders: ReadonlySet<string> = new Set(CONFIG_TRUST_ENTRY_FOLDERS);

const isVisible = (name: string | undefined): boolean => name !== undefined && name !== '' && !name.startsWith('.');

/** Nothing for what needs no trust. */
export function classifyConfigPath(home: string, path: string): ConfigTrustPlace | undefined {
  const segments = segmentsInHome(home, path);
  if (!segments || segments.length === 0) return undefined;
  const parts = segments.map((segment) => normalizeKeySegment(segment));
  const key = parts.join('/');
  if (fixedKeys.has(key)) return { kind: 'file', key, segments };
  if (entryFolders.has(parts[0]!) && isVisible(parts[1])) {
    const entryKey = `${parts[0]}/${parts[1]}`;
    if (parts.length === 2) return { kind: 'entry', key: entryKey, segments };
    const entry = join(home, segments[0]!, segments[1]!);
    return { kind: 'inside', key: entryKey, segments, entry, inner: segments.slice(2).join('/') };
  }
  return isListedFile(parts) ? { kind: 'file', key, segments } : undefined;
}

function isListedFile(parts: readonly string[]): boolean {
  const [first, second, third, fourth] = parts;
  if (first === 'permissions' && second === 'project-rules') return parts.length === 3 && isVisible(third);
  if (first === 'plugins' && second === '.cache') {
    return parts.length === 4 && isVisible(third) && fourth === 'install-receipt.json';
  }
  if (first !== 'marketplaces' || !isVisible(second)) return false;
  if (third === 'state.json') return parts.length === 3;
  return third === 'snapshots' && parts.length === 4 && isVisible(fourth);
}

// The home may be reached through a link, and a path may lead out of a folder and back: neither may skip the check.
function segmentsInHome(home: string, path: string): readonly string[] | undefined {
  const absolute = resolve(path);
  const fold = (text: string) => (IGNORES_CASE ? text.toLowerCase() : text);
  const root = [resolve(home), realHome(home)].find((folder) => isPathWithin(fold(folder), fold(absolute)));
  return root === undefined ? undefined : absolute.slice(root.length).split(sep).filter(Boolean);
}

function realHome(home: string): string {
  try {
    return realpathSync(home);
  } catch {
    return resolve(home); // it is not there yet
  }
}

/** Every item that is there now. */
export function listConfigTrustItems(home: string): readonly ConfigTrustItem[] {
  const found: ConfigTrustItem[] = [];
  const add = (kind: ConfigTrustItem['kind'], name: string, blocked?: ConfigTrustItem['blocked']) => {
    const path = join(home, name);
    if (!lstatSync(path, { throwIfNoEntry: false })) return;
    found.push({ kind, key: normalizedKey(name.split('/')), name, path, ...(blocked && { blocked }) });
  };
  /** The visible children of a folder. A link in its place could show anything: it becomes an item by itself. */
  const childrenOf = (folder: string): readonly string[] => {
    const status = lstatSync(join(home, folder), { throwIfNoEntry: false });
    if (status?.isSymbolicLink()) add('file', folder, 'link');
    if (!status?.isDirectory()) return [];
    return readdirSync(join(home, folder))
      .filter((name) => isVisible(name))
      .toSorted()
      .map((name) => `${folder}/${name}`);
  };

  for (const name of Object.values(CONFIG_TRUST_FILES)) add('file', name);
  for (const name of childrenOf('permissions/project-rules')) add('file', name);
  for (const folder of childrenOf('plugins/.cache')) add('file', `${folder}/install-receipt.json`);
  for (const folder of childrenOf('marketplaces')) {
    add('file', `${folder}/state.json`);
    for (const name of childrenOf(`${folder}/snapshots`)) add('file', name);
  }
  for (const folder of CONFIG_TRUST_ENTRY_FOLDERS) for (const name of childrenOf(folder)) add('entry', name);
  return blockCollisions(found);
}

function blockCollisions(items: readonly ConfigTrustItem[]): readonly ConfigTrustItem[] {
  const counts = new Map<string, number>();
  for (const { key } of items) counts.set(key, (counts.get(key) ?? 0) + 1);
  return items.map((item) => (counts.get(item.key)! > 1 && !item.blocked ? { ...item, blocked: 'unreadable' } : item));
}
