/*
 * Joins two sources into one look: the colours follow the theme store, while the font begins with
 * the start settings and then follows settings updates.
 */
import { useMemo, useState, useSyncExternalStore } from 'react';
import { SCHEMES } from '../../../shared/appearance/schemes.ts';
import { useSettingsListener } from '../hooks/use-settings-listener.ts';
import { useWindowService } from '../shell/window-services.ts';
import type { TerminalLook } from './terminal-screen.ts';

/** The colours of the window's scheme, and the font that the user chose for terminals. */
export function useTerminalLook(): TerminalLook {
  const store = useWindowService('theme');
  const { bundleId } = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const startSettings = useWindowService('startSettings');
  const [font, setFont] = useState(startSettings.appearance.terminalFont);
  useSettingsListener(useWindowService('api'), ({ appearance }) => setFont(appearance.terminalFont));
  const { family, size, lineHeight } = font;
  // Depends on the parts of the font, so an equal font in a new object keeps the same look object.
  return useMemo(() => {
    // Relies on bundleId being the id of an entry in SCHEMES; with an unknown one this would
    // throw.
    const theme = SCHEMES.find(({ id }) => id === bundleId)!.terminal;
    return { theme, font: { family, size, lineHeight } };
  }, [bundleId, family, size, lineHeight]);
}
