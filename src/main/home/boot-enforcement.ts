/*
 * Settles at start what becomes of a home's configuration: refuse it, accept a finished folder, or
 * commit one from what lies at the root. A refused home ends the call with no text. A folder that
 * verifies needs only the root cleaned up; otherwise the legacy files are read, reduced and handed
 * to the platform's commit together with the manifest. Both successful paths put the resolved home
 * into committedHomes, after which the directory lookup no longer falls back to the root.
 */
import { resolve } from 'node:path';
import { committedHomes } from './configuration/configuration-directory.ts';
import { commitPosixConfigurationDirectory, RECOVERY_PREFIX } from './configuration/configuration-commit.ts';
import { verifyQorHomeConfiguration } from './configuration/configuration-verification.ts';
import { isQorHomeConfigurationRefused, setQorHomeConfigurationRefusedAtBoot } from './home-refusal.ts';
import { cleanupLegacyConfiguration } from './configuration/legacy-cleanup.ts';
import {
  hasCommittedConfigurationSibling,
  LEGACY_CONFIGURATION_NAMES,
  readLegacyConfiguration,
  safeLegacyConfigurationContents,
} from './configuration/legacy-configuration.ts';
import type { QorHomePrivacyResult } from './privacy-result.ts';
import { windowsHomeBackend } from './windows-backend.ts';

export interface ManifestFacts {
  readonly hadLegacyConfiguration: boolean;
  readonly hasCommittedSibling: boolean;
}

/**
 * Decides whether this process may use the home's configuration, and gives the home its configuration folder if it has
 * none. What is worth telling comes back as text.
 */
export function enforceQorHomePrivacy(
  home: string,
  privacy: QorHomePrivacyResult,
  initialManifest: (facts: ManifestFacts) => string,
): readonly string[] {
  if (privacy.enforcement === 'none' || isQorHomeConfigurationRefused(home)) {
    // A refusal recorded earlier keeps its own reason; 'permissions' is set only where there was
    // none.
    if (!isQorHomeConfigurationRefused(home)) setQorHomeConfigurationRefusedAtBoot(home, 'permissions');
    return [];
  }
  // With `true` an invalid marker is removed and the answer is false, so the home goes on to a
  // fresh commit below.
  if (verifyQorHomeConfiguration(home, true)) {
    const diagnostics = cleanupLegacyConfiguration(home);
    committedHomes.add(resolve(home));
    return diagnostics;
  }
  const legacy = readLegacyConfiguration(home);
  const contents = safeLegacyConfigurationContents(legacy.contents);
  const manifest = initialManifest({
    hadLegacyConfiguration: legacy.isPresent,
    hasCommittedSibling: hasCommittedConfigurationSibling(home),
  });
  const windows = windowsHomeBackend();
  const committed = windows
    ? windows.commitConfiguration(home, {
        names: LEGACY_CONFIGURATION_NAMES,
        contents: LEGACY_CONFIGURATION_NAMES.map((name) => contents.get(name) ?? ''),
        manifest,
      })
    : commitPosixConfigurationDirectory(home, contents, manifest);
  // Returning here leaves the root files where they are and the home out of committedHomes, so
  // nothing is lost while the user repairs the folder.
  if (committed.some((text) => text.startsWith(RECOVERY_PREFIX))) {
    setQorHomeConfigurationRefusedAtBoot(home, 'recovery');
    return [...legacy.diagnostics, ...committed];
  }
  const cleaned = windows ? [] : cleanupLegacyConfiguration(home); // there it belongs to the commit
  committedHomes.add(resolve(home));
  return [...legacy.diagnostics, ...committed, ...cleaned];
}
