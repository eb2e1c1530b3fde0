import { CHANNELS } from '../../contract/channels.ts';
import { emit } from '../ipc/handle.ts';
import { showView } from '../menus/show-view.ts';
import type { MarketplaceDeepLink } from './deep-links.ts';
import { setPendingMarketplaceDeepLink } from './pending-marketplace-link.ts';

/** The window takes the link and asks the user: nothing is added, installed or removed by a link alone. */
export async function showMarketplaceLink(link: MarketplaceDeepLink): Promise<void> {
  setPendingMarketplaceDeepLink(link);
  emit(await showView('settings', 'marketplace'), CHANNELS.gitMarketplace.deepLink, null);
}
