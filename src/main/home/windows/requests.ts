/*
 * Pairs fixed PowerShell scripts with request objects. Values reach a script as fields of $request
 * and are never pasted into its text, so a quote in a path cannot change what runs. Most functions
 * only build the command for the caller to run; removing an item and acknowledging a repair run it
 * at once and drop the output. The protection script pins the first path as the home and checks
 * the later ones against it; after one failure the remaining paths are answered with an error and
 * left untouched.
 */
import { join, resolve } from 'node:path';
import { QOR_HOME_CONFIGURATION_DIRECTORY, QOR_HOME_PROTECTED_DIRECTORIES } from '../qor-home.ts';
import type { ConfigurationCommit } from '../windows-backend.ts';
import { READ_ONLY_RIGHTS } from './access-rules.ts';
import { powerShellCommand, type PowerShellCommand, type RunPowerShell } from './power-shell.ts';

// Every change that the home asks of Windows, as a script over the operations of `HomeDirectoryDacl`. Never run on
// Windows yet.

const PROTECT = `
$refused = $false
$pinned = $null
$answers = @(foreach ($path in $request.paths) {
  if ($refused) { @{ path = $path; error = 'An enclosing directory was refused' }; continue }
  $answer = @{ path = $path }
  try {
    if ($null -eq $pinned) {
      $pinned = [HomeDirectoryDacl]::OpenHome($path, $user, $true)
      if ($request.repairRoot -and [HomeDirectoryDacl]::RepairInheritedRoot($pinned, $user, $elevated, $request.readOnlyRights)) {
        $answer.repaired = $true
        $answer.skippedLinks = 0
      }
      $dacl = [HomeDirectoryDacl]::Read($pinned)
      $refused = -not [HomeDirectoryDacl]::RootSafe($dacl, $user, $elevated, $request.readOnlyRights)
      $answer.workspaceState = if ($refused) { 'skipped' } else { [HomeDirectoryDacl]::ReinheritWorkspace($pinned, $user) }
    } else {
      if (-not [HomeDirectoryDacl]::ParentMatches($pinned, $path, $user)) { throw 'Directory is outside the pinned home' }
      $leaf = Split-Path -Leaf $path
      if (-not $elevated -and $path -eq $request.claimableRuntimeRoot) {
        try { [HomeDirectoryDacl]::ClaimRuntimeRoot($pinned, $leaf, $user) }
        catch { throw ('Runtime ownership claim failed: ' + $_.Exception.GetBaseException().Message) }
      }
      $skipped = [HomeDirectoryDacl]::Repair($pinned, $leaf, $user, $elevated, $request.paths[0])
      if ($skipped -ge 0) { $answer.repaired = $true; $answer.skippedLinks = $skipped }
      $folder = [HomeDirectoryDacl]::OpenRelative($pinned, $leaf, $user)
      if ($null -eq $folder) { throw 'Directory does not exist' }
      $folder.Dispose()
      $answer.cleanupWarnings = @([HomeDirectoryDacl]::CleanupWarnings)
    }
    $answer
  } catch {
    $refused = $true
    $message = $_.Exception.GetBaseException().Message
    $category = 'directory-failed'
    if ($message -like '*owned by another account*') { $category = 'invalid-owner-grant' }
    if ($message -like '*Runtime ownership claim failed*') { $category = 'owner-claim-failed' }
    if ($message -like '*link or junction*') { $category = 'reparse-point' }
    @{ path = $path; category = $category; error = ('Directory "' + $path + '": ' + $message) }
  }
})
if ($null -ne $pinned) { $pinned.Dispose() }
ConvertTo-Json -Compress -Depth 4 -InputObject $answers
`;

/** Closes the home, which comes first, and its protected folders. */
export const windowsDirectoryProtectionRequest = (
  paths: readonly string[],
  claimableRuntimeRoot?: string,
  repairRoot = false,
): PowerShellCommand =>
  powerShellCommand(
    PROTECT,
    { paths, claimableRuntimeRoot, readOnlyRights: READ_ONLY_RIGHTS, repairRoot },
    { noLogo: true },
  );

/**
 * Gives its verdict by throwing, not by printing JSON. OpenHome stands before the try because
 * there is nothing to dispose of when it fails; once it has succeeded, the finally releases the
 * handle even when the check throws.
 */
const CREATE = `
$pinned = [HomeDirectoryDacl]::OpenHome($request.home, $user, $true)
try {
  $dacl = [HomeDirectoryDacl]::Read($pinned)
  $isSafe = [HomeDirectoryDacl]::RootSafe($dacl, $user, $elevated, $request.readOnlyRights)
  if (-not $isSafe) { throw 'Home protection is unverified after create' }
} finally { $pinned.Dispose() }
`;

export const createVerificationRequest = (home: string): PowerShellCommand =>
  powerShellCommand(CREATE, { home, readOnlyRights: READ_ONLY_RIGHTS }, { noLogo: true });

/** Deletes what the segments lead to below the anchor, and never follows a link on the way or in it. */
export function removeWindowsItemNoFollow(run: RunPowerShell, anchor: string, segments: readonly string[]): void {
  // ConvertFrom-Json yields a general object array, so the cast is needed to hand over the
  // segments as strings.
  const script = '[HomeDirectoryDacl]::RemoveItem($request.anchor, [string[]]$request.segments, $user)';
  run(powerShellCommand(script, { anchor, segments }));
}

export function acknowledgeHomeBoundaryRepair(run: RunPowerShell, home: string, folder: string): void {
  // Both sides are resolved, so a trailing separator or a ".." in the folder does not prevent a
  // match, while a difference in letter case does. Only the known name goes on to the script, not
  // the caller's path, and an unknown folder throws before PowerShell is started.
  const name = QOR_HOME_PROTECTED_DIRECTORIES.find((known) => resolve(join(home, known)) === resolve(folder));
  if (!name) throw new Error('Repair notice boundary is invalid');
  const script = '[HomeDirectoryDacl]::AcknowledgeRepair($request.home, $request.name, $user, $elevated)';
  run(powerShellCommand(script, { home, name }));
}

/**
 * A failed recovery is printed as a reason instead of ending the script with an error, so the
 * reader has to tell { committed } from { reason }. Errors in the preamble lie outside this try
 * and still end the script.
 */
const RECOVER = `
try {
  $committed = [HomeDirectoryDacl]::RecoverConfigurationCommit($request.path, $user, $elevated)
  ConvertTo-Json -Compress -InputObject @{ committed = $committed }
} catch {
  ConvertTo-Json -Compress -InputObject @{ reason = $_.Exception.GetBaseException().Message }
}
`;

/**
 * This script reads the home from $request.path, unlike the commit script, which expects
 * $request.home.
 */
export const commitRecoveryRequest = (home: string): PowerShellCommand => powerShellCommand(RECOVER, { path: home });

/**
 * Serves two modes. With cleanup false it commits first and then cleans up, unless a diagnostic
 * starts with 'Configuration requires recovery', which makes it leave the files alone. A cleanup
 * that fails after a commit becomes one more diagnostic, because the commit has already been made;
 * with cleanup true there is nothing else to report, so the error is thrown on. Passing the array
 * through -InputObject keeps a single diagnostic a JSON array, where a pipe would unroll it to a
 * bare string.
 */
const COMMIT = `
$diagnostics = @()
if (-not $request.cleanup) {
  $diagnostics += @([HomeDirectoryDacl]::CommitConfiguration($request.home, $request.directory, [string[]]$request.names,
    $user, $elevated, [string[]]$request.contents, $request.manifest))
}
if (-not ($diagnostics | Where-Object { $_.StartsWith('Configuration requires recovery') })) {
  try {
    $diagnostics += @([HomeDirectoryDacl]::CleanupConfiguration($request.home, $request.directory, [string[]]$request.names,
      $user, $elevated))
  } catch {
    if ($request.cleanup) { throw }
    $message = $_.Exception.GetBaseException().Message
    $diagnostics += 'Legacy configuration cleanup failed at ' + $request.home + ': ' + $message
  }
}
ConvertTo-Json -Compress -InputObject @($diagnostics)
`;

/**
 * The names, contents and manifest that the script reads have to come from the commit. It is
 * spread last, so a key it shares with the defaults would win over them.
 */
export const configurationCommitRequest = (home: string, commit: ConfigurationCommit): PowerShellCommand =>
  powerShellCommand(
    COMMIT,
    { home, directory: QOR_HOME_CONFIGURATION_DIRECTORY, cleanup: false, ...commit },
    { noLogo: true },
  );

/**
 * Leaves out contents and manifest, since only the commit branch reads them and cleanup true skips
 * that branch.
 */
export const configurationCleanupRequest = (home: string, names: readonly string[]): PowerShellCommand =>
  powerShellCommand(COMMIT, { home, directory: QOR_HOME_CONFIGURATION_DIRECTORY, names, cleanup: true });
