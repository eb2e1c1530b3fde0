import type { Appearance } from './appearance.ts';

// The settings as every process reads them. The owner of a section adds it from its own file by declaration merging:
//
//   declare module '../app-settings.ts' { interface AppSettings { alerts: AlertSettings } }
export interface AppSettings {
  appearance: Appearance;
}

/** A patch names only what changes. How deep a section merges is the settings service's to say. */
export type AppSettingsPatch = { [Section in keyof AppSettings]?: Partial<AppSettings[Section]> };
