import { resolve } from 'node:path';
import { isPathWithin } from '../../shared/path-within.ts';
import { QorHomeConfigurationRefusedWriteError, type QorHomeRefusal } from './home-errors.ts';
import { qorHome } from './qor-home.ts';

// A home that other accounts can change, or whose configuration is half set up, is read but not written. That is
// decided once at the start: only a restart looks again, so no module sees it change under its feet.
const refusals = new Map<string, QorHomeRefusal>();

export function setQorHomeConfigurationRefusedAtBoot(home: string, reason: QorHomeRefusal = 'permissions'): void {
  refusals.set(resolve(home), reason);
}

export const qorHomeRefusalReason = (home: string = qorHome()): QorHomeRefusal | undefined =>
  refusals.get(resolve(home));

export const isQorHomeConfigurationRefused = (home: string = qorHome()): boolean =>
  qorHomeRefusalReason(home) !== undefined;

export const isInRefusedQorHome = (path: string): boolean =>
  [...refusals.keys()].some((home) => isPathWithin(home, resolve(path)));

/** Something installed there would be what the next start cannot trust. */
export function assertQorHomeAcceptsInstalls(): void {
  const home = qorHome();
  const reason = qorHomeRefusalReason(home);
  if (reason) throw new QorHomeConfigurationRefusedWriteError(home, 'install into the Qor folder', reason);
}
