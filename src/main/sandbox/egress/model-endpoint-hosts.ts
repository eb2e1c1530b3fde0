/*
 * Collects the addresses of the vendors in the settings and of the installed presets, and boils
 * them down to host names without port, path or repeats.
 */
import type { AppSettings } from '../../../shared/app-settings.ts';
import { defaultBlock } from '../../../shared/models/vendor-settings.ts';
import { isLLMVendor } from '../../../shared/models/vendors.ts';

/** Where the user's models answer: extensions may work with them like the agent does. */
export function computeDynamicEndpointHosts({ llm, marketplace }: Pick<AppSettings, 'llm' | 'marketplace'>): string[] {
  // A blank address counts as the vendor's default one, and a key that is no vendor adds nothing.
  const ofVendors = Object.entries(llm.vendors).flatMap(([vendor, block]) =>
    isLLMVendor(vendor) ? [block?.baseUrl?.trim() || defaultBlock(vendor).baseUrl] : [],
  );
  const ofPresets = marketplace.installedProviderPresets.map(({ baseUrl }) => baseUrl);
  const hosts = [...ofVendors, ...ofPresets].flatMap((address) => {
    const host = URL.parse(address ?? '')?.hostname;
    return host ? [host.replace(/\.$/, '').toLowerCase()] : [];
  });
  return [...new Set(hosts)];
}
