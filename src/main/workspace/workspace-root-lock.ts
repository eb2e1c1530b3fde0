import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { projectRootKey } from '../../shared/project-names.ts';

const queue = new KeyedQueue();

/** Adding and removing one folder wait for each other. Not re-entrant. */
export const withWorkspaceRootLock = <T>(root: string, work: () => T | Promise<T>): Promise<T> =>
  queue.run(projectRootKey(root) ?? root, work);
