import { isIPv6 } from 'node:net';
import type { UpstreamProxySettings } from '../../../../shared/settings/upstream-proxy.ts';
import { entriesOf } from './bypass.ts';
import { parseProxyUrl, proxyOrigin } from './proxy-url.ts';
import { environmentProxyConfigured, environmentProxyFor } from './upstream-routes.ts';

/** The same ways for the browser as for everything else, in its own words. */
export function proxyArguments(settings: UpstreamProxySettings, environment: NodeJS.ProcessEnv): string[] {
  switch (settings.mode) {
    case 'off':
      return ['--no-proxy-server'];
    case 'manual': {
      const proxy = parseProxyUrl(settings.manualUrl);
      return proxy.ok ? [`--proxy-server=${proxyOrigin(proxy)}`, ...exceptions(settings.bypass)] : [];
    }
    case 'system': {
      if (!environmentProxyConfigured(environment)) return [];
      const servers = (['http', 'https'] as const).flatMap((scheme) => {
        const proxy = parseProxyUrl(environmentProxyFor(environment, scheme)?.value ?? '');
        return proxy.ok ? [`${scheme}=${proxyOrigin(proxy)}`] : [];
      });
      if (servers.length === 0) return [];
      return [`--proxy-server=${servers.join(';')}`, ...exceptions(environment.no_proxy || environment.NO_PROXY || '')];
    }
  }
}

function exceptions(list: string): string[] {
  const rules = (list === '*' ? ['*'] : entriesOf(list).flatMap(ruleOf)).join(';');
  return rules === '' ? [] : [`--proxy-bypass-list=${rules}`];
}

function ruleOf(entry: string): string[] {
  if (isIPv6(entry)) return [`[${entry}]`];
  if (/^[\d.]+(?:\/\d+)?$|^[\da-f:.]+\/\d+$/i.test(entry)) return [entry];
  const name = entry.replace(/\.$/, '').replace(/^\./, '');
  return /^[\w.-]+$/.test(name) ? [name, `*.${name}`] : [];
}
