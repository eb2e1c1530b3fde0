/*
 * Sorts a vendor id into one of four kinds of connection, by the id itself first and then by the
 * host of its official base URL.
 */
import { officialBaseUrl } from '../../../../shared/models/vendor-presets.ts';
import { isSubscriptionRuntimeId } from '../../../../shared/subscription-runtimes.ts';

export type ConnectionKind = 'subscription' | 'custom' | 'local' | 'api';

export function connectionKindOf(vendorId: string): ConnectionKind {
  if (isSubscriptionRuntimeId(vendorId)) return 'subscription';
  if (vendorId === 'openai-compatible') return 'custom';
  // A vendor without a base URL that parses has no host here and counts as 'api'.
  const host = URL.parse(officialBaseUrl(vendorId) ?? '')?.hostname;
  return host && isLoopbackHost(host) ? 'local' : 'api';
}

export function isLoopbackHost(host: string): boolean {
  const name = host
    .toLowerCase()
    .replace(/^\[(.*)\]$/, '$1')
    .replace(/\.$/, '');
  if (name === 'localhost' || name === '::1') return true;
  const parts = name.split('.');
  return (
    parts.length === 4 && parts[0] === '127' && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)
  );
}
