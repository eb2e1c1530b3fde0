/*
 * Reads the access lists of the given folders and answers one record per path, in the order asked.
 * When writing, it takes the first path as the home and inspects it before PowerShell gets one
 * request for all paths. The answers are then merged with a fresh read, so the reported rules are
 * what the folders hold afterwards. A folder's own failure becomes an error in its record, while a
 * malformed answer set throws.
 */
import { join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { QorHomePrivacyCategory } from '../privacy-result.ts';
import type { WindowsPathFacts } from '../windows-backend.ts';
import {
  isFreeOfLinks,
  isOwnedByUser,
  isReparsePoint,
  isWindowsHomeRootRepairable,
  windowsOwnerRules,
  type WindowsAccessRule,
} from './access-rules.ts';
import type { RunPowerShell } from './power-shell.ts';
import { windowsDirectoryProtectionRequest } from './requests.ts';
import { windowsSystemRoot } from './system-binary.ts';

/** The two programs that know Windows. Tests replay recorded answers. */
export interface WindowsTools {
  pinPaths(paths: readonly string[]): readonly WindowsPathFacts[];
  readDacls(paths: readonly string[], options?: { content?: boolean }): readonly WindowsPathFacts[];
  readonly runPowerShell: RunPowerShell;
}

// What is known of one folder after it was looked at, and perhaps closed.
export interface DirectoryDaclReadBack {
  readonly path: string;
  readonly category?: QorHomePrivacyCategory;
  /**
   * Its absence marks a folder as readable; a category alone does not stop the read-back.
   */
  readonly error?: string;
  readonly currentUserSid?: string;
  readonly ownerSid?: string;
  readonly elevated?: boolean;
  readonly protected?: boolean;
  readonly rules?: readonly WindowsAccessRule[];
  readonly repaired?: boolean;
  readonly skippedLinks?: number;
  readonly cleanupWarnings?: readonly string[];
  readonly workspaceState?: string;
  readonly workspaceRules?: readonly WindowsAccessRule[];
  readonly workspaceLink?: boolean;
}

export function readWindowsDirectoryDacls(
  tools: WindowsTools,
  paths: readonly string[],
  write = false,
  claimableRuntimeRoot?: string,
): readonly DirectoryDaclReadBack[] {
  const refuseAll = (category: QorHomePrivacyCategory, error: string) =>
    paths.map((path) => ({ path, category, error }));
  try {
    // Called only for its throw, before any tool is used.
    windowsSystemRoot();
  } catch {
    return refuseAll('system-root-missing', 'Windows system root is missing');
  }
  // One read per path, so a read that throws spoils only its own record.
  if (!write) return paths.map((path) => readBack(path, { path }, () => tools.readDacls([path])[0]));

  const [home] = tools.readDacls(paths.slice(0, 1));
  const isAdmitted = home !== undefined && isFreeOfLinks(home);
  // An absent answer counts as not admitted, so it is refused under the same category as a link.
  if (!isAdmitted || isForeign(home)) {
    return refuseAll(
      isAdmitted ? 'invalid-owner-grant' : 'reparse-point',
      'Home protection was refused before writing',
    );
  }
  const repairRoot = isWindowsHomeRootRepairable(home);
  const request = windowsDirectoryProtectionRequest(paths, claimableRuntimeRoot, repairRoot);
  const answers = parseAnswers(tools.runPowerShell(request), paths);
  return readAllBack(tools, paths, answers);
}

function isForeign({ exists, dacl, currentUserSid, elevated }: WindowsPathFacts): boolean {
  // A home that does not exist yet has no owner to compare and may go on to the request.
  if (!exists) return false;
  return !isOwnedByUser({ ownerSid: dacl?.owner ?? '', elevated: elevated === true }, currentUserSid ?? '');
}

function parseAnswers(text: string, paths: readonly string[]): readonly DirectoryDaclReadBack[] {
  const value: unknown = JSON.parse(text);
  // Answers carry meaning by position: two answers for three paths would put an error on the wrong
  // folder, so the whole set is rejected.
  if (!Array.isArray(value) || value.length !== paths.length || !value.every(isRecord)) {
    throw new Error('Directory DACL read-back returned an invalid result set');
  }
  return value.map((answer, index) => ({ ...answer, path: paths[index]! }));
}

function readAllBack(
  tools: WindowsTools,
  paths: readonly string[],
  answers: readonly DirectoryDaclReadBack[],
): readonly DirectoryDaclReadBack[] {
  const workspace = join(paths[0]!, 'workspace');
  const closed = answers.filter(({ error }) => error === undefined).map(({ path }) => path);
  const facts = new Map<string, WindowsPathFacts>();
  let failure: unknown;
  try {
    // If config was refused, this asks for home, runtime and workspace. Positions then differ from
    // the answers, hence the map keyed by path.
    const asked = closed.length > 0 ? [...closed, workspace] : [];
    for (const [index, found] of tools.readDacls(asked).entries()) facts.set(asked[index]!, found);
  } catch (error) {
    // Kept instead of thrown, so that folders already refused keep their own error and only the
    // others become read-back-failed.
    failure = error;
  }
  return answers.map((answer, index) =>
    readBack(answer.path, answer, () => {
      if (failure) throw failure;
      const found = facts.get(answer.path);
      // Only the home's record carries the workspace, which has no record of its own.
      return index === 0 && found ? { ...found, workspace: facts.get(workspace) } : found;
    }),
  );
}

type FolderFacts = WindowsPathFacts & { readonly workspace?: WindowsPathFacts | undefined };

function readBack(
  path: string,
  answer: DirectoryDaclReadBack,
  read: () => FolderFacts | undefined,
): DirectoryDaclReadBack {
  // A refusal passes through unchanged and the read is never called.
  if (answer.error !== undefined) return answer;
  try {
    const facts = read();
    if (!facts) throw new Error('Directory DACL read-back is missing');
    if (!facts.exists || !facts.directory)
      return { path, category: 'directory-failed', error: 'Path is not a directory' };
    if (!facts.dacl) throw new Error('Directory DACL read-back is missing');
    // Later spreads win: fresh facts replace what the script claimed, while repaired, skippedLinks
    // and workspaceState survive from the answer.
    return {
      ...answer,
      ...(facts.currentUserSid !== undefined && { currentUserSid: facts.currentUserSid }),
      ownerSid: facts.dacl.owner,
      elevated: facts.elevated === true,
      protected: facts.dacl.protected,
      rules: windowsOwnerRules(facts.dacl),
      ...(facts.workspace && workspaceOf(facts.workspace)),
    };
  } catch (error) {
    return { path, category: 'read-back-failed', error: errorMessageOf(error) };
  }
}

/**
 * For a link only the flag is reported, not its rules.
 */
const workspaceOf = (facts: WindowsPathFacts): Partial<DirectoryDaclReadBack> =>
  isReparsePoint(facts) ? { workspaceLink: true } : { workspaceRules: facts.dacl ? windowsOwnerRules(facts.dacl) : [] };
