import type { AppWindow } from '../../desktop/types.ts';
import type { HostServices } from './host-services.ts';

// Every long-lived service of the main process by its name. It starts empty: each subsystem adds its own members from
// its own file, so that nobody edits a shared type:
//
//   declare module '../composition/service-map.ts' {
//     interface ServiceMap { settingsService: SettingsService }
//   }
//
// A member that some hosts lack is declared optional.
export interface ServiceMap {}

export type HostMode = 'desktop' | 'headless';

// What the entry knows before the first stage. Entries and early preparations add members in the same way.
export interface BootGivens {
  readonly host: HostServices;
  readonly projectRoot: string;
  readonly mode: HostMode;
  // The oldest window that is open. A headless host has none.
  // What no window waits for comes after the first one. It never rejects, and is absent where there are none.
  readonly firstWindowShown?: Promise<unknown>;
  readonly getMainWindow?: () => AppWindow | undefined;
  // Packaged home documents that were left for the user to review, relative to the app home.
  readonly qorHomeDocUpgradeMarkers?: readonly { readonly markerPath: string }[];
  // Plugins are loaded but not started: for tests and for runs that need none.
  readonly deferStart?: boolean;
}

export type BootstrapContext = BootGivens & Partial<ServiceMap>;

// Names what a stage builds on. A missing service is a wrong order of stages, told by name instead of by a later crash.
export function need<K extends keyof ServiceMap>(
  context: Partial<ServiceMap>,
  ...names: K[]
): { [N in K]: NonNullable<ServiceMap[N]> } {
  const missing = names.filter((name) => context[name] === undefined);
  if (missing.length > 0) throw new Error(`boot: ${missing.join(', ')} was asked for before it was built`);
  return context as { [N in K]: NonNullable<ServiceMap[N]> };
}
