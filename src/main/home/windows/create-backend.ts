/*
 * Builds the backend by binding the given tools to the judging and request functions. Questions
 * about paths go through pinPaths or readDacls and are judged here in TypeScript, while changes to
 * the home go out as PowerShell requests. The backend keeps no state of its own; what is
 * remembered about configurations lives in the configuration module.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { WindowsHomeBackend } from '../windows-backend.ts';
import { isFreeOfLinks, isProtectedOwnerOnly, isWindowsHomeRootSafe, windowsObjectKey } from './access-rules.ts';
import { verifyWindowsConfiguration, verifyWindowsConfigurationDirectory } from './configuration-boundary.ts';
import type { WindowsTools } from './directory-dacls.ts';
import { ensureWindowsHomePrivate } from './home-privacy.ts';
import { openPinnedWindowsHandles } from './pinned-handles.ts';
import {
  acknowledgeHomeBoundaryRepair,
  configurationCleanupRequest,
  configurationCommitRequest,
  createVerificationRequest,
  removeWindowsItemNoFollow,
} from './requests.ts';

/** Everything that the home asks of Windows, over the two programs that know it. Never run on Windows yet. */
export function createWindowsHomeBackend(tools: WindowsTools): WindowsHomeBackend {
  const one = (path: string) => tools.readDacls([path])[0];
  return {
    // The output is dropped, so failure can only show as a throw from the call.
    createHome: (home) => void tools.runPowerShell(createVerificationRequest(home)),
    ensurePrivate: (home) => ensureWindowsHomePrivate(tools, home),
    isRootSafe(home) {
      const facts = one(home);
      // Other accounts may still hold read-only rights on the home itself; isOwnerOnlyFolder
      // accepts no other grant.
      return facts !== undefined && isFreeOfLinks(facts) && isWindowsHomeRootSafe(facts);
    },
    isOwnerOnlyFolder(path) {
      const facts = one(path);
      // Existence is asked separately because isFreeOfLinks also accepts a path that is definitely
      // missing.
      return !!facts?.exists && !!facts.directory && isFreeOfLinks(facts) && isProtectedOwnerOnly(facts);
    },

    configurationDirectory: (home, directory) => verifyWindowsConfigurationDirectory(tools, home, directory),
    verifyConfiguration: (home, check) => verifyWindowsConfiguration(tools, home, check),
    commitConfiguration: (home, commit) => diagnosticsOf(tools.runPowerShell(configurationCommitRequest(home, commit))),
    cleanupConfiguration(home, names) {
      try {
        return diagnosticsOf(tools.runPowerShell(configurationCleanupRequest(home, names)));
      } catch (error) {
        // A failed cleanup becomes a diagnostic line, whereas a failed commit above throws to the
        // caller.
        return [`Legacy configuration cleanup failed at ${home}: ${errorMessageOf(error)}`];
      }
    },
    // runPowerShell is handed over detached from tools, so it must work without its this.
    acknowledgeRepair: (home, folder) => acknowledgeHomeBoundaryRepair(tools.runPowerShell, home, folder),
    removeItem: (anchor, segments) => removeWindowsItemNoFollow(tools.runPowerShell, anchor, segments),

    // The access judgements below need facts with a list and the current user, and answer false
    // without them.
    readFacts: (paths) => tools.pinPaths(paths),
    readAccessFacts: (paths) => tools.readDacls(paths),
    openPinned: openPinnedWindowsHandles,
    isFreeOfLinks,
    isSafeRoot: isWindowsHomeRootSafe,
    isProtectedOwnerOnly,
    objectKey: windowsObjectKey,
  };
}

function diagnosticsOf(text: string): readonly string[] {
  const value: unknown = JSON.parse(text);
  // An empty list is valid and means nothing to report; a single entry that is not text rejects
  // the whole answer.
  if (Array.isArray(value) && value.every((line) => typeof line === 'string')) return value;
  throw new Error('Configuration cleanup returned invalid diagnostics');
}
