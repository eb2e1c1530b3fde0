/*
 * Keeps the list of open projects for the window and tells subscribers when it changes. The
 * constructor starts the first read, and each refresh asks again, checks the answer entry by entry
 * and replaces the snapshot if its content differs. A failed read never empties a list that was
 * read before, so the state does not leave 'ready' once it is reached.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { isRecord } from '../../../../shared/is-record.ts';
import { projectBasename, projectRootEquals } from '../../../../shared/project-names.ts';
import { useWindowService } from '../../shell/window-services.ts';

export interface OpenProject {
  projectRoot: string;
  projectName: string;
  /** The workspace of the application itself, which is always there. */
  isDefault: boolean;
}

export interface OpenProjectsSnapshot {
  state: 'loading' | 'ready' | 'unavailable';
  projects: readonly OpenProject[];
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projects: OpenProjects;
  }
}

// The folders that the user has opened for the agent.
export class OpenProjects {
  readonly #listRoots: () => Promise<unknown>;
  readonly #changed = new Emitter<void>();
  #snapshot: OpenProjectsSnapshot = { state: 'loading', projects: [] };
  /**
   * Numbers the reads, so that only the newest one may write its result.
   */
  #latest = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): OpenProjectsSnapshot => this.#snapshot;

  constructor(listRoots: () => Promise<unknown>) {
    this.#listRoots = listRoots;
    void this.refresh();
  }

  refresh = async (): Promise<void> => {
    this.#latest += 1;
    const mine = this.#latest;
    // A rejected call and an answer of the wrong shape both end as undefined.
    const projects = await this.#listRoots().then(parseProjects, (error: unknown) => {
      console.warn('[qor] the projects could not be listed:', error);
    });
    // Two refreshes can answer out of order: if the second has started, the first is dropped even
    // when it arrives last.
    if (mine !== this.#latest) return;
    // A list that was read before is better than none.
    if (projects) this.#change({ state: 'ready', projects });
    else if (this.#snapshot.state !== 'ready') this.#change({ state: 'unavailable', projects: [] });
  };

  get = (root: string | null | undefined): OpenProject | undefined => projectAt(this.#snapshot.projects, root);

  #change(snapshot: OpenProjectsSnapshot): void {
    // Equal content keeps the old object, so a refresh that brings nothing new causes no render.
    if (JSON.stringify(snapshot) === JSON.stringify(this.#snapshot)) return;
    this.#snapshot = snapshot;
    this.#changed.fire();
  }
}

/**
 * Roots are matched with projectRootEquals, so use this instead of comparing the strings.
 */
export const projectAt = (projects: readonly OpenProject[], root: string | null | undefined): OpenProject | undefined =>
  projects.find(({ projectRoot }) => projectRootEquals(projectRoot, root));

function parseProjects(answer: unknown): OpenProject[] | undefined {
  // Takes a bare array as well as a record that holds it under roots.
  const roots = isRecord(answer) ? answer.roots : answer;
  // No array means the read failed; an empty array is a valid answer and gives a ready list
  // without projects.
  if (!Array.isArray(roots)) return undefined;
  return roots.flatMap((root): OpenProject[] => {
    // An entry without a usable root is left out, and the rest of the list still counts.
    if (!isRecord(root) || typeof root.projectRoot !== 'string' || !root.projectRoot) return [];
    const { projectRoot, projectName, isDefault } = root;
    // A missing or empty name falls back to the last part of the folder's path.
    const name = typeof projectName === 'string' && projectName ? projectName : projectBasename(projectRoot);
    return [{ projectRoot, projectName: name, isDefault: isDefault === true }];
  });
}

export function useOpenProjects(): OpenProjectsSnapshot {
  const projects = useWindowService('projects');
  return useSyncExternalStore(projects.subscribe, projects.getSnapshot);
}
