/*
 * A button that gathers what the composer can offer and shows it as a menu beside itself. A click
 * opens it directly, while the slashPickerOpen flag lets other code ask for the same. Both ways
 * load the sources afresh, build the menu and wait for it to be shown, then set the flag back
 * through the callback.
 */
import { useEffect, useRef } from 'react';
import type { ChatGroupSurface } from '../../../../bridge/globals.ts';
import { useDynamicMenu } from '../../hooks/native-menus.ts';
import { useShortcutLabel } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { composerMenu, type ComposerOffers } from './composer-menu.ts';
import { loadSlashSources, orNothing } from './slash-sources.ts';

export interface SlashPickerTriggerProps extends ComposerOffers {
  onInsertSlashCommand: (text: string) => void;
  /**
   * Without it the menu is built with an empty list of custom commands.
   */
  loadCustomCommands?: ChatGroupSurface['chatListCustomCommands'];
  /** Something else than this button asks for the menu. */
  slashPickerOpen: boolean;
  onSlashPickerOpenChange: (open: boolean) => void;
}

export function SlashPickerTrigger(props: SlashPickerTriggerProps) {
  const { slashPickerOpen, onSlashPickerOpenChange, loadCustomCommands } = props;
  const { t } = useI18n();
  const api = useWindowService('api');
  const showMenu = useDynamicMenu();
  const button = useRef<HTMLButtonElement>(null);
  // The flag as it was after the previous render, to tell a new request from one already answered.
  const hasOpened = useRef(false);
  const shortcut = useShortcutLabel('app.commandPalette') ?? '';

  const open = async () => {
    const box = button.current?.getBoundingClientRect();
    if (!box) return;
    try {
      // Custom commands are guarded on their own, so their failure does not cost the rest of the
      // menu.
      const [sources, custom] = await Promise.all([loadSlashSources(api), orNothing(loadCustomCommands?.())]);
      const menu = composerMenu({ ...props, sources, customCommands: custom?.commands ?? [] }, t);
      // Room means more than a third of the window. At a height of 900 and a bottom edge of 850,
      // the 50 left are less than 300, so the button's top edge is used.
      const hasRoomBelow = innerHeight - box.bottom > innerHeight / 3;
      const isShown = await showMenu({ x: box.left, y: hasRoomBelow ? box.bottom : box.top }, menu);
      if (!isShown) console.error('[qor] composer menu was refused; nothing opened');
    } catch (error) {
      console.error('[qor] composer menu could not be built', error);
    } finally {
      // Also runs after a refusal or an error. If the flag stayed true, the next request would be
      // no change and would open nothing.
      onSlashPickerOpenChange(false);
    }
  };

  // Runs after every render without a dependency list. Comparing with the ref opens the menu only
  // when the flag goes from false to true, not on each render while it stays true.
  useEffect(() => {
    if (slashPickerOpen && !hasOpened.current) void open();
    hasOpened.current = slashPickerOpen;
  });

  return (
    <Button
      ref={button}
      variant="ghost"
      size="icon-xs"
      className="size-8 text-muted-foreground"
      aria-haspopup="menu"
      aria-label={t('slashPicker.ariaLabel', { shortcut }).trim()}
      title={shortcut}
      data-testid="slash-picker-trigger"
      data-tour-anchor="command-palette-toggle"
      onClick={() => void open()}
    >
      <Icon name="add" />
    </Button>
  );
}
