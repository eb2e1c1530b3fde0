/*
 * Builds a PermissionManager for tests around a project whose rules load at once, are empty and
 * keep revision 0; needs passed to managerOf replace the defaults.
 */
import type { ProjectRules } from './contracts.ts';
import { PermissionManager, type PermissionManagerNeeds } from './permission-manager.ts';

export const PROJECT = '/work/project';

const projectRules: ProjectRules = {
  // Gives the same state for whatever folder is asked about.
  ensureLoaded: async () => projectRules.stateFor(PROJECT),
  stateFor: () => ({ ok: true, projectRoot: PROJECT, rules: [] }),
  getRevision: () => 0,
  addRule: async () => undefined,
  removeRule: async () => undefined,
};

/** Without any file behind it. */
export const managerOf = (needs: Partial<PermissionManagerNeeds> = {}): PermissionManager =>
  new PermissionManager({
    permissionsFilePath: '/nowhere/permissions.json',
    projectRuleScopes: projectRules,
    evidence: {},
    ...needs,
  });
