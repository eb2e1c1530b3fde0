import { use, useEffect } from 'react';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../../kit/test-ids.ts';
import { PaneContext } from '../../shell/panes/pane-context.ts';

/** The key works wherever the focus is: it opens the menu of the chat that is in use. */
export function useComposerMenuKey(setOpen: (isOpen: boolean) => void): void {
  const isInUse = use(PaneContext)?.focused ?? true;
  useEffect(() => {
    if (!isInUse) return undefined;
    const press = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing || !matchesShortcut('app.commandPalette', event)) return;
      if (document.querySelector(blockingOverlaySelector)) return;
      event.preventDefault();
      setOpen(true);
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [isInUse, setOpen]);
}
