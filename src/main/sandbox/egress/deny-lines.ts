/*
 * Patterns turn a `fail` or `deny` line into a record of host, port and reason, and an owner
 * becomes the source that the audit names. Each of the two parsers answers undefined for a line
 * that is not its own, so a caller can try one after the other. The target is split before it is
 * masked, so masking cannot disturb where host and port part.
 */
import type { EgressSource } from '../../../contract/types/permissions.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import type { EgressOwner } from '../../permissions/network/egress-invocations.ts';

// The lines of the proxy's log, and who they are about. Whatever they quote came from a command, so it is masked.

export interface EgressDeny {
  readonly action: string;
  readonly host: string;
  readonly port: number | null;
  readonly method: string | null;
  readonly url: string | null;
  readonly reason: string;
}

export interface EgressFailureLine {
  readonly host: string;
  readonly port: number;
  readonly kind: 'dns' | 'connect' | 'timeout' | 'routing';
  readonly reason: string;
}

export const UNPARSED_DENY_REASON = 'unparsed deny line';

/**
 * The greedy host gives back just enough for the last colon and its digits, so `::1:443` is read
 * as `::1` and 443. The `s` flag lets a reason run over several lines.
 */
const FAILURE = /^fail network-outbound (\S+):(\d+) \((dns|connect|timeout|routing): (.*)\)$/s;
const TUNNEL = /^deny (network-outbound|socks-tunnel) (\S+):(\d+) \((.*)\)$/s;
const HTTP = /^deny http-request (\S+) (\S+) \((.*)\)$/s;
const ANY = /^deny (network-outbound|socks-tunnel|http-request) (.*)$/s;

export const mask = (text: string): string => maskSensitiveData(text).masked;

export function parseFailureLine(line: string): EgressFailureLine | undefined {
  const [, host, port, kind, reason] = FAILURE.exec(line) ?? [];
  if (host === undefined) return undefined;
  return { host: mask(host), port: Number(port), kind: kind as EgressFailureLine['kind'], reason: mask(reason!) };
}

/** Nothing for a line that tells of no refusal. */
export function parseEgressDenyLine(line: string): EgressDeny | undefined {
  const [, tunnel, host, port, why] = TUNNEL.exec(line) ?? [];
  if (tunnel !== undefined) {
    return { action: tunnel, host: mask(host!), port: Number(port), method: null, url: null, reason: mask(why!) };
  }
  const [, method, target, reason] = HTTP.exec(line) ?? [];
  if (method !== undefined) {
    const isTunnel = method === 'CONNECT';
    const place = isTunnel ? authorityPlace(target!) : urlPlace(target!);
    return {
      action: 'http-request',
      host: mask(place.host),
      port: place.port,
      method: mask(method),
      url: isTunnel ? null : mask(target!),
      reason: mask(reason!),
    };
  }
  // This has to come last: it also matches what the two stricter patterns take. `deny socks-tunnel
  // whatever` ends here, with `whatever` as host and no port.
  const [, action, rest] = ANY.exec(line) ?? [];
  if (action === undefined) return undefined;
  return { action, host: mask(rest!), port: null, method: null, url: null, reason: UNPARSED_DENY_REASON };
}

function authorityPlace(target: string): { host: string; port: number | null } {
  const [, host, port] = /^(.*):(\d+)$/s.exec(target) ?? [];
  return host === undefined ? { host: target, port: null } : { host, port: Number(port) };
}

function urlPlace(target: string): { host: string; port: number | null } {
  const url = URL.parse(target);
  return url ? { host: url.hostname, port: url.port === '' ? null : Number(url.port) } : { host: target, port: null };
}

export function auditInvocationFor(owner: EgressOwner | undefined): EgressSource {
  switch (owner?.kind) {
    // No owner at all, as for a token that was released or never sent.
    case undefined:
      return { kind: 'unattributed' };
    case 'shell':
      return { kind: 'shell', toolName: owner.toolName, toolUseId: owner.toolUseId ?? null };
    case 'terminal':
      return { kind: 'terminal', tabId: owner.tabId };
    case 'worker': {
      const { role, pluginId = null, instanceId = null } = owner;
      return { kind: 'worker', role, pluginId, instanceId };
    }
  }
}
