import { emitHostEvent } from '../host-events/host-events.ts';
import { isShuttingDown } from '../lifecycle/shutdown-state.ts';
import { createLogger } from '../logging/logger.ts';
import { type MarketplaceDeepLink, parseMarketplaceDeepLink, parsePluginAuthCallback } from './deep-links.ts';
import { admitSignInCode } from './plugin-sign-ins.ts';

const log = createLogger('links');

type ShowMarketplaceLink = (link: MarketplaceDeepLink) => Promise<unknown>;

let showMarketplaceLink: ShowMarketplaceLink | undefined;
const early: string[] = [];

/** From now on marketplace links have a window to go to. Those that came before follow in their order. */
export async function openMarketplaceLinksWith(show: ShowMarketplaceLink): Promise<void> {
  showMarketplaceLink = show;
  for (const link of early.splice(0)) await handleQorUri(link);
}

/** Takes a link that the system, a page or another program has opened. Never fails. */
export async function handleQorUri(link: string): Promise<void> {
  const address = link.replace(/[?#].*/s, ''); // what follows may be a code that opens an account
  log.info({ address }, '[qor] handleQorUri called');
  const callback = parsePluginAuthCallback(link);
  if (callback) return takeSignInCode(callback);
  const marketplaceLink = parseMarketplaceDeepLink(link);
  if (!marketplaceLink) return log.warn({ address }, '[qor] handleQorUri: unrecognized qor:// link ignored');
  if (isShuttingDown()) return log.info('[qor] handleQorUri: marketplace link ignored while the app shuts down');
  if (!showMarketplaceLink) return void early.push(link);
  try {
    await showMarketplaceLink(marketplaceLink);
  } catch (error) {
    log.error({ err: error }, 'a marketplace link could not be shown');
  }
}

function takeSignInCode(callback: NonNullable<ReturnType<typeof parsePluginAuthCallback>>): void {
  const { pluginId, code } = callback;
  if (!admitSignInCode(callback)) return log.warn({ pluginId }, 'no sign-in waits for this code: it is ignored');
  log.info({ pluginId, codeLength: code.length }, '[qor] handleQorUri: plugin auth callback received');
  emitHostEvent('plugin.auth.code.received', { pluginId, code });
}
