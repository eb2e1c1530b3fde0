/*
 * Brings the home into a known state before services use it, and returns what happened for others
 * to tell. The order carries the meaning: the lock first, then privacy, then trust in the
 * configuration, and only then the seeding of documents, which works through that trust. A
 * configuration folder that fails verification does not end the start by itself: the failure is
 * published, the home is marked as refused for this process, and the start goes on if the folder
 * can still be found.
 */
import { relative } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import { enforceQorHomePrivacy } from './boot-enforcement.ts';
import { configTrust } from './trust/config-trust-boot.ts';
import type { ConfigTrustBoot } from './trust/config-trust.ts';
import { qorHomeConfigurationDirectory } from './configuration/configuration-directory.ts';
import { QorHomeBoundaryError } from './home-errors.ts';
import { qorHomeBoundaryFailure, setQorHomePrivacyAtBoot } from './home-privacy.ts';
import { setQorHomeConfigurationRefusedAtBoot } from './home-refusal.ts';
import { acquireHostInstanceLock } from './host-instance-lock.ts';
import { createQorHomeIfAbsent, ensureQorHomePrivate } from './posix-privacy.ts';
import type { QorHomePrivacyResult } from './privacy-result.ts';
import { qorHome } from './qor-home.ts';
import { seedQorHomeDocs } from './documents/seed-home-docs.ts';
import { listHomeDocUpgradeMarkers } from './documents/upgrade-markers.ts';

// What must be true of the home before the first service reads a file in it. Both kinds of host call this first.
const log = createLogger('home');

export interface HomeOutcome {
  readonly privacy: QorHomePrivacyResult;
  readonly diagnostics: readonly string[];
  readonly trust: ConfigTrustBoot;
  readonly upgradeMarkers: readonly { readonly markerPath: string }[];
}

/** Throws "host-already-running" when another host owns the home; nothing in it is touched then. */
export async function runHomePreconditions(): Promise<HomeOutcome> {
  const home = qorHome();
  createQorHomeIfAbsent(home);
  // A second host fails here, before the steps that repair, judge or seed the home.
  await acquireHostInstanceLock();
  const { privacy, diagnostics } = settlePrivacy(home);
  for (const text of diagnostics) log.warn('boot: %s', text);
  // Has to come before the seeding, which is handed the same `configTrust`.
  const trust = configTrust.initialize(home);
  seedQorHomeDocs(configTrust, home);
  // `/h/docs/x` in the home `/h` becomes `docs/x`, so the outcome holds these paths without the
  // place of the home.
  const upgradeMarkers = listHomeDocUpgradeMarkers(home).map(({ markerPath }) => ({
    markerPath: relative(home, markerPath),
  }));
  return { privacy, diagnostics, trust, upgradeMarkers };
}

function settlePrivacy(home: string): Pick<HomeOutcome, 'privacy' | 'diagnostics'> {
  const privacy = ensureQorHomePrivate(home);
  // Published before the enforcement, so that a result is on record whichever way that ends; a
  // boundary error replaces it below.
  setQorHomePrivacyAtBoot(privacy);
  // A home that could not be made private does not stop the start here: its reason leads the
  // diagnostics, ahead of those from the enforcement.
  const own = privacy.enforcement === 'none' ? [privacy.reason] : [];
  try {
    const enforced = enforceQorHomePrivacy(home, privacy, configTrust.initialManifest);
    return { privacy, diagnostics: [...own, ...enforced] };
  } catch (error) {
    // Only a boundary error can be turned into a refused home. Everything else ends the start.
    if (!(error instanceof QorHomeBoundaryError)) throw error;
    const failure = qorHomeBoundaryFailure(home, error);
    // Both records are needed: this one explains the failure to those who ask about privacy, the
    // next one marks the home as refused until a restart.
    setQorHomePrivacyAtBoot(failure);
    setQorHomeConfigurationRefusedAtBoot(home, 'recovery');
    // If this throws, the error leaves through the catch block and the start ends before trust and
    // seeding.
    assertSettingsAreFound(home, error.path);
    // The first result and its diagnostics are dropped: only the boundary failure is reported.
    return { privacy: failure, diagnostics: [failure.reason] };
  }
}

// With its settings the application can still start and show what has to be repaired; without them only this text can.
function assertSettingsAreFound(home: string, path: string): void {
  try {
    qorHomeConfigurationDirectory(home);
  } catch (cause) {
    const text = `Qor cannot use ${path}: ${errorMessageOf(cause)}. Move it out of ${home} and restart Qor.`;
    throw new QorHomeBoundaryError(path, text, { cause });
  }
}
