/*
 * Keeps a window's view of the project settings as a stored copy plus a queue of changes not
 * written yet. The snapshot is the copy with the queue applied, so readers see a change before it
 * is saved. One pass at a time reads the settings if needed and writes the queue; a failure leaves
 * the queue in place and sets a retry. Settings pushed from outside replace the stored copy, and
 * the queue is applied to them again.
 */
import type { AppSettings, AppSettingsPatch } from '../../../../shared/app-settings.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { LastView, ProjectSelection } from '../../../../shared/settings/projects.ts';

// What the window remembers about projects lies in the settings, in whole lists. A change shows at once, and is made
// once more on the list that is stored when it is written: a list that this window has not read yet loses nothing.

export interface RememberedProjects {
  projectSelection?: ProjectSelection | undefined;
  recentProjectRoots: readonly string[];
  expandedProjectRoots: readonly string[];
  pinnedProjectRoots: readonly string[];
  archivedProjectRoots: readonly string[];
  /** By project root key, as is the next one. */
  projectLabels: Readonly<Record<string, string>>;
  lastViewByProject: Readonly<Record<string, LastView>>;
}

/** Gives only the members that it changes. Made again on newer settings, it must come to the same. */
export type ProjectChange = (projects: RememberedProjects) => Partial<RememberedProjects>;

export interface ProjectMemorySnapshot extends RememberedProjects {
  /**
   * 'unreadable' can follow only 'reading', and turns into 'read' as soon as settings arrive by a
   * read or a push.
   */
  state: 'reading' | 'read' | 'unreadable';
}

interface ProjectMemoryNeeds {
  readSettings: () => Promise<AppSettings>;
  /** Rejects when the settings were not changed. */
  patchSettings: (patch: AppSettingsPatch) => Promise<AppSettings>;
  onSettingsUpdated: (handler: (settings: AppSettings) => void) => () => void;
  onUnreadable: (error: unknown) => void;
  /** Changes wait in this window because they could not be written. */
  onWaiting: (error: unknown) => void;
}

/**
 * Stands in for the stored copy until the first settings arrive, so early changes have lists to
 * work on.
 */
const nothing: RememberedProjects = {
  recentProjectRoots: [],
  expandedProjectRoots: [],
  pinnedProjectRoots: [],
  archivedProjectRoots: [],
  projectLabels: {},
  lastViewByProject: {},
};

/**
 * The wait doubles with each failure in a row: 2, 4, 8, 16 and 32 seconds, then 60, because 64 is
 * over the limit.
 */
const FIRST_RETRY_MS = 2000;
const LAST_RETRY_MS = 60_000;

export class ProjectMemory {
  readonly #needs: ProjectMemoryNeeds;
  readonly #changed = new Emitter<void>();
  readonly #stopListening: () => void;
  #stored: RememberedProjects | undefined;
  /**
   * Replaced by a new array, not altered in place, so a write can hold on to the list it started
   * with.
   */
  #changes: readonly ProjectChange[] = [];
  #snapshot: ProjectMemorySnapshot = { ...nothing, state: 'reading' };
  #busy = false;
  #failures = 0;
  #saidWaiting = false;
  #retry: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ProjectMemorySnapshot => this.#snapshot;

  constructor(needs: ProjectMemoryNeeds) {
    this.#needs = needs;
    // A push may arrive while a write is under way and may already contain that write. The queue
    // is then applied a second time, which is why a change has to give the same result when
    // repeated.
    this.#stopListening = needs.onSettingsUpdated((settings) => this.#take(rememberedIn(settings)));
    void this.#sync();
  }

  change = (change: ProjectChange): void => {
    this.#changes = [...this.#changes, change];
    this.#refresh();
    void this.#sync();
  };

  async #sync(): Promise<void> {
    // A change made during a pass needs no pass of its own: the loop below looks at the queue
    // again after each write, and a failed pass leaves a retry behind.
    if (this.#busy) return;
    this.#busy = true;
    clearTimeout(this.#retry);
    try {
      const stored = await this.#read();
      // Takes the stored copy afresh in each round, since a push or the last write may have
      // replaced it.
      while (this.#changes.length > 0) await this.#write(this.#stored ?? stored);
      this.#failures = 0;
      this.#saidWaiting = false;
    } catch (error) {
      this.#fail(error);
    } finally {
      this.#busy = false;
    }
  }

  async #read(): Promise<RememberedProjects> {
    const settings = this.#stored ? undefined : await this.#needs.readSettings();
    // What was pushed meanwhile is newer.
    return this.#stored ?? this.#take(rememberedIn(settings!));
  }

  /**
   * Sends only the members that differ. If the queue comes to nothing, such as a pin set and taken
   * back, no patch is sent and the changes are simply dropped.
   */
  async #write(stored: RememberedProjects): Promise<void> {
    const written = this.#changes;
    const system = differences(stored, applied(stored, written));
    const settings = Object.keys(system).length > 0 ? await this.#needs.patchSettings({ system }) : undefined;
    // Changes added during the await sit behind the written ones and stay: with two written and a
    // third added meanwhile, slice(2) keeps the third. If the patch rejects, this line isn't
    // reached and the whole queue remains.
    this.#changes = this.#changes.slice(written.length);
    this.#take(settings ? rememberedIn(settings) : stored);
  }

  #fail(error: unknown): void {
    if (this.#snapshot.state === 'reading') {
      this.#needs.onUnreadable(error);
      this.#refresh('unreadable');
    }
    // The flag is cleared only when a pass succeeds, so a run of failures gives one notice.
    if (this.#changes.length > 0 && !this.#saidWaiting) {
      this.#saidWaiting = true;
      this.#needs.onWaiting(error);
    }
    this.#retry = setTimeout(() => void this.#sync(), Math.min(FIRST_RETRY_MS * 2 ** this.#failures, LAST_RETRY_MS));
    this.#failures += 1;
  }

  #take(stored: RememberedProjects): RememberedProjects {
    this.#stored = stored;
    this.#refresh('read');
    return stored;
  }

  #refresh(state = this.#snapshot.state): void {
    const next = { ...applied(this.#stored ?? nothing, this.#changes), state };
    // Other settings change far more often than these.
    if (JSON.stringify(next) === JSON.stringify(this.#snapshot)) return;
    this.#snapshot = next;
    this.#changed.fire();
  }

  [Symbol.dispose](): void {
    this.#stopListening();
    clearTimeout(this.#retry);
  }
}

/**
 * Picks out the project members and turns missing lists into empty ones. A missing selection stays
 * undefined, which tells it apart from a chosen one.
 */
function rememberedIn({ system }: AppSettings): RememberedProjects {
  const { projectSelection, recentProjectRoots, expandedProjectRoots, lastViewByProject } = system;
  const { pinnedProjectRoots, archivedProjectRoots, projectLabels } = system;
  return {
    projectSelection,
    recentProjectRoots: recentProjectRoots ?? [],
    expandedProjectRoots: expandedProjectRoots ?? [],
    pinnedProjectRoots,
    archivedProjectRoots,
    projectLabels,
    lastViewByProject: lastViewByProject ?? {},
  };
}

/**
 * Each change sees the result of those before it: adding '/b' and then '/c' to ['/a'] gives ['/a',
 * '/b', '/c'].
 */
const applied = (stored: RememberedProjects, changes: readonly ProjectChange[]): RememberedProjects =>
  changes.reduce((projects, change) => ({ ...projects, ...change(projects) }), stored);

/**
 * Compares by JSON text and returns each differing member whole. A new pin yields just the full
 * pinnedProjectRoots list, so the patch doesn't carry the other members.
 */
function differences(stored: RememberedProjects, wanted: RememberedProjects): NonNullable<AppSettingsPatch['system']> {
  const keys = Object.keys(wanted) as (keyof RememberedProjects)[];
  const changed = keys.filter((key) => JSON.stringify(wanted[key]) !== JSON.stringify(stored[key]));
  return Object.fromEntries(changed.map((key) => [key, wanted[key]]));
}
