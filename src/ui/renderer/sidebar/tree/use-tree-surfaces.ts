/*
 * Turns the main surfaces, apart from folders, into tree entries that carry a page title, a
 * favicon and the time they were first seen. A caller can pass these entries to querySurfaces
 * together with the map from paneSessionsOf, which joins the two by tabId. The first-seen times
 * sit in a map at module level, so they outlast the component that uses the hook.
 */
import { use, useMemo, useSyncExternalStore } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { useMainSurfaces } from '../../shell/surfaces/main-surfaces.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';
import { noPageTitles } from '../neighbours.ts';
import type { SidebarSurface } from '../sessions/sessions-list.ts';
import type { TreeSurface } from './tree-entries.ts';

// Nobody notes when a page or terminal was opened, so the sidebar remembers when it first saw it.
const firstSeen = new Map<string, number>();

/**
 * Date.now() counts on the first call for a tab only. Later calls return the stored time, so an
 * entry keeps its place in time when new titles make the memo run again.
 */
function openedAt(tabId: string): number {
  const seen = firstSeen.get(tabId) ?? Date.now();
  firstSeen.set(tabId, seen);
  return seen;
}

export function useTreeSurfaces(): readonly TreeSurface[] {
  const surfaces = useMainSurfaces();
  const { pageTitles = noPageTitles } = use(WindowServicesContext);
  const titles = useSyncExternalStore(pageTitles.subscribe, pageTitles.getSnapshot);
  return useMemo(
    () =>
      surfaces.flatMap(({ tabId, kind, ordinal, url, projectRoot }): TreeSurface[] => {
        if (kind === 'folder') return [];
        const { title, faviconDataUrl } = titles.get(tabId) ?? {};
        return [{ tabId, kind, ordinal, url, projectRoot, title, faviconDataUrl, openedAt: openedAt(tabId) }];
      }),
    [surfaces, titles],
  );
}

/** The main process notes in the saved layout which conversation belongs to a page or terminal. */
export function paneSessionsOf({ system: { mainLayout } }: AppSettings): ReadonlyMap<string, string> {
  // A tab can be in both lists. Later pairs win in a Map, so a binding in surfaces replaces the
  // one in openSurfaces, while a record without a paneSessionId is dropped and replaces nothing.
  const records = mainLayout ? [...mainLayout.openSurfaces, ...Object.values(mainLayout.surfaces)] : [];
  return new Map(
    records.flatMap(({ tabId, binding }) => (binding?.paneSessionId ? [[tabId, binding.paneSessionId] as const] : [])),
  );
}

export const querySurfaces = (
  surfaces: readonly TreeSurface[],
  paneSessions: ReadonlyMap<string, string>,
): SidebarSurface[] =>
  surfaces.map(({ tabId, projectRoot, openedAt: at }) => {
    const bound = paneSessions.get(tabId);
    return { id: tabId, projectRoot, modifiedAt: new Date(at).toISOString(), boundSessionIds: bound ? [bound] : [] };
  });
