/*
 * Fetches announcements when the interface has loaded and again at an interval, filters and sorts
 * them, and sends the result to the main window. The push closure remembers what went to which
 * page load, so an unchanged result is not sent twice. A failed fetch goes the same way with an
 * empty list, which clears what the window shows. The interval timer is handed to the shutdown
 * cleanups.
 */
import type { AppWindow, PageContents } from '../../desktop/types.ts';
import type { Announcement } from '../../shared/announcement.ts';
import { resolveEnvBackedBoolean } from '../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { MARKETPLACE } from '../../shared/ipc-channels.ts';
import type { MarketplaceSettings } from '../../shared/settings/marketplace.ts';
import { emit } from '../ipc/handle.ts';
import { registerShutdownCleanup } from '../lifecycle/shutdown-state.ts';
import { createLogger } from '../logging/logger.ts';
import { isSplashUrl } from '../windows/splash.ts';

const log = createLogger('announcements');

type ShownWindow = Pick<AppWindow, 'destroyed'> & {
  readonly contents: Pick<PageContents, 'id' | 'destroyed' | 'loading' | 'url' | 'on' | 'send'>;
};

export interface AnnouncementCheckNeeds {
  getMainWindow: () => ShownWindow | undefined;
  settingsService: { get(section: 'marketplace'): Readonly<MarketplaceSettings> };
  listAnnouncements: () => Promise<readonly Announcement[]>;
  intervalMs: number;
}

/** Shows the main window what the makers have to say, now and then, as long as the user wants to hear of news at all. */
export function startAnnouncementChecks(needs: AnnouncementCheckNeeds): void {
  const { getMainWindow, settingsService, listAnnouncements, intervalMs } = needs;
  const wantsNews = settingsService.get('marketplace').updateCheckEnabled;
  // Decided once, at the start: a later change of this setting neither starts nor stops the
  // checks.
  if (!resolveEnvBackedBoolean('marketplace.updateCheckEnabled', wantsNews)) return;

  const push = createPush(getMainWindow);
  const check = async () => {
    try {
      const all = await listAnnouncements();
      // Read anew at each check, so a dismissal counts from the next one on.
      const dismissed = new Set(settingsService.get('marketplace').dismissedAnnouncementIds);
      const visible = newestFirst(all.filter((each) => isCurrent(each) && !dismissed.has(String(each.id))));
      // Sorted, so that the same ids in another order do not look like a change.
      if (push(visible, [...dismissed].sort())) {
        log.info('announcement-check: %d announcement(s) active', visible.length);
      } else log.debug('announcement-check: no change (%d)', visible.length);
    } catch (error) {
      const reason = errorMessageOf(error);
      // The first failure clears the window and warns; while it lasts, the empty list is already
      // known to the page and only a debug line follows.
      if (push([], [])) log.warn('announcement-check: error; cleared announcements: %s', reason);
      else log.debug('announcement-check: still unavailable: %s', reason);
    }
  };

  whenInterfaceLoaded(getMainWindow(), () => void check());
  if (intervalMs <= 0) return;
  // Without unref the timer alone would keep the process alive.
  const timer = setInterval(() => void check(), intervalMs).unref();
  registerShutdownCleanup('marketplace-announcement-timer', () => clearInterval(timer));
}

/** A list may be an old one, kept while the service cannot be reached. A time that cannot be read sets no limit. */
function isCurrent({ startsAt, endsAt }: Announcement): boolean {
  const now = Date.now();
  // Comparisons with NaN are false, so an absent or unreadable time excludes nothing. An end equal
  // to now already counts as over.
  return !(Date.parse(startsAt ?? '') > now || Date.parse(endsAt ?? '') <= now);
}

/**
 * An unreadable time becomes 0 and so sorts behind the later dates; equal times are ordered by the
 * higher id.
 */
const timeOf = ({ createdAt }: Announcement): number => Date.parse(createdAt) || 0;

const newestFirst = (list: readonly Announcement[]): Announcement[] =>
  list.toSorted((a, b) => timeOf(b) - timeOf(a) || b.id - a.id);

/** Answers whether anything was sent: the same list goes to the same page only once. */
function createPush(getMainWindow: AnnouncementCheckNeeds['getMainWindow']) {
  // Gives each page load a number. The weak keys let closed pages be collected.
  const pages = new WeakMap<object, number>();
  let count = 0;
  let last: string | undefined;

  const targetOf = (window: ShownWindow | undefined): string => {
    if (!window) return 'none';
    const { contents } = window;
    if (!pages.has(contents)) {
      pages.set(contents, (count += 1));
      contents.on('did-finish-load', () => pages.set(contents, (count += 1))); // loaded anew, it knows of nothing
    }
    return `webContents:${pages.get(contents)}`;
  };

  return (visible: readonly Announcement[], dismissed: readonly string[]): boolean => {
    const window = getMainWindow();
    // The page number is part of the fingerprint: after a reload it goes from 1 to 2, say, and the
    // same list is sent again.
    const fingerprint = JSON.stringify([targetOf(window), visible, dismissed]);
    if (fingerprint === last || !window || window.destroyed || window.contents.destroyed) return false;
    emit(window, MARKETPLACE.announcements, visible);
    // Set after sending, so a list that found no living window is tried again at the next check.
    last = fingerprint;
    return true;
  };
}

function whenInterfaceLoaded(window: ShownWindow | undefined, run: () => void): void {
  const contents = window && !window.destroyed ? window.contents : undefined;
  if (!contents || !(contents.loading() || isSplashUrl(contents.url()))) return run();
  const off = contents.on('did-finish-load', () => {
    // The splash finishes loading first; the listener stays until a load that is not the splash,
    // then removes itself and runs once.
    if (isSplashUrl(contents.url())) return;
    off();
    run();
  });
}
