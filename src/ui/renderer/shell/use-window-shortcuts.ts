/*
 * Maps window-wide key presses to actions on the panes, surfaces, navigation and sidebar. A key
 * press first has to match a shortcut; only then is the page searched for a blocking overlay, and
 * only an action that really runs suppresses the browser's default.
 */
import { useEffect } from 'react';
import { matchesShortcut } from '../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../kit/test-ids.ts';
import type { PaneEdge } from './panes/pane-tree.ts';
import { useSidebarForm } from './sidebar-frame.tsx';
import { useWindowService } from './window-services.ts';

const steps: [id: 'pane.moveLeft' | 'pane.moveRight' | 'pane.moveUp' | 'pane.moveDown', edge: PaneEdge][] = [
  ['pane.moveLeft', 'left'],
  ['pane.moveRight', 'right'],
  ['pane.moveUp', 'top'],
  ['pane.moveDown', 'bottom'],
];

// The keys that arrange the window. They rest while a dialog or a question has the page.
export function useWindowShortcuts(): void {
  const layout = useWindowService('paneLayout');
  const surfaces = useWindowService('surfaceCommands');
  const navigation = useWindowService('viewNavigation');
  const sidebar = useWindowService('sidebar');
  const over = useSidebarForm().form === 'over';
  useEffect(() => {
    const actionFor = (event: KeyboardEvent): (() => unknown) | undefined => {
      // Read at the key press, so the action goes to the pane that has focus then, not when the
      // listener was attached.
      const { focusedId } = layout.getSnapshot();
      // The first match wins, and pane moves come before the other shortcuts.
      const step = steps.find(([id]) => matchesShortcut(id, event));
      if (step) return () => layout.stepPane(focusedId, step[1]);
      if (matchesShortcut('pane.toggleMaximize', event)) return () => layout.toggleMaximize(focusedId);
      if (matchesShortcut('surface.reopenClosed', event)) return surfaces.reopenClosed;
      if (matchesShortcut('project.openHome', event)) return () => navigation.handleViewSelect('project-home');
      if (matchesShortcut('sidebar.toggleVisibility', event)) return () => sidebar.toggle(over);
      return undefined;
    };
    const press = (event: KeyboardEvent) => {
      // A key that another handler has already taken, or that belongs to text being composed, is
      // left alone.
      if (event.defaultPrevented || event.isComposing) return;
      const action = actionFor(event);
      if (!action || document.querySelector(blockingOverlaySelector)) return;
      event.preventDefault();
      action();
    };
    window.addEventListener('keydown', press);
    // Changing the sidebar form replaces the listener, since `over` is fixed inside it.
    return () => window.removeEventListener('keydown', press);
  }, [layout, surfaces, navigation, sidebar, over]);
}
