/*
 * Mounts the side panel of one chat and binds the keys that open tabs in it. The store comes from
 * the window's sidePanels service by chat group id, and may be undefined while the pane has none.
 * The component tells that store which conversation the pane shows, then hands it to the lazily
 * loaded rail. Key presses go straight to the store, so they work before the rail has been loaded.
 */
import { lazy, Suspense, useEffect, useState, useSyncExternalStore } from 'react';
import type { ShortcutId } from '../../../shared/shortcuts.ts';
import type { SidePanelSlotProps } from '../chat/slots.ts';
import { matchesShortcut } from '../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../kit/test-ids.ts';
import { usePane } from '../shell/panes/pane-context.ts';
import { useWindowService } from '../shell/window-services.ts';
import type { SidePanelStore } from './side-panel-store.ts';
import { useOptionalPages } from './tabs/use-optional-pages.ts';
import type { SideTabKind } from './tabs/side-tab.ts';

/**
 * React.lazy expects a module with a default export, so the named component is wrapped in one.
 */
const ChatPreviewRail = lazy(async () => ({ default: (await import('./chat-preview-rail.tsx')).ChatPreviewRail }));

/** Most of the panel is read with its first opening. */
export function SidePanelOfChat(props: SidePanelSlotProps) {
  const { chatGroupId, pane, open } = props;
  const panels = useWindowService('sidePanels');
  const panel = useSyncExternalStore(panels.subscribe, () => panels.get(chatGroupId));
  const { currentSessionId } = useSyncExternalStore(pane.sessions.subscribe, pane.sessions.getSnapshot);
  const [wasOpen, setWasOpen] = useState(open);
  // Setting state during render makes React render again at once. The flag is never reset, so
  // closing the panel keeps the rail mounted with its state.
  if (open && !wasOpen) setWasOpen(true);
  useEffect(() => panel?.follow(currentSessionId), [panel, currentSessionId]);
  // This must stay above the early return: hooks need a fixed order, and a shortcut has to reach a
  // panel that was never open.
  useTabShortcuts(panel, pane.sessions.getSnapshot().currentSessionProject.projectRoot);
  if (!panel || !wasOpen) return null;
  return (
    <Suspense>
      <ChatPreviewRail {...props} panel={panel} />
    </Suspense>
  );
}

const SHORTCUTS: readonly [ShortcutId, SideTabKind][] = [
  ['workspace.openReview', 'review'],
  ['workspace.openBrowser', 'browser'],
  ['workspace.openFile', 'file'],
  ['workspace.openSubagent', 'subagent'],
  ['workspace.openSideChat', 'side-chat'],
];

/** They open a tab beside the chat in use, and rest while a dialog or a question has the page. */
function useTabShortcuts(panel: SidePanelStore | undefined, projectRoot: string | undefined): void {
  const { focused } = usePane();
  const showsPages = useOptionalPages() !== undefined;
  useEffect(() => {
    if (!focused || !panel) return undefined;
    // Returning before preventDefault leaves the key its normal effect, for example while a
    // blocking overlay is in the page.
    const press = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing) return;
      const kind = SHORTCUTS.find(([id]) => matchesShortcut(id, event))?.[1];
      if (!kind || (kind === 'browser' && !showsPages) || document.querySelector(blockingOverlaySelector)) return;
      event.preventDefault();
      panel.openKind(kind, projectRoot ?? null);
      panel.openPanel();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [focused, panel, projectRoot, showsPages]);
}
