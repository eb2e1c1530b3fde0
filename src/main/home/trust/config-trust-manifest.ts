import { dirname, join } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import { isCommittedWriteError, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { SHA256_HEX_PATTERN } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ManifestFacts } from '../boot-enforcement.ts';
import { configurationFilePath } from '../configuration/configuration-directory.ts';
import { guardConfigurationOwnerMutation, readProtectedConfigurationFile } from '../protected-read.ts';
import { QOR_HOME_TRUST_MANIFEST } from '../qor-home.ts';

// The digests of everything in the home that Qor wrote or the user approved.
export interface ConfigTrustEntry {
  current?: string;
  /** A write that was announced: it counts if it turns out to have happened. */
  pendingWrite?: string;
}

export interface ConfigTrustManifest {
  state: 'fresh' | 'bootstrapped:false' | 'bootstrapped:true';
  /** The manifest before this one was damaged: nothing is approved all at once. */
  oneByOne?: true;
  readonly entries: Map<string, ConfigTrustEntry>;
}

const log = createLogger('config-trust');
const STATES = ['fresh', 'bootstrapped:false', 'bootstrapped:true'] as const;

export const manifestPath = (home: string): string => configurationFilePath(join(home, QOR_HOME_TRUST_MANIFEST));

/** Nothing for whatever is not a manifest. */
export function parseConfigTrustManifest(text: string): ConfigTrustManifest | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.entries)) return undefined;
  const state = STATES.find((known) => known === value.state);
  if (!state || !(value.oneByOne === undefined || value.oneByOne === true)) return undefined;
  const entries = new Map<string, ConfigTrustEntry>();
  for (const [key, entry] of Object.entries(value.entries)) {
    if (!isRecord(entry)) return undefined;
    const { current, pendingWrite } = entry;
    if (!isDigestOrMissing(current) || !isDigestOrMissing(pendingWrite)) return undefined;
    if (current ?? pendingWrite)
      entries.set(key, { ...(current && { current }), ...(pendingWrite && { pendingWrite }) });
  }
  return { state, ...(value.oneByOne && { oneByOne: true as const }), entries };
}

const isDigestOrMissing = (value: unknown): value is string | undefined =>
  value === undefined || (typeof value === 'string' && SHA256_HEX_PATTERN.test(value));

function serializeConfigTrustManifest({ state, oneByOne, entries }: ConfigTrustManifest): string {
  const sorted = Object.fromEntries([...entries].toSorted(([a], [b]) => (a < b ? -1 : 1)));
  return `${JSON.stringify({ version: 1, state, ...(oneByOne && { oneByOne }), entries: sorted }, null, 2)}\n`;
}

/** A home that was in use before may hold content of its user; one whose configuration was moved aside is less clear. */
export function initialConfigTrustManifest({ hadLegacyConfiguration, hasCommittedSibling }: ManifestFacts): string {
  return serializeConfigTrustManifest({
    state: hadLegacyConfiguration || hasCommittedSibling ? 'bootstrapped:false' : 'fresh',
    ...(hasCommittedSibling && { oneByOne: true }),
    entries: new Map(),
  });
}

export function loadConfigTrustManifest(home: string): ConfigTrustManifest | 'missing' | 'invalid' {
  try {
    const bytes = readProtectedConfigurationFile(join(home, QOR_HOME_TRUST_MANIFEST));
    if (!bytes) return 'missing';
    const manifest = parseConfigTrustManifest(bytes.toString('utf8'));
    if (!manifest) log.warn('the record of trusted content is damaged and is made anew');
    return manifest ?? 'invalid';
  } catch (error) {
    log.warn({ err: error }, 'the record of trusted content cannot be read and is made anew');
    return 'invalid';
  }
}

export function saveConfigTrustManifest(home: string, manifest: ConfigTrustManifest): void {
  const path = manifestPath(home);
  const verify = guardConfigurationOwnerMutation(dirname(path));
  try {
    writeUtf8FileAtomicSync(path, serializeConfigTrustManifest(manifest));
  } catch (error) {
    if (!isCommittedWriteError(error)) throw error;
    log.warn({ err: error }, 'the record of trusted content may not survive a power failure');
  }
  verify();
}
