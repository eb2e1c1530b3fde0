// Channels of settings.
import type { Appearance } from '../../shared/appearance.ts';
import type { AppSettings, AppSettingsPatch } from '../../shared/app-settings.ts';
import type { SETTINGS } from '../../shared/ipc-channels.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure } from '../ipc-result.ts';

export const INITIAL_GLASS_STATES = ['on', 'reduced', 'unsupported'] as const;
export type GlassState = (typeof INITIAL_GLASS_STATES)[number];

/** What a window shows before its page has read the settings. */
export interface InitialWindowAppearance {
  appearance: Appearance;
  glass: GlassState;
}
export type InitialAppearanceResponse = ({ ok: true } & InitialWindowAppearance) | IpcFailure;

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.settings.initialAppearance]: { args: []; answer: InitialAppearanceResponse };
    [CHANNELS.settings.get]: { args: []; answer: AppSettings };
    /** The whole saved settings, or why nothing was saved. */
    [CHANNELS.settings.update]: { args: [patch: AppSettingsPatch]; answer: AppSettings | IpcFailure };
  }
  interface EventMap {
    [SETTINGS.updated]: AppSettings;
  }
}
