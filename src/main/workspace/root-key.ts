import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { projectRootKey } from '../../shared/project-names.ts';
import { runWithDeadline } from '../files/deadline.ts';

const LOOK_MS = 2_000; // a folder on a server that is gone does not answer

/** Two paths name the same root when their keys are equal. */
export async function rootKey(path: string): Promise<string> {
  const absolute = resolve(path);
  const looked = await runWithDeadline(() => realpath(absolute), { deadlineMs: LOOK_MS });
  const real = looked.ok ? looked.value : absolute;
  return projectRootKey(real) ?? real;
}
