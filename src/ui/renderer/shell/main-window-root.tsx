/*
 * Puts the window together from slot lists, which fill the toolbar, the banners, the footer and
 * the overlays. The root passes the appearance from the theme service down by context, feeds
 * shortcut settings into their store, and guards drags for as long as it is mounted. The sidebar
 * button talks to the sidebar service directly and shows only where there are sections but no
 * rail.
 */
import { type ReactNode, useEffect, useSyncExternalStore } from 'react';
import { SHELL_GUTTER } from '../../../shared/shell-geometry.ts';
import { setShortcutSettings } from '../hooks/shortcut-store.ts';
import { useSettingsListener } from '../hooks/use-settings-listener.ts';
import { webSurfaceGuard } from '../hooks/web-surface-guard.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { ErrorBoundary } from '../kit/error-boundary.tsx';
import { Icon } from '../kit/icon.tsx';
import { HostAppearanceProvider } from '../theme/host-appearance.tsx';
import { CustomTitleBar } from './custom-title-bar.tsx';
import { PaneCanvas } from './panes/pane-canvas.tsx';
import { SidebarFrame, useSidebarForm } from './sidebar-frame.tsx';
import { useSlots } from './slot-lists.ts';
import { SlotViews } from './slot-views.tsx';
import { useWindowShortcuts } from './use-window-shortcuts.ts';
import { useWindowService } from './window-services.ts';

// The frame of the main window: title band, sidebar, panes, and what lies above them.
export function MainWindowRoot() {
  const theme = useWindowService('theme');
  const hostAppearance = useSyncExternalStore(theme.subscribe, theme.getSnapshot);
  useSettingsListener(useWindowService('api'), ({ shortcuts }) => setShortcutSettings(shortcuts));
  useWindowShortcuts();
  // The empty list attaches the listeners once, and the function that guardDrags returns removes
  // them on unmount.
  useEffect(guardDrags, []);
  // Overlays sit outside the column of the shell but inside the error boundary, so a failure while
  // rendering them is still caught. The banner column hides when empty, else its gap would remain
  // above the panes.
  return (
    <HostAppearanceProvider value={hostAppearance}>
      <ErrorBoundary onReset={() => {}}>
        <div data-testid="app-shell" className="flex h-full flex-col">
          <CustomTitleBar>
            <SidebarButton />
            <SlotViews slots={useSlots('toolbar')} props={{}} />
          </CustomTitleBar>
          <div
            className="relative flex min-h-0 flex-1"
            style={{ gap: SHELL_GUTTER, padding: SHELL_GUTTER, paddingTop: 0 }}
          >
            <SidebarFrame />
            <div className="flex min-w-0 flex-1 flex-col" style={{ gap: SHELL_GUTTER }}>
              <div className="flex flex-col gap-2 empty:hidden">
                <SlotViews slots={useSlots('banners')} props={{}} />
              </div>
              <PaneCanvas />
            </div>
          </div>
          <SlotViews slots={useSlots('footer')} props={{}} />
        </div>
        <SlotViews slots={useSlots('overlays')} props={{}} />
      </ErrorBoundary>
    </HostAppearanceProvider>
  );
}

// The way to the sidebar in a window that has no room for its rail.
function SidebarButton(): ReactNode {
  const { t } = useI18n();
  const sidebar = useWindowService('sidebar');
  const { hasRail } = useSidebarForm();
  const sections = useSlots('sidebarSections');
  if (hasRail || sections.length === 0) return null;
  return (
    <Button
      variant="ghost"
      className="size-8 px-0!"
      aria-label={t('pane.showSidebar')}
      title={t('pane.showSidebar')}
      data-testid="sidebar-show"
      onClick={() => sidebar.toggle(true)}
    >
      <Icon name="panelLeft" />
    </Button>
  );
}

// A page that lies in the window would swallow what is dragged over it.
function guardDrags(): () => void {
  // Does nothing at first, so end can run before a drag has begun.
  let release = () => {};
  const begin = () => {
    // A drag whose end was not seen is let go first, or its release function would be lost.
    release();
    release = webSurfaceGuard.beginPointerGesture();
  };
  // Runs twice when a drag from this window is dropped in it, on drop and on dragend, so the
  // release function has to bear a second call.
  const end = () => release();
  window.addEventListener('dragstart', begin);
  window.addEventListener('dragend', end);
  window.addEventListener('drop', end);
  return () => {
    // A drag in progress must not keep the guard on after unmount.
    end();
    window.removeEventListener('dragstart', begin);
    window.removeEventListener('dragend', end);
    window.removeEventListener('drop', end);
  };
}
