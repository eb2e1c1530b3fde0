/*
 * Reads and changes pins, archived projects and labels, all of which are kept in the shared
 * project memory. The class holds no state of its own: reads go to the memory's current snapshot,
 * and changes are queued there as functions of the lists. From the same data it derives a
 * project's shown name and the order of the lists. The hook subscribes a component and gives it
 * the store's functions.
 */
import { useSyncExternalStore } from 'react';
import { t } from '../../../../i18n/runtime.ts';
import { projectRootKey } from '../../../../shared/project-names.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { OpenProject } from './open-projects.ts';
import type { ProjectMemory, RememberedProjects } from './project-memory.ts';
import { hasRoot, toggledRoot } from './root-lists.ts';

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projectPreferences: ProjectPreferences;
  }
}

// How the user likes to see projects: pinned, put away, under a name of their own.
export class ProjectPreferences {
  readonly #memory: ProjectMemory;
  /**
   * These are the memory's own functions, so subscribers also hear of changes to the selection or
   * the last views.
   */
  readonly subscribe: ProjectMemory['subscribe'];
  readonly getSnapshot: ProjectMemory['getSnapshot'];

  constructor(memory: ProjectMemory) {
    this.#memory = memory;
    this.subscribe = memory.subscribe;
    this.getSnapshot = memory.getSnapshot;
  }

  get pinnedProjectRoots(): readonly string[] {
    return this.getSnapshot().pinnedProjectRoots;
  }

  isProjectPinned = (root: string): boolean => hasRoot(this.pinnedProjectRoots, root);
  isProjectArchived = (root: string): boolean => hasRoot(this.getSnapshot().archivedProjectRoots, root);

  toggleProjectPin = (root: string): void => {
    // The wanted state is settled here, outside the change. The memory may run a change several
    // times on newer lists, and a toggle decided inside it would flip back on the second run.
    const pinned = !this.isProjectPinned(root);
    this.#memory.change(({ pinnedProjectRoots: roots }) => ({ pinnedProjectRoots: toggledRoot(roots, root, pinned) }));
  };

  toggleProjectArchived = (root: string): void => {
    // Decided before the change for the same reason as a pin.
    const archived = !this.isProjectArchived(root);
    this.#memory.change(({ archivedProjectRoots: roots }) => ({
      archivedProjectRoots: toggledRoot(roots, root, archived),
    }));
  };

  projectLabel = (root: string): string | undefined => {
    const key = projectRootKey(root);
    const { projectLabels } = this.getSnapshot();
    // Checks for an own member, so a key that matches an inherited name such as 'constructor'
    // doesn't return something from the prototype.
    return key !== undefined && Object.hasOwn(projectLabels, key) ? projectLabels[key] : undefined;
  };

  /** An empty label gives the project its own name back. */
  setProjectLabel = (root: string, label: string): void => {
    const key = projectRootKey(root);
    // A root that yields no key is ignored, and nothing is queued.
    if (key === undefined) return;
    const text = label.trim();
    this.#memory.change(({ projectLabels }) => {
      // Copies the labels without this key, then adds the new text if any is left: ' Gamma ' is
      // stored as 'Gamma', and a label of spaces removes the entry.
      const { [key]: _before, ...others } = projectLabels;
      return { projectLabels: text ? { ...others, [key]: text } : others };
    });
  };

  /**
   * The user's label wins even for the default project; only without one does that project get its
   * translated name.
   */
  projectName = ({ projectRoot, projectName, isDefault }: OpenProject): string =>
    this.projectLabel(projectRoot) ?? (isDefault ? t('sidebar.defaultProject') : projectName);

  inOrder = (projects: readonly OpenProject[]): OpenProject[] => projectsInOrder(projects, this.getSnapshot());
}

/** The order of every list of projects: pinned ones, the default one, then as they were opened; put away ones last. */
export function projectsInOrder(
  projects: readonly OpenProject[],
  preferences: Pick<RememberedProjects, 'pinnedProjectRoots' | 'archivedProjectRoots'>,
): OpenProject[] {
  const rank = ({ projectRoot, isDefault }: OpenProject) => {
    // Tested first, so a project that is both archived and pinned still goes last.
    if (hasRoot(preferences.archivedProjectRoots, projectRoot)) return 3;
    if (hasRoot(preferences.pinnedProjectRoots, projectRoot)) return 0;
    return isDefault ? 1 : 2;
  };
  // toSorted returns a new array and is stable, so projects of equal rank keep their order. With
  // '/b' plain, '/home' the default and '/c' pinned, the ranks 2, 1 and 0 give '/c', '/home',
  // '/b'.
  return projects.toSorted((a, b) => rank(a) - rank(b));
}

export function useProjectPreferences() {
  const store = useWindowService('projectPreferences');
  // Subscribes to the whole snapshot, although only two lists are taken from it. A changed label
  // therefore renders the component again too, and projectLabel and projectName then read the new
  // text.
  const { pinnedProjectRoots, archivedProjectRoots } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { isProjectPinned, toggleProjectPin, isProjectArchived, toggleProjectArchived } = store;
  const { projectLabel, setProjectLabel, projectName } = store;
  return {
    pinnedProjectRoots,
    archivedProjectRoots,
    isProjectPinned,
    toggleProjectPin,
    isProjectArchived,
    toggleProjectArchived,
    projectLabel,
    setProjectLabel,
    projectName,
  };
}
