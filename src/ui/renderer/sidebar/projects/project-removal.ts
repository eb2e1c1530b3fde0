/*
 * Takes a project root out of the window in two stages. A preview counts what would end; removal
 * follows at once when nothing would, otherwise the counts are stored as a prompt that waits for
 * confirm or cancel. That prompt is the only mutable state, published through subscribe and
 * getSnapshot for the hook at the end. Once the workspace agrees, surfaces are closed, the project
 * is forgotten and the list refreshed, and a toast follows, which offers an undo when the answer
 * carried a token.
 */
import { useSyncExternalStore } from 'react';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { WorkspaceRemovalCounts } from '../../../../contract/types/workspace.ts';
import { t } from '../../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { useWindowService } from '../../shell/window-services.ts';
import type { OpenProject } from './open-projects.ts';

export interface RemovalPrompt {
  project: OpenProject;
  counts: WorkspaceRemovalCounts;
  /**
   * Surfaces of kind 'terminal'. Every other kind counts as a tab, so three surfaces with one
   * terminal among them give 1 here and 2 in closingTabs.
   */
  closingTerminals: number;
  closingTabs: number;
}

export interface ProjectNotice {
  severity: 'success' | 'warning';
  message: string;
  ttlMs: number;
  action?: { label: string; run: () => void };
}

export type ProjectOperation = 'add' | 'remove';

interface ProjectRemovalNeeds {
  workspace: Pick<QorNamespace['workspace'], 'previewRemoveRoot' | 'removeRoot' | 'pickRoot'>;
  surfacesIn: (projectRoot: string) => readonly { tabId: string; kind: string }[];
  closeSurface: (tabId: string) => void;
  forgetProject: (projectRoot: string) => void;
  refreshProjects: () => Promise<unknown>;
  projectName: (project: OpenProject) => string;
  pushToast: (notice: ProjectNotice) => unknown;
  reportError: (operation: ProjectOperation, error: string, message?: string) => void;
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projectRemoval: ProjectRemoval;
  }
}

const TOAST_MS = 10_000; // long enough to think again

// Takes a project out of the window. The user is asked first when anything would end with it, and may bring it back.
export class ProjectRemoval {
  readonly #needs: ProjectRemovalNeeds;
  readonly #changed = new Emitter<void>();
  #prompt: RemovalPrompt | null = null;

  /**
   * Both are fixed fields, so useSyncExternalStore sees the same subscribe function on each render
   * and does not subscribe anew. #changed has to be declared above them, because field
   * initialisers run in order.
   */
  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): RemovalPrompt | null => this.#prompt;

  constructor(needs: ProjectRemovalNeeds) {
    this.#needs = needs;
  }

  requestRemove = async (project: OpenProject): Promise<void> => {
    // Thrown outside #reporting, so the caller gets a rejected promise and no error is reported to
    // the user.
    if (project.isDefault) throw new Error('project-default-not-removable: the 기본 프로젝트 has no 제거');
    const { workspace, surfacesIn } = this.#needs;
    const { projectRoot } = project;
    await this.#reporting(async () => {
      const preview = await workspace.previewRemoveRoot(projectRoot);
      if (!preview.ok) {
        this.#report('remove', preview);
        return;
      }
      const surfaces = surfacesIn(projectRoot);
      const closingTerminals = surfaces.filter(({ kind }) => kind === 'terminal').length;
      const closingTabs = surfaces.length - closingTerminals;
      const { counts } = preview;
      // Any count above zero asks first, even one for sessions that would be kept. With all counts
      // at 0 but one terminal open, the user is still asked.
      if (surfaces.length === 0 && Object.values(counts).every((count) => count === 0)) await this.#remove(project);
      else this.#ask({ project, counts, closingTerminals, closingTabs });
    });
  };

  confirm = async (): Promise<void> => {
    // Read before #ask(null) clears it. Clearing before the await closes the dialog at once, and a
    // second confirm finds null and removes nothing.
    const prompt = this.#prompt;
    this.#ask(null);
    if (prompt) await this.#reporting(() => this.#remove(prompt.project));
  };

  cancel = (): void => this.#ask(null);

  async #remove(project: OpenProject): Promise<void> {
    const { workspace, surfacesIn, closeSurface, forgetProject, refreshProjects, projectName, pushToast } = this.#needs;
    const { projectRoot } = project;
    const name = projectName(project);
    // Nothing in the window changes until this succeeds; a refusal leaves surfaces and memory as
    // they were.
    const answer = await workspace.removeRoot(projectRoot);
    if (!answer.ok) {
      this.#report('remove', answer);
      return;
    }
    // Asked again instead of taken from the prompt, which holds only numbers and may be older than
    // the surfaces open now.
    for (const { tabId } of surfacesIn(projectRoot)) closeSurface(tabId);
    forgetProject(projectRoot);
    await refreshProjects();
    const { cleanupPending, undoToken } = answer;
    const removed = t('sidebar.projectRemoved', { name });
    pushToast({
      severity: cleanupPending ? 'warning' : 'success',
      message: cleanupPending ? `${removed} ${t('chatPreviewRail.removeRootCleanupPending')}` : removed,
      ttlMs: TOAST_MS,
      ...(undoToken && {
        action: {
          label: t('sidebar.projectRemovedUndo'),
          // Runs long after #remove has returned, so it needs its own #reporting to catch what
          // #restore throws.
          run: () => void this.#reporting(() => this.#restore(undoToken, name)),
        },
      }),
    });
  }

  async #restore(undoToken: string, name: string): Promise<void> {
    const { workspace, refreshProjects, pushToast, reportError } = this.#needs;
    const answer = await workspace.pickRoot({ ackToken: undoToken });
    if (!answer.ok) {
      // These two errors mean that the undo token no longer works, which the user hears as a
      // warning toast; other errors are reported as failures.
      if (answer.error !== 'ack-expired' && answer.error !== 'ack-unknown') this.#report('add', answer);
      else pushToast({ severity: 'warning', message: t('sidebar.projectRestoreExpired'), ttlMs: TOAST_MS });
      return;
    }
    // An ok answer may still have added nothing. That counts as a failure, so no success toast
    // appears.
    if (!answer.added) {
      reportError('add', 'add-failed');
      return;
    }
    await refreshProjects();
    pushToast({ severity: 'success', message: t('sidebar.projectRestored', { name }), ttlMs: TOAST_MS });
  }

  async #reporting(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.#needs.reportError('remove', 'remove-failed', errorMessageOf(error));
    }
  }

  #report(operation: ProjectOperation, failure: Extract<IpcResult, { ok: false }>): void {
    this.#needs.reportError(operation, failure.error, failure.message);
  }

  #ask(prompt: RemovalPrompt | null): void {
    // Compared by identity: cancelling with no prompt open notifies nobody, while a new prompt
    // object always does.
    if (prompt === this.#prompt) return;
    this.#prompt = prompt;
    this.#changed.fire();
  }
}

export function useProjectRemoval() {
  const store = useWindowService('projectRemoval');
  const prompt = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { requestRemove, confirm, cancel } = store;
  return { prompt, requestRemove, confirm, cancel };
}
