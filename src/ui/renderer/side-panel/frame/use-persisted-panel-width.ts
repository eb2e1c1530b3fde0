import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import type { QorApi } from '../../qor-api.ts';

export type SettingsApi = Pick<QorApi, 'getSettings' | 'updateSettings'>;
type System = AppSettings['system'];
export type SystemSizeKey = {
  [Key in keyof System]-?: System[Key] extends number ? Key : never;
}[keyof System];

export interface PanelWidthConfig {
  defaultWidth: number;
  settingsKey: SystemSizeKey;
  clamp: (width: number) => number;
  /** A committed width is also shown, as after a key; without it only `setWidth` changes what is shown. */
  commitUpdatesState: boolean;
}

/** The width that the user gave to a panel, kept in the settings. */
export function usePersistedPanelWidth(api: SettingsApi, config: PanelWidthConfig) {
  const { defaultWidth, settingsKey, commitUpdatesState } = config;
  const [width, show] = useState(defaultWidth);
  const saved = useRef<{ width: number | undefined; writes: number }>({ width: undefined, writes: 0 });
  const takeSaved = useEffectEvent((value: unknown) => {
    if (typeof value !== 'number' || !Number.isFinite(value)) return;
    saved.current.width = config.clamp(value);
    show(saved.current.width);
  });
  useEffect(() => {
    const state = saved.current;
    let isWanted = true;
    state.writes += 1;
    api.getSettings().then(
      ({ system }) => {
        if (isWanted) takeSaved(system[settingsKey]);
      },
      () => {}, // the default width serves as well
    );
    return () => {
      isWanted = false;
      state.writes += 1;
    };
  }, [api, settingsKey]);

  const commitWidth = (wished: number) => {
    const next = config.clamp(wished);
    if (commitUpdatesState) show(next);
    const state = saved.current;
    if (next === state.width) return;
    state.width = next;
    state.writes += 1;
    const mine = state.writes;
    patchSettings(api, { system: { [settingsKey]: next } }).catch(() => {
      if (state.writes === mine) state.width = undefined; // the same width is then written again
    });
  };
  return { width, setWidth: (wished: number) => show(config.clamp(wished)), commitWidth };
}
