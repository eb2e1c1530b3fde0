import { randomUUID } from 'node:crypto';
import { lstatSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { HomeTrustReason, HomeTrustReview, HomeTrustRow } from '../../../contract/types/permissions.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { sameFileIdentity } from '../../files/file-identity.ts';
import { announceConfigTrustChange, configTrustState } from './config-trust.ts';
import { saveConfigTrustManifest, type ConfigTrustManifest } from './config-trust-manifest.ts';
import { findUntrustedItems, type ConfigTrustState } from './config-trust-state.ts';
import { summarizeConfigTrustItem, type Scrub } from './config-trust-summary.ts';
import { forgetTrustedConfigItem } from './config-trust-write.ts';
import { isQorHomeConfigurationRefused, qorHomeRefusalReason } from '../home-refusal.ts';
import { isQorHomeConfigurationAuthorityAbsent } from '../host-instance-lock.ts';
import { PinnedFolder } from '../pinned-folder.ts';
import { QOR_HOME_CONFIGURATION_DIRECTORY } from '../qor-home.ts';
import { windowsHomeBackend } from '../windows-backend.ts';

// The user looks at a list of what waits, and approves what that list showed: content that changed since stays out.
export class ConfigTrustReviewError extends CodedError {
  declare readonly code: 'unavailable' | 'stale' | 'not-offered' | 'not-approvable';

  constructor(code: ConfigTrustReviewError['code'], message: string) {
    super(code, message);
    this.name = 'ConfigTrustReviewError';
  }
}

interface ListedItem {
  readonly row: HomeTrustRow;
  readonly manifestKey: string;
}

interface Snapshot {
  readonly id: string;
  readonly state: ConfigTrustState;
  /** By the key that the user sees. */
  readonly rows: ReadonlyMap<string, ListedItem>;
  readonly approveAllOffered: boolean;
}

const STALE = 'The review changed. Reopen it and try again.';

let snapshot: Snapshot | undefined;

/** Nothing before the start has looked at the home. */
export function listConfigTrustReview(scrub?: Scrub): HomeTrustReview | undefined {
  const state = configTrustState();
  if (!state) return undefined;
  const { unavailable, manifest, evidenceClean, pendingAtBoot } = state;
  const listed = unavailable ? [] : buildConfigTrustReviewRows(state, scrub);
  const isCleanOldHome = manifest.state === 'bootstrapped:false' && !manifest.oneByOne && evidenceClean;
  const approveAllOffered = !unavailable && listed.length > 0 && isCleanOldHome;
  const id = randomUUID();
  snapshot = { id, state, rows: new Map(listed.map((item) => [item.row.key, item])), approveAllOffered };
  return {
    snapshotId: id,
    ...(unavailable ? { unavailable } : { state: manifest.state }),
    ...(unavailable === 'recovery' && { configurationFolder: join(state.home, QOR_HOME_CONFIGURATION_DIRECTORY) }),
    rows: listed.map(({ row }) => row),
    approveAllOffered,
    pendingAtBoot,
  };
}

const NOT_APPROVABLE: ReadonlySet<HomeTrustReason> = new Set([
  'link',
  'unreadable',
  'foreign-owner',
  'foreign-access',
  'home-refused',
  'home-recovery',
]);

function buildConfigTrustReviewRows(state: ConfigTrustState, scrub: Scrub | undefined): readonly ListedItem[] {
  return findUntrustedItems(state).map(({ item, reason, digest, content }) => {
    const summary = content && summarizeConfigTrustItem(item, content, scrub);
    const row = {
      key: item.name,
      path: item.path,
      kind: item.kind,
      ...(digest && { hash: digest }),
      reason,
      approvable: !NOT_APPROVABLE.has(reason),
      ...(summary && { summary }),
    };
    return { row, manifestKey: item.key };
  });
}

/** Without keys: everything that the review showed, where that was offered. Answers how many were approved. */
export function approveConfigTrustReview(snapshotId: string, keys?: readonly string[]): number {
  const { state, rows, approveAllOffered } = currentSnapshot(snapshotId);
  if (!keys && !approveAllOffered) throw new ConfigTrustReviewError('not-offered', 'Approve the items one by one.');
  const selected = new Map([...(keys ?? rows.keys())].map((key) => [key, rowOf(rows, key)]));
  const approved = [...selected.values()].map(({ manifestKey, row }) => {
    if (row.approvable && row.hash) return [manifestKey, { current: row.hash }] as const;
    throw new ConfigTrustReviewError('not-approvable', `${row.path} cannot be approved; remove it instead.`);
  });
  const manifest: ConfigTrustManifest = {
    ...state.manifest,
    ...(!keys && { state: 'bootstrapped:true' }),
    entries: new Map([...state.manifest.entries, ...approved]),
  };
  saveConfigTrustManifest(state.home, manifest);
  state.manifest = manifest;
  snapshot = undefined;
  announceConfigTrustChange();
  return approved.length;
}

export function removeConfigTrustReviewItem(snapshotId: string, key: string): void {
  const { path } = rowOf(currentSnapshot(snapshotId).rows, key).row;
  removeConfigTrustItemNoFollow(path);
  forgetTrustedConfigItem(path);
  announceConfigTrustChange();
}

function currentSnapshot(id: string): Snapshot {
  const state = configTrustState();
  if (!state || state.unavailable || isQorHomeConfigurationRefused(state.home)) {
    const isHalfSetUp = state && (state.unavailable ?? qorHomeRefusalReason(state.home)) === 'recovery';
    throw new ConfigTrustReviewError(
      'unavailable',
      isHalfSetUp
        ? "Qor's configuration folder is incomplete. Move it aside and restart Qor first."
        : 'Fix the Qor folder permissions first, then restart Qor.',
    );
  }
  if (snapshot?.id !== id || snapshot.state !== state) throw new ConfigTrustReviewError('stale', STALE);
  if (isQorHomeConfigurationAuthorityAbsent()) throw new CodedError('host-already-running');
  return snapshot;
}

function rowOf(rows: Snapshot['rows'], key: string): ListedItem {
  const listed = rows.get(key);
  if (!listed) throw new ConfigTrustReviewError('stale', STALE);
  return listed;
}

/** Deletes an item and all that is in it, and never what a link in it leads to. */
export function removeConfigTrustItemNoFollow(path: string): void {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  if (!status) return;
  const windows = windowsHomeBackend();
  if (windows) return windows.removeItem(dirname(path), [basename(path)]);
  if (!status.isDirectory()) return unlinkSync(path);
  {
    using folder = new PinnedFolder(path);
    const assertUnchanged = () => {
      const named = lstatSync(path, { bigint: true, throwIfNoEntry: false });
      if (!named || !sameFileIdentity(named, status)) throw new Error(`${path} changed while it was opened`);
    };
    if (!sameFileIdentity(folder.status(), status)) throw new Error(`${path} changed while it was opened`);
    for (const name of readdirSync(folder.pathOf('.'))) {
      assertUnchanged();
      removeConfigTrustItemNoFollow(folder.pathOf(name));
    }
    assertUnchanged();
  }
  rmdirSync(path);
}
