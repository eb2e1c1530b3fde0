/*
 * Asks each distinct memory manager to detach its conversations from a project, and adds up the
 * counts.
 */
import { CodedError } from '../../shared/coded-error.ts';
import { isNonNegativeSafeInteger } from '../../shared/safe-integer.ts';

export interface SessionDetacher {
  detachSessionsFromProject?(root: string): number | Promise<number>;
}

/** How many conversations lost their project. A sum that leaves out a store would tell the user a wrong one. */
export async function detachSessionsFromProject(
  root: string,
  memoryManagers: readonly SessionDetacher[],
): Promise<number> {
  // A manager listed twice would be counted twice.
  const managers = [...new Set(memoryManagers)];
  if (managers.length === 0) throw new CodedError('MEMORY_MANAGER_UNAVAILABLE');
  // Waits for all managers even if one fails. The first failure in their order is then thrown.
  const results = await Promise.allSettled(managers.map((manager) => detach(root, manager)));
  let sum = 0;
  for (const result of results) {
    if (result.status === 'rejected') throw result.reason;
    sum += result.value;
  }
  // Valid counts can still add up to more than a safe integer.
  return assertCount(sum);
}

async function detach(root: string, manager: SessionDetacher): Promise<number> {
  // Inside an async function this becomes a rejection, which `allSettled` collects.
  if (!manager.detachSessionsFromProject) throw new CodedError('MEMORY_DETACH_UNAVAILABLE');
  return assertCount(await manager.detachSessionsFromProject(root));
}

function assertCount(value: unknown): number {
  if (!isNonNegativeSafeInteger(value)) throw new CodedError('MEMORY_DETACH_INVALID_RESULT');
  return value;
}
