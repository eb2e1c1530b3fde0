import type { WindowServices } from '../shell/window-services.ts';

type Places = Pick<WindowServices, 'mainSurfaces' | 'sideTabSinks' | 'paneLayout'>;

/** The terminals of the window: in its main area, and in the side panels of its panes. */
export function openTerminals({ mainSurfaces, sideTabSinks, paneLayout }: Places): Set<string> {
  const sideTabs = paneLayout.getSnapshot().groups.flatMap(({ id }) => [...(sideTabSinks.get(id)?.snapshot() ?? [])]);
  const tabs = [...mainSurfaces.getSnapshot(), ...sideTabs];
  return new Set(tabs.filter(({ kind }) => kind === 'terminal').map(({ tabId }) => tabId));
}
