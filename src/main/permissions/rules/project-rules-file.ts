/*
 * Stores the rules of a project in a JSON file under the config folder, named by a digest of the
 * project's root. A folder is first turned into a locator, and reading and updating both work from
 * that. The root written in the file must equal the locator's, so a file copied to another
 * project's name is refused. Listing goes the other way: it starts from the file names and learns
 * the projects from what the files say.
 */
import { readdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { SHA256_HEX_PATTERN, sha256Hex } from '../../files/digest.ts';
import { readTrustedConfigFile } from '../../home/trust/config-trust.ts';
import { displayPath } from '../../home/display-path.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { createLogger } from '../../logging/logger.ts';
import { pathKey } from '../../workspace/canonical-path.ts';
import type { ApprovalAuthority } from '../contracts.ts';
import { findProjectRoot } from './project-root.ts';
import { type ReadDocument, readRulesDocument, type RulesDocument, updateRulesDocument } from './rules-document.ts';
import { RulesFileError } from './rules-file-error.ts';

// The rules of a project lie in the user's home, not in the project: whoever writes the project may not write its rules.

export interface ProjectRulesFile extends RulesDocument {
  projectRoot: string;
}

export interface ProjectRulesLocator {
  /** 64 hexadecimal digits that stand for the project. */
  readonly identity: string;
  readonly filePath: string;
  readonly projectRoot: string;
}

export interface RulesFileFault {
  readonly filePath: string;
  readonly errorCode: 'rules-file-unavailable';
}

const log = createLogger('permission');

const projectRulesFolder = (configFolder: string): string => join(configFolder, 'permissions', 'project-rules');

/** With the identity of a listed file, that file, wherever its project would be kept today. */
export function projectRuleFileLocation(configFolder: string, folder: string, identity?: string): ProjectRulesLocator {
  const projectRoot = identity === undefined ? findProjectRoot(folder) : folder;
  // The digest is made from pathKey, so spellings of a root that share a key share a file. A
  // change to the text before it would give projects new file names, and their saved rules would
  // no longer be found.
  const name = identity ?? sha256Hex(`qor project\n${pathKey(projectRoot)}`);
  // The name becomes part of a path, so one handed in by a caller has to pass as a digest before
  // it is joined to the folder.
  if (!SHA256_HEX_PATTERN.test(name))
    throw new RulesFileError(projectRulesFolder(configFolder), 'invalid file identity');
  return { identity: name, filePath: join(projectRulesFolder(configFolder), `${name}.json`), projectRoot };
}

export function readProjectRulesFile({ filePath, projectRoot }: ProjectRulesLocator): ProjectRulesFile | undefined {
  const read = readRulesDocument(filePath, { specifiersOnly: true });
  if (!read) return undefined;
  // A file without a projectRoot fails here too.
  if (read.document.projectRoot !== projectRoot) {
    throw new RulesFileError(filePath, 'projectRoot does not match the file identity');
  }
  return fileOf(read, projectRoot);
}

/**
 * Takes the rules from the checked list, not from the raw document. An updatedAt that is no text
 * becomes empty instead of making the file unreadable.
 */
const fileOf = ({ document: { updatedAt }, rules }: ReadDocument, projectRoot: string): ProjectRulesFile => ({
  version: 1,
  projectRoot,
  rules,
  updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
});

export const updateProjectRulesFile = (
  locator: ProjectRulesLocator,
  change: (document: ProjectRulesFile) => void,
  authority?: ApprovalAuthority,
): Promise<ProjectRulesFile> =>
  updateRulesDocument({
    filePath: locator.filePath,
    writer: 'save the rules of a project',
    // Runs under the lock of updateRulesDocument, so the change starts from what the file holds at
    // that moment and not from rules loaded earlier.
    read: () =>
      readProjectRulesFile(locator) ?? { version: 1, projectRoot: locator.projectRoot, rules: [], updatedAt: '' },
    change,
    specifiersOnly: true,
    authority,
  });

export type ListedProjectRules = ProjectRulesFile & Pick<ProjectRulesLocator, 'identity'>;

/** One file that can't be read hides none of the others. */
export function listProjectRuleFiles(configFolder: string): {
  files: ListedProjectRules[];
  errors: RulesFileFault[];
} {
  const folder = projectRulesFolder(configFolder);
  const files: ListedProjectRules[] = [];
  const errors: RulesFileFault[] = [];
  // The text of the error goes to the log only; the caller gets a path for display and a fixed
  // code.
  const fail = (filePath: string, error: unknown) => {
    log.warn(errorMessageOf(error));
    errors.push({ filePath: displayPath(filePath), errorCode: 'rules-file-unavailable' });
  };
  for (const name of namesIn(folder)) {
    const filePath = join(folder, name);
    try {
      const file = readListed(filePath, name.slice(0, -'.json'.length));
      if (!file) continue;
      // Added before the check below, so a file can stand in both lists. That happens when a plain
      // folder had rules and a folder above it became a repository later: the project's root is
      // now the upper folder, but the old file can still be shown and changed by its identity.
      files.push(file);
      if (projectRuleFileLocation(configFolder, file.projectRoot).filePath !== filePath) {
        fail(filePath, new RulesFileError(filePath, 'projectRoot does not match the file identity'));
      }
    } catch (error) {
      fail(filePath, error);
    }
  }
  return { files, errors };
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.endsWith('.json'))
      .toSorted();
  } catch (error) {
    // No folder yet means no saved rules. Other failures are thrown on, past the handling of
    // single files, as an empty list would hide them.
    if (isMissing(error)) return [];
    throw error;
  }
}

/** A file says itself which project it is for. Nothing for an empty one, and for a broken one that nobody looked at yet. */
function readListed(filePath: string, identity: string): ListedProjectRules | undefined {
  // Stands before the try, so a badly named file is reported even when it is untrusted.
  if (!SHA256_HEX_PATTERN.test(identity)) throw new RulesFileError(filePath, 'invalid file identity');
  try {
    const read = readRulesDocument(filePath, { specifiersOnly: true });
    if (!read) return undefined;
    const { projectRoot } = read.document;
    if (typeof projectRoot !== 'string' || !isAbsolute(projectRoot)) {
      throw new RulesFileError(filePath, 'invalid project root');
    }
    return { ...fileOf(read, projectRoot), identity };
  } catch (error) {
    // The failed read gave no status, so the file is asked for it again. A broken file with
    // another status is still reported.
    if (error instanceof RulesFileError && readTrustedConfigFile(filePath).status === 'untrusted') return undefined;
    throw error;
  }
}
