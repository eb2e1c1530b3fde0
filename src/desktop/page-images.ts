// Images that a page names. The page itself fetches them, as the browser would: our own documents load nothing from sites.
import { MAX_ICON_LENGTH, MAX_ICONS_TRIED } from './head-limits.ts';
import type { TargetSession } from './protocol.ts';

/** The first that can be had, as a data URL. */
export async function readFavicon(session: TargetSession, addresses: readonly string[]): Promise<string[]> {
  for (const address of addresses.slice(0, MAX_ICONS_TRIED)) {
    const icon = await fetchImage(session, address, MAX_ICON_LENGTH).catch(() => undefined); // the page has gone
    if (icon && icon.length <= MAX_ICON_LENGTH) return [icon];
  }
  return [];
}

/** As a data URL; nothing when there is no image, or one of more bytes. */
export async function fetchImage(session: TargetSession, url: string, maxBytes: number): Promise<string | undefined> {
  if (url.startsWith('data:')) return url.startsWith('data:image/') ? url : undefined;
  const options = { disableCache: false, includeCredentials: false };
  const { resource } = await session.send('Network.loadNetworkResource', { frameId: session.targetId, url, options });
  const { success, httpStatusCode = 200, stream, headers = {} } = resource;
  if (!success || !stream) return undefined;
  const chunks: Buffer[] = [];
  let size = 0;
  for (let isEnd = httpStatusCode >= 400; !isEnd && size <= maxBytes;) {
    const { data, base64Encoded, eof } = await session.send('IO.read', { handle: stream });
    const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
    chunks.push(chunk);
    size += chunk.length;
    isEnd = eof;
  }
  await session.send('IO.close', { handle: stream });
  const named = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')?.[1];
  const type = String(named ?? '')
    .split(';')[0]!
    .trim();
  if (size === 0 || size > maxBytes || type.startsWith('text/')) return undefined; // a page that says that there is none
  return `data:${type.startsWith('image/') ? type : 'image/x-icon'};base64,${Buffer.concat(chunks).toString('base64')}`;
}
