/*
 * Decides which content of a home may grant power, by comparing what is on the disk with the
 * digests recorded in the manifest. Booting loads or creates the manifest, settles writes that
 * were cut off, collects withdrawals, and only then looks for items that wait for the user. The
 * manifest and the set of running writes stay mutable and are shared with the code that writes
 * configuration, so its changes count in the next judgement without a new boot.
 */
import type { HomeTrustReason } from '../../../contract/types/permissions.ts';
import { collectConfigTrustDaclEvidence, type WithdrawalReason } from './config-trust-evidence.ts';
import {
  digestOf,
  readConfigContent,
  standsForNothing,
  type ConfigContent,
  type ContentResult,
} from './config-trust-content.ts';
import { listConfigTrustItems, type ConfigTrustItem } from './config-trust-items.ts';
import { loadConfigTrustManifest, saveConfigTrustManifest, type ConfigTrustManifest } from './config-trust-manifest.ts';
import type { QorHomeRefusal } from '../home-errors.ts';
import { qorHomeRefusalReason } from '../home-refusal.ts';
import { isQorHomeConfigurationAuthorityAbsent } from '../host-instance-lock.ts';

// What this process knows about the home's content that grants power.
export interface ConfigTrustState {
  readonly home: string;
  readonly unavailable?: QorHomeRefusal;
  manifest: ConfigTrustManifest;
  /**
   * Keyed like the manifest's entries. A withdrawal outranks a matching digest.
   */
  readonly withdrawn: ReadonlyMap<string, WithdrawalReason>;
  readonly evidenceClean: boolean;
  /**
   * Reflects the items found during the boot. Judging an item does not consult it.
   */
  pendingAtBoot: boolean;
  /** Keys whose announced write has not ended. */
  readonly writing: Set<string>;
}

/** Something that waits for the user. Without a digest it cannot be approved. */
export interface UntrustedItem {
  readonly item: ConfigTrustItem;
  readonly reason: HomeTrustReason;
  /**
   * Missing for blocked items, links and unreadable content, where there are no complete bytes to
   * take a digest of.
   */
  readonly digest?: string;
  readonly content?: ConfigContent;
}

export function bootConfigTrustState(home: string): ConfigTrustState {
  const unavailable = qorHomeRefusalReason(home);
  const writing = new Set<string>();
  if (unavailable) {
    // In a refused home nothing is listed, loaded or saved. The empty manifest exists in memory
    // only, and the boot counts as pending without looking at any item.
    const manifest: ConfigTrustManifest = { state: 'bootstrapped:false', entries: new Map() };
    return { home, unavailable, manifest, withdrawn: new Map(), evidenceClean: false, pendingAtBoot: true, writing };
  }
  const items = listConfigTrustItems(home);
  const loaded = loadConfigTrustManifest(home);
  // A string from the loader means that there is no usable manifest. Existing items then make the
  // new one 'bootstrapped:false', an empty home makes it 'fresh', and only an invalid predecessor
  // adds `oneByOne`.
  const manifest = typeof loaded === 'string' ? newManifest(items.length > 0, loaded === 'invalid') : loaded;
  const isChanged = settleInterruptedWrites(home, manifest, items) || typeof loaded === 'string';
  const { withdrawn, clean } = collectConfigTrustDaclEvidence(home, items);
  const state = { home, manifest, withdrawn, evidenceClean: clean, pendingAtBoot: false, writing };
  // Without the authority over the home the settled or new manifest stays in memory, so the record
  // on the disk is left to its holder.
  if (isChanged && !isQorHomeConfigurationAuthorityAbsent()) saveConfigTrustManifest(home, manifest);
  // Comes after settling, since an interrupted write of our own would otherwise be reported as
  // 'changed' or 'new'.
  state.pendingAtBoot = findUntrustedItems(state, items).length > 0;
  return state;
}

const newManifest = (hasItems: boolean, replacesInvalid: boolean): ConfigTrustManifest => ({
  state: hasItems ? 'bootstrapped:false' : 'fresh',
  ...(replacesInvalid && { oneByOne: true }),
  entries: new Map(),
});

/** A write that was announced and is on the disk was ours, even if the process ended before it could say so. */
function settleInterruptedWrites(
  home: string,
  { entries }: ConfigTrustManifest,
  items: readonly ConfigTrustItem[],
): boolean {
  const interrupted = [...entries].filter(([, { pendingWrite }]) => pendingWrite !== undefined);
  for (const [key, { current, pendingWrite }] of interrupted) {
    const item = items.find((candidate) => candidate.key === key && !candidate.blocked);
    const digest = item && digestOnDisk(home, item);
    // With current A and pendingWrite B, a disk that holds B yields B, and anything else, also a
    // missing or blocked item, yields A. A first write that never landed has no A, so its entry is
    // dropped.
    const trusted = digest === pendingWrite ? pendingWrite : current;
    if (trusted) entries.set(key, { current: trusted });
    else entries.delete(key);
  }
  return interrupted.length > 0;
}

export function digestOnDisk(home: string, item: Pick<ConfigTrustItem, 'kind' | 'name'>): string | undefined {
  const content = readOrUnreadable(home, item);
  return isContent(content) ? digestOfContent(item.kind, content) : undefined;
}

function readOrUnreadable(home: string, { kind, name }: Pick<ConfigTrustItem, 'kind' | 'name'>): ContentResult {
  try {
    // Names use '/' on every platform. A read that throws becomes an item that waits, so one bad
    // file cannot stop the boot.
    return readConfigContent(home, name.split('/'), kind);
  } catch {
    return { kind: 'unreadable' };
  }
}

const isContent = (result: ContentResult): result is ConfigContent => result.kind === 'file' || result.kind === 'tree';

export const digestOfContent = (kind: 'file' | 'entry', content: ConfigContent): string =>
  digestOf(kind, content.kind === 'tree' ? content.files : content.bytes);

export function findUntrustedItems(
  state: ConfigTrustState,
  items: readonly ConfigTrustItem[] = listConfigTrustItems(state.home),
): readonly UntrustedItem[] {
  return items.flatMap((item): UntrustedItem[] => {
    if (item.blocked) return [{ item, reason: item.blocked }];
    const content = readOrUnreadable(state.home, item);
    if (content.kind === 'absent') return [];
    if (!isContent(content)) return [{ item, reason: content.kind }];
    // Files without meaning need no review. Entries get no such exemption.
    if (content.kind === 'file' && item.kind === 'file' && standsForNothing(content.bytes)) return [];
    const digest = digestOfContent(item.kind, content);
    const reason = decideConfigTrust(state, item.key, digest, content.owners);
    return reason ? [{ item, reason, digest, content }] : [];
  });
}

/** Nothing when the content is trusted. */
export function decideConfigTrust(
  { unavailable, withdrawn, manifest, writing }: ConfigTrustState,
  key: string,
  digest: string,
  owners: ReadonlySet<bigint>,
): HomeTrustReason | undefined {
  // The first reason found wins, so a matching digest helps only after the home, the withdrawals
  // and the owners have raised nothing.
  if (unavailable) return unavailable === 'recovery' ? 'home-recovery' : 'home-refused';
  const withdrawal = withdrawn.get(key);
  if (withdrawal) return withdrawal;
  // `geteuid` does not exist on Windows, where the owner check is skipped here and the withdrawals
  // have to speak for it.
  const user = process.geteuid?.();
  if (user !== undefined && [...owners].some((owner) => owner !== BigInt(user))) return 'foreign-owner';
  const entry = manifest.entries.get(key);
  // During an announced write the disk may hold the old or the new bytes, and both count. Once the
  // key has left `writing`, only `current` does.
  if (digest === entry?.current || (writing.has(key) && digest === entry?.pendingWrite)) return undefined;
  return entry?.current ? 'changed' : 'new';
}
