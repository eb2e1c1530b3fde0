/*
 * Gathers the selection, the open projects, the user's preferences and the commands into one
 * object for the lists of projects. It subscribes through the hooks it calls, so a component using
 * it renders again when their data changes. The search over that object is a plain function, which
 * lists can call for each query.
 */
import { useMemo } from 'react';
import type { ProjectSelection } from '../../../../shared/settings/projects.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { type OpenProject, projectAt, useOpenProjects } from './open-projects.ts';
import { projectsInOrder, useProjectPreferences } from './project-preferences.ts';
import { useProjectSelection } from './project-selection.ts';

/** What the lists of projects show, and what a choice in them does. */
export interface ProjectModel {
  selection: ProjectSelection | undefined;
  /** In the order of every list. */
  projects: readonly OpenProject[];
  /**
   * In the order of the remembered roots, limited to projects that are open: a root without a
   * match becomes an empty array, which flatMap drops.
   */
  recent: readonly OpenProject[];
  projectName: (project: OpenProject) => string;
  onSelectRoot: (root: string) => void;
  onSelectAll: () => void;
  onAddProject: () => void;
}

export function useProjectModel(): ProjectModel {
  const { selection, recentProjectRoots, selectAll } = useProjectSelection();
  const { projects } = useOpenProjects();
  const { pinnedProjectRoots, archivedProjectRoots, projectName } = useProjectPreferences();
  const { selectRoot, addProject } = useWindowService('projectCommands');
  // Sorting is repeated only when the projects or one of the two root lists is a new object.
  const ordered = useMemo(
    () => projectsInOrder(projects, { pinnedProjectRoots, archivedProjectRoots }),
    [projects, pinnedProjectRoots, archivedProjectRoots],
  );
  return {
    selection,
    projects: ordered,
    recent: recentProjectRoots.flatMap((root) => projectAt(projects, root) ?? []),
    projectName,
    onSelectRoot: selectRoot,
    onSelectAll: selectAll,
    // The promise can be dropped because addProject reports its own failures.
    onAddProject: () => void addProject(),
  };
}

/**
 * Looks for the trimmed text in the shown name or in the root, ignoring case: ' AL ' finds a
 * project named 'Alpha'. An empty query matches every project, and the order is kept.
 */
export function matchingProjects({ projects, projectName }: ProjectModel, query: string): OpenProject[] {
  const text = query.trim().toLocaleLowerCase();
  const matches = (value: string) => value.toLocaleLowerCase().includes(text);
  return projects.filter((project) => matches(projectName(project)) || matches(project.projectRoot));
}
