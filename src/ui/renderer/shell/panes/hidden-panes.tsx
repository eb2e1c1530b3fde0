/*
 * Offers a button that counts the hidden panes and a menu that leads to them. The outer component
 * filters the panes of the layout; the menu adds their titles and the attention marks, and
 * choosing an entry focuses that pane through the layout service.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu.tsx';
import { usePaneLayout } from './pane-layout.ts';
import { usePaneTitles } from './pane-titles.ts';
import { useAttention } from '../use-attention.ts';
import { useWindowService } from '../window-services.ts';

// While one pane has the canvas: the way to the others, and a mark when one of them waits for the user.
export function HiddenPanes(): ReactNode {
  const { panes } = usePaneLayout();
  const hidden = panes.filter((pane) => pane.hidden);
  // The menu and its hooks exist only while at least one pane is hidden; otherwise the result is
  // false, which React draws as nothing.
  return hidden.length > 0 && <HiddenPanesMenu paneIds={hidden.map(({ id }) => id)} />;
}

function HiddenPanesMenu({ paneIds }: { paneIds: readonly string[] }) {
  const { t } = useI18n();
  const layout = useWindowService('paneLayout');
  // A pane that is missing from this map is listed as a new chat.
  const titles = usePaneTitles();
  const { hiddenPaneIds: waiting } = useAttention();
  // One waiting pane is enough to change the button's label and icon; the menu then marks the
  // entries concerned.
  const needsUser = paneIds.some((id) => waiting.has(id));
  const label = needsUser ? t('pane.hiddenNeedsYou') : t('pane.hiddenPanes', { count: paneIds.length });
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button
          variant="ghost"
          className="relative h-7 gap-1! px-1.5!"
          data-testid="pane-hidden-panes"
          data-needs-user={needsUser}
          aria-label={label}
          title={label}
        >
          <Icon name="layers" className="text-muted-foreground" />
          <span className="text-meta tabular-nums">{paneIds.length}</span>
          {needsUser && <Icon name="alert" className="text-warning" />}
        </Button>
      </MenuTrigger>
      <MenuContent align="end" className="max-w-80">
        {paneIds.map((id) => (
          <MenuItem key={id} onSelect={() => layout.focus(id)}>
            <span className="truncate">{titles.get(id) ?? t('mainToolbar.newChat')}</span>
            {waiting.has(id) && <Icon name="alert" className="ml-auto text-warning" />}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  );
}
