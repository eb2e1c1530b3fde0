import { Suspense, useSyncExternalStore } from 'react';
import { SHELL_GUTTER } from '../../../shared/shell-geometry.ts';
import { setShortcutSettings } from '../hooks/shortcut-store.ts';
import { useSettingsListener } from '../hooks/use-settings-listener.ts';
import { ErrorBoundary } from '../kit/error-boundary.tsx';
import { HostAppearanceProvider } from '../theme/host-appearance.tsx';
import { CustomTitleBar } from './custom-title-bar.tsx';
import { useSlots } from './slot-lists.ts';
import { SlotViews } from './slot-views.tsx';
import { useWindowService } from './window-services.ts';

// The frame of the main window: title band, sidebar, panes, and what lies above them.
export function MainWindowRoot() {
  const theme = useWindowService('theme');
  const hostAppearance = useSyncExternalStore(theme.subscribe, theme.getSnapshot);
  useSettingsListener(useWindowService('api'), ({ shortcuts }) => setShortcutSettings(shortcuts));
  const sections = useSlots('sidebarSections');
  return (
    <HostAppearanceProvider value={hostAppearance}>
      <ErrorBoundary onReset={() => {}}>
        <div className="flex h-full flex-col">
          <CustomTitleBar>
            <span className="flex-1" />
            <SlotViews slots={useSlots('toolbarStatus')} props={{}} />
          </CustomTitleBar>
          <div className="flex min-h-0 flex-1" style={{ gap: SHELL_GUTTER, padding: SHELL_GUTTER, paddingTop: 0 }}>
            {sections.length > 0 && (
              <nav className="flex w-[248px] shrink-0 flex-col">
                <SlotViews
                  slots={sections}
                  props={{ collapsed: false, overlay: false, onToggle: () => {}, onDone: () => {} }}
                />
              </nav>
            )}
            <MainPane />
          </div>
        </div>
        <SlotViews slots={useSlots('overlays')} props={{}} />
      </ErrorBoundary>
    </HostAppearanceProvider>
  );
}

function MainPane() {
  const home = useSlots('mainViews').find(({ key }) => key === 'home');
  return (
    <main className="min-w-0 flex-1 overflow-hidden rounded-card border border-border-subtle bg-background">
      {home && (
        <ErrorBoundary boundaryName="home" onReset={() => {}}>
          <Suspense>
            <home.view viewKey="home" paneId="main" focused />
          </Suspense>
        </ErrorBoundary>
      )}
    </main>
  );
}
