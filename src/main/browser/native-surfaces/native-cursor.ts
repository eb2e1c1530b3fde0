import type { PageContents } from '../../../desktop/types.ts';
import {
  BROWSER_CURSOR_MAX_BYTES,
  BROWSER_CURSORS,
  type BrowserCursor,
  type BrowserNativeInputState,
  parseBrowserNativeInputState,
} from '../../../shared/browser-native-input.ts';
import type { BrowserNativeSurfaceIdentity } from '../../../shared/browser-native-surface.ts';

/** What the window has to show while the pointer is over the page. `cursor` is the value of the page's own style. */
export async function cursorState(
  identity: BrowserNativeSurfaceIdentity,
  cursor: string,
  page: Pick<PageContents, 'fetchImage'>,
): Promise<BrowserNativeInputState> {
  const drawn = cursor.startsWith('url(') ? await customCursorState(identity, cursor, page) : undefined;
  return drawn ?? { ...identity, type: 'cursor', cursor: nativeCursorKind(cursor) };
}

/** The last name holds where an image cannot be shown. */
export function nativeCursorKind(cursor: string): BrowserCursor {
  const name = cursor.slice(cursor.lastIndexOf(',') + 1).trim();
  return BROWSER_CURSORS.find((known) => known === name) ?? 'auto';
}

// A small PNG image goes on as it is: nothing that comes from a site is decoded here.
async function customCursorState(
  identity: BrowserNativeSurfaceIdentity,
  cursor: string,
  page: Pick<PageContents, 'fetchImage'>,
): Promise<BrowserNativeInputState | undefined> {
  const [, url, x = '0', y = '0'] = /^url\("([^"]+)"\)(?: (\d+) (\d+))?/.exec(cursor) ?? [];
  const dataUrl = url && (await page.fetchImage(url, BROWSER_CURSOR_MAX_BYTES));
  if (!dataUrl) return undefined;
  const header = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1, dataUrl.indexOf(',') + 33), 'base64');
  if (header.length < 24) return undefined;
  const [width, height] = [header.readUInt32BE(16), header.readUInt32BE(20)];
  const state = { ...identity, type: 'custom-cursor', dataUrl, width, height, hotspot: { x: Number(x), y: Number(y) } };
  return parseBrowserNativeInputState(state) ?? undefined;
}
