/*
 * Keeps the parsed rules of projects in memory, keyed by the identity of their rules file, and
 * reads a file again when its stamp has changed. ensureLoaded must have run for a project before
 * stateFor can answer for it, since stateFor throws rather than reads. Changes are written to the
 * file first and then replace the entry held here. The revision rises with them, so a caller can
 * tell whether rules moved between two decisions.
 */
import { canonicalJsonEqual } from '../../../shared/canonical-json.ts';
import { configFileVersion } from '../../home/trust/config-trust.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ApprovalAuthority, ProjectRules, ProjectRulesState, StoredPermissionRule } from '../contracts.ts';
import { withoutRule, withRule } from './changed-rules.ts';
import {
  type ProjectRulesFile,
  type ProjectRulesLocator,
  projectRuleFileLocation,
  readProjectRulesFile,
  updateProjectRulesFile,
} from './project-rules-file.ts';
import { RulesFileError } from './rules-file-error.ts';
import { newStoredRule } from './stored-rule.ts';

const log = createLogger('permission');

interface LoadedRules {
  readonly state: ProjectRulesState;
  /** Changes with what is in the file, and with whether the user has approved it. */
  readonly stamp: string;
}

/** The rules of the projects that this process works in, as their files hold them now. */
export class ProjectRuleScopes implements ProjectRules {
  readonly #configFolder: string;
  readonly #loaded = new Map<string, LoadedRules>();
  /**
   * One counter for all projects, so a change in one moves the number for the others too.
   */
  #revision = 0;

  constructor(configFolder: string) {
    this.#configFolder = configFolder;
  }

  async ensureLoaded(folder: string): Promise<ProjectRulesState> {
    const locator = this.#locate(folder);
    const known = this.#loaded.get(locator.identity);
    // Taken before the file is read. If the file changes in between, newer rules are held under an
    // older stamp, and the next call reads again.
    const stamp = stampOf(locator.filePath);
    if (known?.stamp === stamp) return known.state;
    const state = readState(locator);
    // Where nothing was known nothing was decided, so no decision becomes void.
    if (known && !isSameState(known.state, state)) this.#revision += 1;
    // Set even when the rules are the same, or a file with a new stamp would be read on every
    // call.
    this.#loaded.set(locator.identity, { state, stamp });
    return state;
  }

  stateFor(folder: string): ProjectRulesState {
    const { identity, projectRoot } = this.#locate(folder);
    const loaded = this.#loaded.get(identity);
    if (loaded) return loaded.state;
    throw new Error(`Project permission rules were not loaded before the decision (${projectRoot})`);
  }

  getRevision(): number {
    return this.#revision;
  }

  addRule(folder: string, rule: StoredPermissionRule, authority?: ApprovalAuthority): Promise<void> {
    const stored = newStoredRule(rule);
    return this.#change(this.#locate(folder), (rules) => withRule(rules, stored), authority);
  }

  /**
   * With storedIdentity, folder is taken as the project root as it stands, and must equal the one
   * written in the file, or the read refuses it.
   */
  removeRule(
    folder: string,
    rule: Pick<StoredPermissionRule, 'pattern' | 'action'>,
    storedIdentity?: string,
  ): Promise<void> {
    const { pattern, action } = rule;
    return this.#change(this.#locate(folder, storedIdentity), (rules) => withoutRule(rules, { pattern, action }));
  }

  async #change(
    locator: ProjectRulesLocator,
    change: (rules: readonly StoredPermissionRule[]) => StoredPermissionRule[],
    authority?: ApprovalAuthority,
  ): Promise<void> {
    const written = await updateProjectRulesFile(
      locator,
      (document) => {
        document.rules = change(document.rules);
      },
      authority,
    );
    // Reached only after a successful write; a rejected update leaves the revision and the held
    // rules as they were.
    this.#revision += 1;
    this.#loaded.set(locator.identity, { state: stateOf(written), stamp: stampOf(locator.filePath) });
  }

  #locate(folder: string, storedIdentity?: string): ProjectRulesLocator {
    return projectRuleFileLocation(this.#configFolder, folder, storedIdentity);
  }
}

function stampOf(filePath: string): string {
  const { digest, isTrusted } = configFileVersion(filePath);
  // Trust belongs in the stamp because the same bytes give other rules once approved: until then
  // the allow rules are left out.
  return `${digest} ${isTrusted}`;
}

function readState(locator: ProjectRulesLocator): ProjectRulesState {
  const { projectRoot } = locator;
  try {
    return stateOf(readProjectRulesFile(locator) ?? { projectRoot, rules: [] });
  } catch (error) {
    // Only faults of the file become a state. Other errors go up to the caller, and the entry held
    // before stays.
    if (!(error instanceof RulesFileError)) throw error;
    log.warn(error.message);
    return { ok: false, projectRoot, error };
  }
}

const stateOf = ({ projectRoot, rules }: Pick<ProjectRulesFile, 'projectRoot' | 'rules'>): ProjectRulesState =>
  Object.freeze({ ok: true, projectRoot, rules: Object.freeze([...rules]) });

/**
 * Two failed states count as the same whatever their errors say; going from good to failed, or
 * back, is a change.
 */
const isSameState = (a: ProjectRulesState, b: ProjectRulesState): boolean =>
  a.ok && b.ok ? canonicalJsonEqual(a.rules, b.rules) : a.ok === b.ok;
