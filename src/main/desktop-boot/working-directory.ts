/*
 * Moves the process into a workspace folder below the Qor home, or into a fresh temporary folder
 * when that fails. On the main path the home is created first, then the workspace, then the
 * process enters it, and an error in any of these three steps goes on to the fallback. The
 * fallback checks that its folder is private before it enters it, and otherwise removes it and
 * throws. Whichever path succeeds returns the folder that the process now works in.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { displayPath } from '../home/display-path.ts';
import { createQorHomeIfAbsent } from '../home/posix-privacy.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';

// The process works in a folder of its own, whatever folder it was started from: it is the workspace of conversations
// that have no other.
const log = createLogger('main');

export class WorkspaceFallbackUnsafeError extends Error {
  readonly directory: string;
  readonly reason: string;

  constructor(directory: string, reason: string) {
    super(
      `Qor could not create its data folder, and the temporary workspace ${directory} is not private to this account ` +
        `(${reason}). Check the permissions of the temporary directory (TEMP/TMPDIR) and of QOR_HOME, then start Qor again.`,
    );
    this.name = 'WorkspaceFallbackUnsafeError';
    this.directory = directory;
    this.reason = reason;
  }
}

export function anchorWorkingDirectory(): string {
  const home = qorHome();
  const workspace = join(home, 'workspace');
  try {
    createQorHomeIfAbsent(home); // before anything lies in it, so that it is private from its first moment
    mkdirSync(workspace, { recursive: true, mode: OWNER_ONLY_FOLDER });
    process.chdir(workspace);
  } catch (error) {
    return anchorPrivateTemporaryWorkspace(error);
  }
  log.info({ workspaceCwd: workspace }, 'main: cwd anchored to ~/.qor/workspace');
  return workspace;
}

export function anchorPrivateTemporaryWorkspace(
  cause: unknown,
  privacyFailure: (folder: string) => string | undefined = folderPrivacyFailure,
): string {
  const folder = mkdtempSync(join(tmpdir(), 'qor-workspace-'));
  const shown = displayPath(folder);
  const reason = privacyFailure(folder);
  if (reason !== undefined) {
    rmSync(folder, { recursive: true, force: true });
    // The reason can contain the full path, so every occurrence is replaced by the display form
    // before it enters the message.
    throw new WorkspaceFallbackUnsafeError(shown, reason.replaceAll(folder, shown));
  }
  log.warn(
    'main: QOR_HOME could not be created with its protected descriptor (%s); cwd anchored to a dedicated temporary directory %s',
    cause instanceof Error ? cause.name : typeof cause,
    shown,
  );
  process.chdir(folder);
  // Exit handlers cannot wait for anything asynchronous, hence the synchronous removal.
  process.once('exit', () => {
    process.chdir(tmpdir()); // some systems keep a folder that a process works in
    rmSync(folder, { recursive: true, force: true });
  });
  return folder;
}

/**
 * Answers why the folder is not private, or undefined when it is. On Windows there is always a
 * reason, so with this default check the fallback ends there in the error.
 */
function folderPrivacyFailure(folder: string): string | undefined {
  if (process.platform === 'win32') return `the access list of ${folder} cannot be read`;
  try {
    const { uid, mode } = statSync(folder);
    if (uid !== process.geteuid?.()) return `${folder} is owned by another account`;
    // The mask keeps the bits of group and others: 0o700 leaves 0 and passes, 0o750 leaves 0o050
    // and is refused.
    return (mode & 0o077) === 0 ? undefined : `other accounts can open ${folder}`;
  } catch (error) {
    return errorMessageOf(error);
  }
}
