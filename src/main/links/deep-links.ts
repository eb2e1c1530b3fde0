import { isCredentialShapedName, isPackageKey, type PackageKey } from '../../marketplace/package-names.ts';
import { isLocalSourcePath } from '../../marketplace/source-address.ts';
import { hasControlChars } from '../../shared/display-safe-text.ts';
import { isPluginId } from '../../shared/plugin-id.ts';

// What a `qor:` link may ask for. Any page and any program can open one, so nothing in it is taken on trust.

/** Where the sign-in page of a provider sends the user back to. */
export const PLUGIN_SIGN_IN_HOST = 'plugin-sign-in';

const MAX_SOURCE_ADDRESS = 2048;
const AUTHORIZATION_CODE = /^[!-~]{1,4096}$/;

export type MarketplaceDeepLink =
  | { readonly action: 'add'; readonly url: string }
  | { readonly action: 'add-refused'; readonly reason: 'deep-link-path' }
  | { readonly action: 'install' | 'uninstall'; readonly key: PackageKey };

export interface PluginAuthCallback {
  readonly pluginId: string;
  readonly code: string;
  /** What the sign-in page was given to send back. */
  readonly state: string | null;
}

export function parsePluginAuthCallback(link: string): PluginAuthCallback | undefined {
  const url = qorUrl(link);
  if (url?.host.toLowerCase() !== PLUGIN_SIGN_IN_HOST) return undefined;
  const pluginId = url.pathname.slice(1);
  const codes = url.searchParams.getAll('code');
  const [code = ''] = codes;
  if (codes.length !== 1 || !isPluginId(pluginId) || !AUTHORIZATION_CODE.test(code)) return undefined;
  return { pluginId, code, state: url.searchParams.get('state') };
}

export function parseMarketplaceDeepLink(link: string): MarketplaceDeepLink | undefined {
  const url = qorUrl(link);
  if (!url || link.includes('#')) return undefined;
  const host = url.host.toLowerCase();
  if (host === 'marketplace') return url.pathname === '/add' ? parseAddition(url.searchParams) : undefined;
  if ((host !== 'install' && host !== 'uninstall') || link.includes('?')) return undefined;
  const key = parsePackagePath(url.pathname);
  return key && { action: host, key };
}

const qorUrl = (link: string): URL | undefined => {
  const url = URL.parse(link);
  return url?.protocol === 'qor:' ? url : undefined;
};

function parseAddition(query: URLSearchParams): MarketplaceDeepLink | undefined {
  const [parameter, ...others] = query;
  const [name, address = ''] = parameter ?? [];
  if (name !== 'url' || others.length > 0) return undefined;
  if (!address || address.length > MAX_SOURCE_ADDRESS || hasControlChars(address)) return undefined;
  return isLocalSourcePath(address)
    ? { action: 'add-refused', reason: 'deep-link-path' }
    : { action: 'add', url: address };
}

function parsePackagePath(path: string): PackageKey | undefined {
  const [kind, place = '', ...others] = path.slice(1).split('/').map(decoded);
  const at = place.lastIndexOf('@');
  const key = { kind, name: place.slice(0, at), sourceId: place.slice(at + 1) };
  if (others.length > 0 || at < 0 || !isPackageKey(key)) return undefined;
  return isCredentialShapedName(key.name) ? undefined : key;
}

/** Nothing for a text that is not encoded well: it then fails every test of a name. */
function decoded(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}
