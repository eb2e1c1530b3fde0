/*
 * Keeps the task lists of conversations in memory and saves each change through a persistence that
 * is handed in. All changes go through `#change`, which queues them by session, computes a new
 * list, saves it, puts it in the cache and then tells the listeners. Lists in the cache are
 * replaced and not altered in place, and callers and listeners receive copies. `tasksInMetadata`
 * supplies a persistence that keeps the list within the session's own metadata.
 */
import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import type { SessionTask } from '../../../shared/session-rows.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SessionStore } from '../../sessions/session-store.ts';
import { storeOfSession } from '../../sessions/store-of-session.ts';

const log = createLogger('session-tasks');

export interface SessionTasksPersistence {
  /**
   * Synchronous, so `list` can answer at once even when the list is not in memory yet.
   */
  load(sessionId: string): readonly SessionTask[];
  save(sessionId: string, tasks: readonly SessionTask[]): Promise<void>;
}

export type TasksListener = (sessionId: string, tasks: SessionTask[]) => void;

/** A number that names no task, or no place in the list. */
export class TaskPositionError extends CodedError {
  readonly position: number;
  readonly length: number;

  constructor(position: number, length: number) {
    const tasks = length === 1 ? '1 task' : `${length} tasks`;
    super('task-position', `${position} is no position in this list of ${tasks}`);
    this.position = position;
    this.length = length;
  }
}

// The steps that an agent has planned for its conversation. The agent and the user may change the list at the same time:
// each change starts from what the one before has left.
export class SessionTasksStore {
  readonly #persistence: SessionTasksPersistence;
  readonly #lists = new Map<string, readonly SessionTask[]>();
  readonly #changes = new KeyedQueue();
  /**
   * Wrapped in an object, so that a function registered twice has two entries and each unsubscribe
   * removes its own.
   */
  readonly #listeners = new Set<{ notify: TasksListener }>();

  constructor(persistence: SessionTasksPersistence) {
    this.#persistence = persistence;
  }

  list(sessionId: string): SessionTask[] {
    return copyOf(this.#current(sessionId));
  }

  create(sessionId: string, texts: readonly string[]): Promise<SessionTask[]> {
    return this.#change(sessionId, () => texts.map(newTask));
  }

  /** Behind the task of that number; 0 is the front, and without a number it is the end. */
  add(sessionId: string, texts: readonly string[], after?: number): Promise<SessionTask[]> {
    return this.#change(sessionId, (tasks) => {
      // The number of the task to follow equals the place to insert at: after task 2 means place 2
      // when counting from 0. For three tasks 0 to 3 are valid, and 3 is the end. The test runs
      // within the queued change, so it sees the list as it is then.
      const place = after ?? tasks.length;
      if (!Number.isInteger(place) || place < 0 || place > tasks.length) {
        throw new TaskPositionError(place, tasks.length);
      }
      return tasks.toSpliced(place, 0, ...texts.map(newTask));
    });
  }

  edit(
    sessionId: string,
    index: number,
    { text, status }: { text?: string | undefined; status?: SessionTask['status'] | undefined },
  ): Promise<SessionTask[]> {
    return this.#change(sessionId, (tasks) => {
      const place = placeOf(tasks, index);
      const task = tasks[place]!;
      // `with` makes a new array and leaves the cached one alone; the task keeps its id.
      return tasks.with(place, { ...task, content: text ?? task.content, status: status ?? task.status });
    });
  }

  delete(sessionId: string, index: number): Promise<SessionTask[]> {
    return this.#change(sessionId, (tasks) => tasks.toSpliced(placeOf(tasks, index), 1));
  }

  complete(sessionId: string, index: number): Promise<SessionTask[]> {
    // Saves and notifies even when the task is completed already; the agent's tool looks for that
    // case beforehand.
    return this.edit(sessionId, index, { status: 'completed' });
  }

  clear(sessionId: string): Promise<SessionTask[]> {
    return this.#change(sessionId, () => []);
  }

  /** For a session that is removed with everything that was saved of it. */
  forget(sessionId: string): void {
    // Clears the memory only: nothing is saved and no listener is told. A later read loads again
    // whatever the persistence holds.
    this.#lists.delete(sessionId);
  }

  onChange(notify: TasksListener): () => void {
    const entry = { notify };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  #current(sessionId: string): readonly SessionTask[] {
    const known = this.#lists.get(sessionId) ?? this.#persistence.load(sessionId);
    this.#lists.set(sessionId, known);
    return known;
  }

  #change(
    sessionId: string,
    change: (tasks: readonly SessionTask[]) => readonly SessionTask[],
  ): Promise<SessionTask[]> {
    return this.#changes.run(sessionId, async () => {
      // Read when the turn comes, not when the change is asked for; otherwise two quick changes
      // would start from the same list and the later would undo the earlier. If `change` throws,
      // nothing is saved.
      const tasks = change(this.#current(sessionId));
      // Saved before the cache is set: when saving fails, the promise rejects, the old list stays
      // current and no listener hears of a change that did not last.
      await this.#persistence.save(sessionId, tasks);
      this.#lists.set(sessionId, tasks);
      for (const { notify } of [...this.#listeners]) {
        try {
          // Each listener gets its own copy, so none can alter the cache or what the next one
          // sees. The change is saved by now, so a listener that throws is logged and does not
          // fail it.
          notify(sessionId, copyOf(tasks));
        } catch (error) {
          log.warn('session-tasks listener threw: %s', errorMessageOf(error));
        }
      }
      return copyOf(tasks);
    });
  }
}

const newTask = (content: string): SessionTask => ({ id: randomUUID(), content, status: 'pending' });

const copyOf = (tasks: readonly SessionTask[]): SessionTask[] => tasks.map((task) => ({ ...task }));

function placeOf(tasks: readonly SessionTask[], index: number): number {
  // The one place where task numbers become array places: for three tasks 1 to 3 give 0 to 2,
  // while 0, 4 and 1.5 throw.
  if (!Number.isInteger(index) || index < 1 || index > tasks.length) throw new TaskPositionError(index, tasks.length);
  return index - 1;
}

/** Lists lie in the metadata of their sessions; a session that was never saved will be in the first store. */
export function tasksInMetadata(...stores: readonly [SessionStore, ...SessionStore[]]): SessionTasksPersistence {
  // Looked up at each load and save, as a session may have been saved in one of the stores since
  // the last time.
  const storeOf = (sessionId: string) => storeOfSession(stores, sessionId) ?? stores[0];
  return {
    load: (sessionId) => storeOf(sessionId).loadSessionMetadata(sessionId)?.tasks ?? [],
    // The old list is taken out and a new one put in only if it has tasks, so clearing removes the
    // key altogether. Everything else in the metadata is kept.
    save: (sessionId, tasks) =>
      storeOf(sessionId).updateSessionMetadata(sessionId, ({ tasks: _before, ...rest }) => ({
        ...rest,
        ...(tasks.length > 0 && { tasks: [...tasks] }),
      })),
  };
}
