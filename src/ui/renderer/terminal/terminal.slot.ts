/*
 * Registers the terminal with the window in two ways: as a service that builds the tabs and wires
 * them to the services around them, and as a main view whose pane is loaded lazily.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { followJumpToUnread } from './jump-to-unread.ts';
import { openTerminals } from './open-tabs.ts';
import { TerminalTabs } from './terminal-tabs.ts';

function createTerminalTabs(services: WindowServices): Partial<WindowServices> {
  const { api, mainSurfaces, sideTabSinks, surfaceCommands } = services;
  // The services are handed to openTerminals when the tabs ask, not while they are being built.
  const tabs = new TerminalTabs({ api: api.terminal, openTerminals: () => openTerminals(services) });
  mainSurfaces.subscribe(tabs.follow);
  sideTabSinks.onChanged(tabs.follow);
  followJumpToUnread(tabs, surfaceCommands.open);
  // One object stands under both keys, so their readers share the same state.
  return { terminalTabs: tabs, terminalStates: tabs };
}

export default defineSlots({
  services: [{ key: 'terminal-tabs', order: 30, create: createTerminalTabs }],
  mainViews: [
    {
      key: 'terminal',
      order: 90,
      titleKey: 'sidebar.view.terminal',
      icon: 'terminal',
      ownFrame: true,
      view: lazy(() => import('./terminal-pane.tsx')),
    },
  ],
});
