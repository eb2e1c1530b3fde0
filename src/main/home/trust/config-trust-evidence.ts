import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createLogger } from '../../logging/logger.ts';
import type { ConfigTrustItem } from './config-trust-items.ts';
import { windowsHomeBackend, type WindowsPathFacts } from '../windows-backend.ts';

// On Windows anybody who may write to a file can change it between two looks at it, so the access lists count too. They
// are read once, at the start. This has not run on Windows yet: its tests use facts written by hand.
export type WithdrawalReason = 'foreign-owner' | 'foreign-access';

export interface ConfigTrustEvidence {
  readonly withdrawn: ReadonlyMap<string, WithdrawalReason>;
  /** Nothing was missing or foreign. */
  readonly clean: boolean;
}

const SYSTEM_ACCOUNTS = ['S-1-5-18', 'S-1-5-32-544'];
const ALLOW = 0;
const DENY = 1;

const log = createLogger('config-trust');

export function collectConfigTrustDaclEvidence(home: string, items: readonly ConfigTrustItem[]): ConfigTrustEvidence {
  const windows = windowsHomeBackend();
  if (!windows || items.length === 0) return { withdrawn: new Map(), clean: true };
  const keysOf = new Map<string, Set<string>>();
  for (const item of items) {
    for (const path of pathsOf(home, item)) keysOf.set(path, (keysOf.get(path) ?? new Set()).add(item.key));
  }
  const withdrawn = new Map<string, WithdrawalReason>();
  let clean = true;
  try {
    const paths = [...keysOf.keys()];
    const answers = windows.readAccessFacts(paths);
    for (const [index, path] of paths.entries()) {
      const verdict = judge(answers[index]);
      if (verdict !== 'own') clean = false;
      if (verdict === 'own' || verdict === 'unknown') continue;
      for (const key of keysOf.get(path)!) if (!withdrawn.has(key)) withdrawn.set(key, verdict);
    }
    return { withdrawn, clean };
  } catch (error) {
    log.warn({ err: error }, 'the access lists of the home could not be read');
    return { withdrawn: new Map(), clean: false };
  }
}

function* pathsOf(home: string, { kind, path }: ConfigTrustItem): Iterable<string> {
  yield path;
  for (let folder = dirname(path); folder.length > home.length; folder = dirname(folder)) yield folder;
  if (kind === 'entry') yield* contentsOf(path);
}

function* contentsOf(folder: string): Iterable<string> {
  try {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      yield path;
      if (entry.isDirectory()) yield* contentsOf(path);
    }
  } catch {
    // A single file, or a folder that its review reports as unreadable.
  }
}

function judge(facts: WindowsPathFacts | undefined): 'own' | 'unknown' | WithdrawalReason {
  if (!facts?.exists || !facts.dacl || !facts.currentUserSid) return 'unknown';
  const accepted = new Set([facts.currentUserSid, ...SYSTEM_ACCOUNTS]);
  if (!accepted.has(facts.dacl.owner)) return 'foreign-owner';
  const isOwn = ({ type, sid }: { type: number; sid: string | null }) =>
    type === DENY ? sid !== null : type === ALLOW && sid !== null && accepted.has(sid);
  return !facts.dacl.nullDacl && facts.dacl.aces.every(isOwn) ? 'own' : 'foreign-access';
}
