/*
 * Keeps the hosts open to extensions in one module-wide value, empty until
 * setWorkerEgressAllowlists replaces it as a whole. workerEgressAllowedDomains joins the list for
 * one extension, and egressAllowlistMatches tests a destination against a list.
 */
import { isIP } from 'node:net';
import { parseHostPattern } from '../rules/host-pattern.ts';
import type { EgressDestination } from './egress-decision.ts';

// Extensions are never asked about: each reaches the hosts that its manifest names, and the models.

export interface WorkerEgressAllowlists {
  readonly byExtension: ReadonlyMap<string, readonly string[]>;
  readonly modelEndpointHosts: readonly string[];
}

let allowlists: WorkerEgressAllowlists = { byExtension: new Map(), modelEndpointHosts: [] };

export function setWorkerEgressAllowlists({ byExtension, modelEndpointHosts }: WorkerEgressAllowlists): void {
  // Arrays and map are copied, so later changes by the caller don't widen what is allowed.
  allowlists = {
    byExtension: new Map([...byExtension].map(([id, domains]) => [id, [...domains]])),
    modelEndpointHosts: [...modelEndpointHosts],
  };
}

export const workerEgressExtensions = (): WorkerEgressAllowlists['byExtension'] => allowlists.byExtension;

export function workerEgressAllowedDomains(pluginId: string | undefined): readonly string[] {
  const own = pluginId === undefined ? [] : (allowlists.byExtension.get(pluginId) ?? []);
  // Trimmed and lower-cased first, so the Set also drops duplicates that differ only in spelling.
  return [...new Set([...own, ...allowlists.modelEndpointHosts].map((domain) => domain.trim().toLowerCase()))];
}

/** An entry that is no pattern allows nothing. */
export function egressAllowlistMatches(list: readonly unknown[], { host, port }: EgressDestination): boolean {
  return list.some((entry) => {
    if (typeof entry !== 'string') return false;
    // An address must be listed literally; its port is not compared.
    if (isIP(host)) return entry === host;
    try {
      const pattern = parseHostPattern(entry, entry);
      if (pattern.port !== undefined && pattern.port !== port) return false;
      // With subdomains of 'a.test', 'x.a.test' matches, but neither 'a.test' nor 'xa.test' does.
      return pattern.subdomains ? host.endsWith(`.${pattern.host}`) : host === pattern.host;
    } catch {
      return false;
    }
  });
}
