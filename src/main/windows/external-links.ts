/*
 * Sends the links of a page to the user's browser, whether they ask for a new window or would
 * replace the page. Addresses pass `validateExternalUrl` first; a refused one is logged and opened
 * nowhere.
 */
import type { SystemOpener } from '../../desktop/open-externally.ts';
import type { PageContents } from '../../desktop/types.ts';
import { isAppPageUrl } from '../../contract/app-pages.ts';
import { validateExternalUrl } from '../../shared/external-url.ts';
import { createLogger } from '../logging/logger.ts';

const log = createLogger('window');

/** What a page of ours links to opens in the user's browser, never in the page's place. */
export function keepLinksOutside(contents: PageContents, { openExternal }: Pick<SystemOpener, 'openExternal'>): void {
  const openOutside = (address: string): void => {
    const checked = validateExternalUrl(address);
    if (!checked.ok) return log.warn({ error: checked.error }, 'blocked navigation to disallowed URL');
    openExternal(checked.url).catch((error: unknown) => log.error({ err: error }, 'failed to open external URL'));
  };
  contents.on('open-requested', ({ url }) => openOutside(url));
  contents.on('will-navigate', (navigation) => {
    // Moving between the application's own pages goes on as usual, and so do navigations inside
    // frames.
    if (!navigation.isMainFrame || isAppPageUrl(navigation.url)) return;
    // Stopped before the address is checked, so a disallowed one does not load in the page either.
    navigation.preventDefault();
    openOutside(navigation.url);
  });
}
