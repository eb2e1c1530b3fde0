/*
 * Holds the choice of one project or all of them, and keeps the remembered lists in step with the
 * open projects. A change in the memory or in the open projects runs #settle, which adopts the
 * saved choice, replaces one whose project is gone, prunes the lists and derives a new snapshot.
 * The select methods set #chosen first, then write to the memory, then settle. Listeners are told
 * only when the snapshot's content differs.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { projectRootKey } from '../../../../shared/project-names.ts';
import {
  type LastView,
  MAX_RECENT_PROJECT_ROOTS,
  type ProjectSelection as Selection,
} from '../../../../shared/settings/projects.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { type OpenProject, type OpenProjects, projectAt } from './open-projects.ts';
import type { ProjectMemory } from './project-memory.ts';
import { hasRoot, toggledRoot, withoutRoot } from './root-lists.ts';

export interface ProjectSelectionSnapshot {
  /** Nothing until the settings and the projects are known. */
  selection: Selection | undefined;
  /**
   * Also undefined when all projects are selected, so selection has to be read to tell that case
   * from "not known yet".
   */
  selectedProject: OpenProject | undefined;
  recentProjectRoots: readonly string[];
  expandedProjectRoots: readonly string[];
}

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projectSelection: ProjectSelection;
  }
}

// Which project the window shows, or all of them; and what it remembers of each.
export class ProjectSelection {
  readonly #memory: ProjectMemory;
  readonly #projects: Pick<OpenProjects, 'subscribe' | 'getSnapshot'>;
  readonly #changed = new Emitter<void>();
  /** Null: decided, without a saved project. */
  #chosen: Selection | null | undefined;
  #snapshot: ProjectSelectionSnapshot;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ProjectSelectionSnapshot => this.#snapshot;

  constructor(memory: ProjectMemory, projects: Pick<OpenProjects, 'subscribe' | 'getSnapshot'>) {
    this.#memory = memory;
    this.#projects = projects;
    // #chosen is still undefined here, so the first snapshot carries the lists but no selection.
    this.#snapshot = this.#derive();
    memory.subscribe(this.#settle);
    projects.subscribe(this.#settle);
  }

  selectRoot = (root: string): void => {
    const project = projectAt(this.#open, root);
    if (!project) throw new Error('project-not-open: only an open project can be selected');
    const { projectRoot } = project;
    // Set before the memory is written, so that a #settle set off by that write already works with
    // the new choice. The root is the open project's own spelling, not the caller's.
    this.#chosen = { kind: 'root', root: projectRoot };
    // Moves the project to the front without a duplicate: recent roots A, B, C and a choice of C
    // become C, A, B, cut to the maximum length.
    this.#memory.change(({ recentProjectRoots: recent }) => ({
      projectSelection: { kind: 'root', root: projectRoot },
      recentProjectRoots: [projectRoot, ...withoutRoot(recent, projectRoot)].slice(0, MAX_RECENT_PROJECT_ROOTS),
    }));
    this.#settle();
  };

  selectAll = (): void => {
    this.#chosen = { kind: 'all' };
    this.#memory.change(() => ({ projectSelection: { kind: 'all' } }));
    this.#settle();
  };

  lastViewFor = (root: string): LastView | undefined => {
    const key = projectRootKey(root);
    const { lastViewByProject } = this.#memory.getSnapshot();
    // Object.hasOwn keeps a key that matches an inherited property name, such as "constructor",
    // from returning something that was never recorded.
    return key !== undefined && Object.hasOwn(lastViewByProject, key) ? lastViewByProject[key] : undefined;
  };

  recordLastView = (root: string, { view, surface }: LastView): void => {
    const key = projectRootKey(root);
    // Reading tolerates a root without a key and gives undefined; writing must not, since there
    // would be no key to store under.
    if (key === undefined) throw new Error('project-root-invalid: a last view needs a project root');
    const last = this.lastViewFor(root);
    if (last && last.view === view && last.surface === surface) return;
    // Leaves surface out altogether instead of storing it as undefined.
    const place = surface === undefined ? { view } : { view, surface };
    this.#memory.change(({ lastViewByProject: views }) => ({ lastViewByProject: { ...views, [key]: place } }));
  };

  isProjectExpanded = (root: string): boolean => hasRoot(this.#memory.getSnapshot().expandedProjectRoots, root);

  setProjectExpanded = (root: string, expanded: boolean): void => {
    if (this.isProjectExpanded(root) === expanded) return;
    this.#memory.change(({ expandedProjectRoots: roots }) => ({
      expandedProjectRoots: toggledRoot(roots, root, expanded),
    }));
  };

  /** The project is no longer open. */
  forgetProject = (root: string): void => {
    // An undefined key equals no stored key, so in that case no last view is dropped; the lists
    // compare by root and do not need it.
    const key = projectRootKey(root);
    this.#memory.change(({ recentProjectRoots, expandedProjectRoots, lastViewByProject }) => ({
      recentProjectRoots: withoutRoot(recentProjectRoots, root),
      expandedProjectRoots: withoutRoot(expandedProjectRoots, root),
      lastViewByProject: Object.fromEntries(Object.entries(lastViewByProject).filter(([other]) => other !== key)),
    }));
  };

  get #open(): readonly OpenProject[] {
    return this.#projects.getSnapshot().projects;
  }

  /**
   * An arrow field, because it is handed over as a listener and needs its own this. #repair and
   * #prune write to the memory, which can lead back here; a nested run finds #chosen already on an
   * open project and does not repair again.
   */
  readonly #settle = (): void => {
    const { state, projectSelection } = this.#memory.getSnapshot();
    // Happens once, as #chosen is never undefined afterwards. Later changes to the saved selection
    // do not move the window.
    if (this.#chosen === undefined && state !== 'reading') this.#chosen = projectSelection ?? null;
    this.#repair();
    // Any state but 'reading' settles the choice, but only 'read' allows roots to be dropped from
    // the lists.
    if (state === 'read') this.#prune();
    const next = this.#derive();
    const keys = Object.keys(next) as (keyof ProjectSelectionSnapshot)[];
    // #derive builds new objects each time, so content is compared. Keeping the old snapshot
    // object spares useSyncExternalStore a needless render.
    if (keys.every((key) => JSON.stringify(next[key]) === JSON.stringify(this.#snapshot[key]))) return;
    this.#snapshot = next;
    this.#changed.fire();
  };

  #repair(): void {
    const chosen = this.#chosen;
    const home = this.#open.find(({ isDefault }) => isDefault);
    // Only a single chosen root can be repaired, and only when a default project is open to take
    // its place; until then the choice is kept.
    if (chosen?.kind !== 'root' || !home || projectAt(this.#open, chosen.root)) return;
    console.warn('[project-selection] the saved project is no longer open; starting in the 기본 프로젝트');
    const selection: Selection = { kind: 'root', root: home.projectRoot };
    this.#chosen = selection;
    this.#memory.change(() => ({ projectSelection: selection }));
  }

  #prune(): void {
    // With no open projects every remembered root would look closed and both lists would be
    // emptied.
    if (this.#open.length === 0) return;
    const isOpen = (root: string) => projectAt(this.#open, root) !== undefined;
    const { recentProjectRoots, expandedProjectRoots } = this.#memory.getSnapshot();
    if ([...recentProjectRoots, ...expandedProjectRoots].every(isOpen)) return;
    this.#memory.change((now) => ({
      recentProjectRoots: now.recentProjectRoots.filter(isOpen),
      expandedProjectRoots: now.expandedProjectRoots.filter(isOpen),
    }));
  }

  #derive(): ProjectSelectionSnapshot {
    const { recentProjectRoots, expandedProjectRoots } = this.#memory.getSnapshot();
    const lists = { recentProjectRoots, expandedProjectRoots };
    if (this.#chosen === undefined || this.#open.length === 0) {
      return { selection: undefined, selectedProject: undefined, ...lists };
    }
    if (this.#chosen?.kind === 'all') return { selection: this.#chosen, selectedProject: undefined, ...lists };
    // Without a match, as when no project was saved, the default project is shown. If there is
    // none either, selection and selectedProject are both undefined.
    const selectedProject = projectAt(this.#open, this.#chosen?.root) ?? this.#open.find(({ isDefault }) => isDefault);
    const selection: Selection | undefined = selectedProject && { kind: 'root', root: selectedProject.projectRoot };
    return { selection, selectedProject, ...lists };
  }
}

export function useProjectSelection() {
  const store = useWindowService('projectSelection');
  const snapshot = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const { selectRoot, selectAll, lastViewFor, recordLastView, isProjectExpanded, setProjectExpanded, forgetProject } =
    store;
  return {
    ...snapshot,
    selectRoot,
    selectAll,
    lastViewFor,
    recordLastView,
    isProjectExpanded,
    setProjectExpanded,
    forgetProject,
  };
}
