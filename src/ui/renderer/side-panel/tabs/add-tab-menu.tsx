/*
 * Puts the launcher's items into a dropdown menu behind an icon button. `LauncherItems` decides
 * which kinds are offered and hands over the content and the `open` callback of each; here they
 * are only wrapped in a `MenuItem`, so choosing one calls `onOpen` with its kind.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu.tsx';
import { LauncherItems } from './launcher-items.tsx';
import type { SideTabKind } from './side-tab.ts';

export function AddTabMenu({ onOpen }: { onOpen: (kind: SideTabKind) => void }) {
  const { t } = useI18n();
  // Serves as accessible name and as tooltip, since the button itself shows nothing but an icon.
  const label = t('chatPreviewRail.launcher.addTab');
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button
          variant="ghost"
          className="size-7! px-0! text-muted-foreground hover:text-foreground"
          data-testid="chat-side-panel-add-tab"
          aria-label={label}
          title={label}
        >
          <Icon name="add" />
        </Button>
      </MenuTrigger>
      <MenuContent align="end" className="min-w-56" data-testid="chat-side-panel-launcher-menu">
        <LauncherItems
          onOpen={onOpen}
          renderItem={({ kind }, content, open) => (
            <MenuItem data-testid={`chat-side-panel-launcher-menu-${kind}`} onSelect={open}>
              {content}
            </MenuItem>
          )}
        />
      </MenuContent>
    </Menu>
  );
}
