import type { MarketplaceDeepLink } from './deep-links.ts';

// The last marketplace link that was opened, until a window takes it to ask the user.
let pending: MarketplaceDeepLink | null = null;

export function setPendingMarketplaceDeepLink(link: MarketplaceDeepLink): void {
  pending = link;
}

export function takePendingMarketplaceDeepLink(): MarketplaceDeepLink | null {
  const link = pending;
  pending = null;
  return link;
}
