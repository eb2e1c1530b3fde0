import type { RequestMap } from '../../contract/channel-map.ts';
import type { CHANNELS } from '../../contract/channels.ts';
import type { AppSettings } from '../../shared/app-settings.ts';

// What the bridge puts on the page. A page that stands alone (a test, the gallery) has none of it.
type SettingsUpdate = RequestMap[typeof CHANNELS.settings.update];

export interface QorApi {
  getSettings(): Promise<AppSettings>;
  updateSettings(...args: SettingsUpdate['args']): Promise<SettingsUpdate['answer']>;
  onSettingsUpdated?(handler: (settings: AppSettings) => void): () => void;
}

export interface QorPlatform {
  readonly isDarwin: boolean;
  readonly windowControls: 'native' | 'trailing' | 'leading';
}

interface PageGlobals {
  qorApi?: QorApi;
  qorPlatform?: QorPlatform;
}

const page = globalThis as PageGlobals;

export function requireQorApi(): QorApi {
  if (!page.qorApi) throw new Error('qorApi not initialized');
  return page.qorApi;
}

export function readQorPlatform(): QorPlatform | undefined {
  const platform = page.qorPlatform;
  if (!platform) return undefined;
  const { isDarwin, windowControls } = platform;
  if (typeof isDarwin !== 'boolean' || !['native', 'trailing', 'leading'].includes(windowControls)) {
    throw new Error(`[qor] invalid qorPlatform bridge: ${JSON.stringify(platform)}`);
  }
  if (isDarwin !== (windowControls === 'native')) {
    throw new Error(`[qor] qorPlatform disagrees with itself: isDarwin=${isDarwin}, windowControls=${windowControls}`);
  }
  return platform;
}

export function isDarwinPlatform(): boolean {
  return readQorPlatform()?.isDarwin ?? false;
}
