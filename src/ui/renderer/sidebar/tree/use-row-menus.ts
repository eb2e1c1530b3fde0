/*
 * Opens the menu that fits the row under the pointer. The handler takes a contextmenu event and
 * the row it fell on, and asks the actions for the commands. Keys and buttons reach the same
 * handler by way of a made-up event, so there is one path for all of them.
 */
import type { MouseEvent } from 'react';
import { t } from '../../../../i18n/runtime.ts';
import { useDynamicMenu, useNativeContextMenu } from '../../hooks/native-menus.ts';
import { sessionName } from '../sessions/session-name.ts';
import type { TreeActions } from './tree-actions.ts';
import type { TreeRow } from './tree-rows.ts';

/** Whoever asks by key or by a button gets the menu that a right click on the row opens. */
export function askForMenu(element: HTMLElement): void {
  const { left, bottom } = element.getBoundingClientRect();
  const place = { clientX: left + 16, clientY: bottom };
  // It has to bubble to reach a handler placed above the element. The constructor is taken from
  // window because the plain name is React's type here.
  element.dispatchEvent(new window.MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...place }));
}

export function useRowMenus(actions: TreeActions) {
  const showContextMenu = useNativeContextMenu();
  const showDynamicMenu = useDynamicMenu();
  return (event: MouseEvent, row: TreeRow | undefined): void => {
    // No row means the empty part of the tree, which has commands of its own.
    if (!row) showContextMenu(event, 'conversation', actions.treeCommands());
    else if (row.type === 'group') showContextMenu(event, 'project', actions.projectCommands(row.project, row.key));
    else if (row.type !== 'entry' && row.type !== 'pane-chat') return;
    else if (row.entry.kind === 'session') {
      const { session } = row.entry;
      const commands = actions.sessionCommands(session, row.key, sessionName(session, t));
      showContextMenu(event, 'conversation', commands);
    } else {
      event.preventDefault();
      const place = { x: event.clientX, y: event.clientY };
      void showDynamicMenu(place, actions.surfaceMenu(row.entry.surface)).catch(() => {}); // no menu is drawn
    }
  };
}
