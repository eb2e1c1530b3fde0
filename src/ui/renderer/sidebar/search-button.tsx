/*
 * Sidebar button that opens the unified search and then calls onDone; it renders nothing in a
 * window without that service.
 */
import { use } from 'react';
import { useShortcutLabel } from '../hooks/shortcut-store.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Icon } from '../kit/icon.tsx';
import { Kbd } from '../kit/kbd.tsx';
import { WindowServicesContext } from '../shell/window-services.ts';
import { SidebarViewButton } from './views/view-button.tsx';

export function SearchButton({ collapsed, onDone }: { collapsed: boolean; onDone: () => void }) {
  const { t } = useI18n();
  const { unifiedSearch } = use(WindowServicesContext);
  const shortcut = useShortcutLabel('app.search');
  // Has to stay below the hooks, because React needs the same hooks to run in the same order on
  // each render.
  if (!unifiedSearch) return null;
  return (
    <SidebarViewButton
      label={t('shortcuts.label.search')}
      icon={<Icon name="search" />}
      collapsed={collapsed}
      testId="sidebar-search"
      trailing={shortcut && <Kbd>{shortcut}</Kbd>}
      onClick={() => {
        unifiedSearch.open();
        onDone();
      }}
    />
  );
}
