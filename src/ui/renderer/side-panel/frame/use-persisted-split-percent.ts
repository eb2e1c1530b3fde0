import { useEffect, useRef, useState } from 'react';
import type { SIDE_PANEL_SPLIT_KEYS } from '../../../../shared/settings/panel-sizes.ts';
import { clampSplitPercent } from '../../hooks/panel-layout.ts';
import type { SettingsApi } from './use-persisted-panel-width.ts';

/** How much of a panel's height its upper half takes, kept in the settings. */
export function usePersistedSplitPercent(api: SettingsApi, settingsKey: (typeof SIDE_PANEL_SPLIT_KEYS)[number]) {
  const [topPercent, show] = useState(() => clampSplitPercent(undefined));
  const committed = useRef(topPercent);
  useEffect(() => {
    let isWanted = true;
    api.getSettings().then(
      ({ system: { [settingsKey]: saved } }) => {
        if (!isWanted || !Number.isFinite(saved)) return;
        committed.current = clampSplitPercent(saved);
        show(committed.current);
      },
      () => {}, // the usual share serves as well
    );
    return () => {
      isWanted = false;
    };
  }, [api, settingsKey]);

  const commitTopPercent = (percent: number) => {
    const next = clampSplitPercent(percent);
    if (next === committed.current) return;
    committed.current = next;
    api.updateSettings({ system: { [settingsKey]: next } }).catch(() => {}); // it holds until the window closes
  };
  return { topPercent, setTopPercent: (percent: number) => show(clampSplitPercent(percent)), commitTopPercent };
}
