/*
 * Decides which project a path belongs to and whether it is allowed. A brokered workload, when one
 * is active, replaces everything else: it is the only project, and its own `contains` decides
 * about paths. Otherwise the default workspace comes first, followed by the folders from the
 * permission settings. The list and the lookup by path both rest on these two cases, so a change
 * to one has to fit the other.
 */
import { disambiguateProjectNames, projectBasename, projectRootEquals } from '../../shared/project-names.ts';
import { normalizeStoredDirectories, readPermissionSettings } from '../permissions/settings/permission-settings.ts';
import { canonicalPathKey } from './canonical-path.ts';
import { activeBrokeredWorkload } from './workload-project.ts';

// Which folders a conversation may be about: the workspace of this host, and those that the user opened for the agent.
// The settings are asked each time, so a folder that was taken away is gone at once.
export interface WorkspaceProject {
  projectRoot: string;
  projectName: string;
  isDefault?: true;
}

export const DEFAULT_PROJECT_NAME = 'default';

export const getDefaultWorkspaceRoot = (): string => process.cwd();

export function isDefaultWorkspaceRoot(path: string, root: string = getDefaultWorkspaceRoot()): boolean {
  // Following links lets a link to the workspace count as the workspace. Where a path cannot be
  // followed, only the same text matches.
  try {
    return canonicalPathKey(path) === canonicalPathKey(root);
  } catch {
    return path.trim() === root.trim();
  }
}

export function activeBrokeredWorkloadProject(): WorkspaceProject | undefined {
  const workload = activeBrokeredWorkload();
  // The root of a disk has no base name, so it falls back to the default name.
  return workload && { projectRoot: workload.cwd, projectName: projectBasename(workload.cwd) || DEFAULT_PROJECT_NAME };
}

export const defaultWorkspaceProject = (root: string = getDefaultWorkspaceRoot()): WorkspaceProject =>
  activeBrokeredWorkloadProject() ?? { projectRoot: root, projectName: DEFAULT_PROJECT_NAME, isDefault: true };

export function sessionBoundProjectRootMatches(bound: string | null | undefined, current: string): boolean {
  if (!bound) return false;
  if (projectRootEquals(bound, current)) return true;
  // Two spellings of the default workspace match, but not under a workload, where the working
  // directory is no project.
  return !activeBrokeredWorkload() && isDefaultWorkspaceRoot(bound) && isDefaultWorkspaceRoot(current);
}

export function listAuthorizedWorkspaceProjects(root: string = getDefaultWorkspaceRoot()): WorkspaceProject[] {
  const brokered = activeBrokeredWorkloadProject();
  if (brokered) return [brokered];
  const projects = [defaultWorkspaceProject(root)];
  for (const projectRoot of normalizeStoredDirectories(readPermissionSettings().permissions.additionalDirectories)) {
    // The first entry wins, so the workspace keeps its default mark when the settings name it too.
    if (projects.some((project) => projectRootEquals(project.projectRoot, projectRoot))) continue;
    projects.push({ projectRoot, projectName: projectBasename(projectRoot) || DEFAULT_PROJECT_NAME });
  }
  // The flag is a plain boolean while names are made distinct. It is then removed where false,
  // leaving it `true` or absent.
  const named = projects.map((project) => ({ ...project, isDefault: project.isDefault === true }));
  return disambiguateProjectNames(named).map(({ isDefault, ...project }) =>
    isDefault ? { ...project, isDefault } : project,
  );
}

/**
 * `??` falls through only when there is no workload: a `false` from `contains` is final.
 */
export const isAuthorizedWorkspaceProjectRoot = (path: string): boolean =>
  activeBrokeredWorkload()?.contains(path) ?? resolveAuthorizedWorkspaceProject(path).authorized;

export interface ResolvedProject {
  project: WorkspaceProject | null;
  authorized: boolean;
}

/** No path asks for the default project. */
export function resolveAuthorizedWorkspaceProject(path?: string | null): ResolvedProject {
  const project = projectOf(path);
  return { project: project ?? null, authorized: project !== undefined };
}

function projectOf(path: string | null | undefined): WorkspaceProject | undefined {
  const workload = activeBrokeredWorkload();
  // Under a workload the default project is that of the workload, so a path inside it resolves to
  // the workload's root.
  if (!path || (workload ? workload.contains(path) : isDefaultWorkspaceRoot(path))) return defaultWorkspaceProject();
  if (workload) return undefined;
  return listAuthorizedWorkspaceProjects().find(({ projectRoot }) => projectRootEquals(projectRoot, path));
}
