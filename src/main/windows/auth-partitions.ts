/*
 * Empties the partitions that hold sign-ins, and gives session cookies an expiry so that they
 * outlast a restart. The map of running cleanups lets others ask whether a partition is being
 * emptied before they open it.
 */
import type { DesktopShell } from '../../desktop/shell.ts';
import type { Cookie, StoragePartition } from '../../desktop/types.ts';

// Where a plugin's sign-in is kept: a storage of its own for each, apart from all others.
const cleanups = new Map<string, number>();

export const isAuthPartitionCleanupInProgress = (partition: string): boolean => cleanups.has(partition);

export async function clearAuthPartition(shell: Pick<DesktopShell, 'partition'>, partition: unknown): Promise<void> {
  if (typeof partition !== 'string' || partition === '') {
    throw new TypeError('clearAuthPartition: partition must be a non-empty string');
  }
  // Counted, since cleanups of one partition may overlap: two make 2, the first to finish leaves
  // 1, and the partition stays marked until the second is done.
  cleanups.set(partition, (cleanups.get(partition) ?? 0) + 1);
  try {
    await shell.partition(partition).clear();
  } finally {
    const left = (cleanups.get(partition) ?? 1) - 1;
    if (left > 0) cleanups.set(partition, left);
    else cleanups.delete(partition);
  }
}

/** Thirty days: many sites keep a sign-in for the session alone, which a restart of the application would end. */
export const RETAINED_SESSION_COOKIE_TTL_SECONDS = 30 * 24 * 60 * 60;

export async function retainSessionCookiesAcrossRestart(
  partition: Pick<StoragePartition, 'setCookie'>,
  cookies: readonly Cookie[],
  now = Date.now(),
): Promise<number> {
  // A negative `expires` marks a session cookie. One whose domain is empty is left out, as no URL
  // could be built for it.
  const ofSession = cookies.filter(({ expires, domain }) => expires < 0 && hostOf(domain) !== '');
  // Cookies count in seconds, `now` in milliseconds.
  const expires = Math.floor(now / 1000) + RETAINED_SESSION_COOKIE_TTL_SECONDS;
  for (const { name, value, domain, path = '/', secure, httpOnly, sameSite } of ofSession) {
    const url = `${secure ? 'https' : 'http'}://${hostOf(domain)}${path}`;
    // A leading dot means that subdomains get the cookie too. Without it `domain` is left out,
    // which keeps the cookie to the host in `url`.
    const isForSubdomains = domain.startsWith('.');
    await partition.setCookie({
      url,
      name,
      value,
      path,
      secure,
      httpOnly,
      expires,
      ...(sameSite && { sameSite }),
      ...(isForSubdomains && { domain }),
    });
  }
  return ofSession.length;
}

const hostOf = (domain: string): string => domain.replace(/^\./, '').toLowerCase();
