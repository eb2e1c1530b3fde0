import type { QorApi, QorPlatform } from '../../bridge/globals.ts';

export type { QorApi, QorPlatform };

// What the bridge put on the page. A page that stands alone (a test, a story) has none of it.
const page = globalThis as { qorApi?: QorApi; qorPlatform?: QorPlatform };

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
