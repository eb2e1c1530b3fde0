/*
 * Runs the two project actions that many places share: going to an open project, and adding a
 * folder as a new one. Going to a project changes the selection first and then puts the remembered
 * view into the focused pane. Both ways of adding run through one private routine, which differs
 * only in the step that yields the folder, then refreshes the list, selects the new root and
 * reports failures.
 */
import { t } from '../../../../i18n/runtime.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import type { MainSurfaces } from '../../shell/surfaces/main-surfaces.ts';
import type { PaneLayout } from '../../shell/panes/pane-layout.ts';
import type { OpenProjects } from './open-projects.ts';
import type { AddFolderStatus, ProjectAdding } from './project-adding.ts';
import type { ProjectOperation } from './project-removal.ts';
import type { ProjectSelection } from './project-selection.ts';
import { isRecord } from '../../../../shared/is-record.ts';

interface ProjectCommandsNeeds {
  projects: OpenProjects;
  selection: ProjectSelection;
  adding: ProjectAdding;
  layout: PaneLayout;
  surfaces: MainSurfaces;
  notifyError: (message: string) => void;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projectCommands: ProjectCommands;
  }
}

// Going to a project and opening a new one, from wherever in the window that is asked for.
export class ProjectCommands {
  readonly #needs: ProjectCommandsNeeds;

  constructor(needs: ProjectCommandsNeeds) {
    this.#needs = needs;
  }

  /** The user comes back to where they last were in the project. */
  selectRoot = (root: string): void => {
    const { selection, layout, surfaces } = this.#needs;
    const last = selection.lastViewFor(root);
    selection.selectRoot(root);
    // Without a remembered view, or when the surface it names can't be found, the project is still
    // selected and the pane keeps what it shows.
    if (!last || (last.surface && !surfaces.get(last.surface))) return;
    layout.setPaneContent(layout.getSnapshot().focusedId, last);
  };

  addProject = (): Promise<void> => this.#add(this.#needs.adding.addFolder);
  confirmPending = (): Promise<void> => this.#add(this.#needs.adding.confirmPendingFolder);

  reportError = (operation: ProjectOperation, error: string, message?: string): void => {
    const fallbackContext = t(operation === 'add' ? 'sidebar.projectAddFailed' : 'sidebar.projectRemoveFailed');
    this.#needs.notifyError(formatIpcError(error, message, { fallbackContext }));
  };

  async #add(pick: () => Promise<AddFolderStatus>): Promise<void> {
    const { projects, selection } = this.#needs;
    try {
      const picked = await pick();
      if (picked.status === 'failed') this.reportError('add', picked.error ?? 'add-failed', picked.message);
      // A status that is neither 'failed' nor 'added' ends here without a message.
      if (picked.status !== 'added') return;
      // The list must be refreshed first, or the check below would not find the new root and would
      // skip the selection.
      await projects.refresh();
      // The added value may be a record with a projectRoot or the root itself; anything else fails
      // the string test below.
      const root = isRecord(picked.added) ? picked.added.projectRoot : picked.added;
      if (typeof root === 'string' && projects.get(root)) selection.selectRoot(root);
    } catch (error) {
      this.reportError('add', 'add-failed', error instanceof Error ? error.message : undefined);
    }
  }
}
