/*
 * Turns whatever is stored for remote agents into settings whose values have passed their checks.
 * The single members go through keepValid one by one and fall back to their defaults, whereas a
 * target is taken whole or dropped. The address checks build on each other: publicHttps sets the
 * common rules, the route control address adds that there is no path or query, and the public
 * origin adds a DNS name outside the private suffixes.
 */
import { isRecord } from '../is-record.ts';
import { isPositiveSafeInteger } from '../safe-integer.ts';
import { keepValid } from './keep-valid.ts';

// Which remote agents this host speaks with, and how it can be reached by them. No window may change this section.

export interface A2ARemoteTarget {
  targetAgentId: number;
  label: string;
  interfaceUrl: string;
  agentCardDigestSha256: string;
  trustKeyId: number;
  credentialBindingId: number;
  routePolicyVersion: number;
  routePolicyDigestSha256: string;
  intendedCredentialRevisionId: number;
  replayCredentialRevisionIds: number[];
}

export interface A2ARemoteSettings {
  routeControlBaseUrl: string;
  receiverPublicOrigin: string;
  outboundCallerGenerationId: string;
  receiverCallerGenerationId: string;
  extensionSpecDigestSha256: string;
  receiverMaxKeysPerGeneration: number;
  targets: A2ARemoteTarget[];
}

/**
 * The freeze is shallow: the targets array in here can still be changed, so it must not be handed
 * out as a section's own list.
 */
export const DEFAULT_A2A_REMOTE: Readonly<A2ARemoteSettings> = Object.freeze({
  routeControlBaseUrl: '',
  receiverPublicOrigin: '',
  outboundCallerGenerationId: '',
  receiverCallerGenerationId: '',
  extensionSpecDigestSha256: '',
  receiverMaxKeysPerGeneration: 100,
  targets: [],
});

const MAX_TARGETS = 64;
const MAX_REPLAY_REVISIONS = 16;
const PRIVATE_SUFFIXES = [
  'localhost', 'local', 'internal', 'home.arpa', 'test', 'invalid', 'example', 'onion', 'localdomain', 'lan', 'home',
  'corp',
]; // prettier-ignore

const matches =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && pattern.test(value);
const isGenerationId = matches(/^[a-zA-Z0-9][a-zA-Z0-9._:~-]{0,255}$/);
const isDigest = matches(/^[0-9a-f]{64}$/);

/**
 * Compares whole labels: "a.local" lies under "local", "mylocal" does not.
 */
const isUnder = (host: string, suffix: string) => host === suffix || host.endsWith(`.${suffix}`);
const isIpAddress = (host: string) => host.startsWith('[') || /^\d+(?:\.\d+){3}$/.test(host);

/**
 * Wants at least two labels of 1 to 63 lower-case letters, digits or hyphens, with no hyphen at
 * either end. A single name such as "intranet" fails.
 */
export function isDnsHostname(host: string): boolean {
  const labels = host.split('.');
  return labels.length >= 2 && labels.every((label) => /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/.test(label));
}

/** An https address without a port or a sign-in, written exactly as it would be sent. */
function publicHttps(value: unknown): URL | undefined {
  const url = typeof value === 'string' ? URL.parse(value) : null;
  if (!url || url.href !== value || url.protocol !== 'https:' || url.port || url.username || url.password) {
    return undefined;
  }
  // A bare "#" at the end leaves url.hash empty, so the text itself is searched as well.
  return url.hash || value.includes('#') || isIpAddress(url.hostname) || isUnder(url.hostname, 'localhost')
    ? undefined
    : url;
}

function isRouteControlBaseUrl(value: unknown): value is string {
  const url = publicHttps(value);
  // A bare "?" leaves url.search empty, hence the look into href. Without a URL the first
  // comparison is already false.
  return url?.pathname === '/' && !url.href.includes('?');
}

export function isCanonicalA2APublicHttpsOrigin(value: unknown): value is string {
  if (!isRouteControlBaseUrl(value)) return false;
  const host = new URL(value).hostname.toLowerCase();
  return isDnsHostname(host) && !PRIVATE_SUFFIXES.some((suffix) => isUnder(host, suffix));
}

export function normalizeA2ARemote(stored: unknown): A2ARemoteSettings {
  const section = keepValid<A2ARemoteSettings>(DEFAULT_A2A_REMOTE, stored, {
    routeControlBaseUrl: isRouteControlBaseUrl,
    receiverPublicOrigin: isCanonicalA2APublicHttpsOrigin,
    outboundCallerGenerationId: isGenerationId,
    receiverCallerGenerationId: isGenerationId,
    extensionSpecDigestSha256: isDigest,
    receiverMaxKeysPerGeneration: (value): value is number => isPositiveSafeInteger(value) && value <= 10_000,
  });
  // keepValid gets no check for targets, so the section still carries the default's array; a fresh
  // list replaces it here.
  return { ...section, targets: isRecord(stored) ? normalizeTargets(stored.targets) : [] };
}

function normalizeTargets(stored: unknown): A2ARemoteTarget[] {
  // A list of more than 64 is refused as a whole, not cut to its first 64.
  if (!Array.isArray(stored) || stored.length > MAX_TARGETS) return [];
  const targets = new Map<number, A2ARemoteTarget>();
  for (const value of stored) {
    const target = parseTarget(value);
    // The first valid target with an id wins. A malformed one does not take up its id, so a later
    // valid one can still use it.
    if (target && !targets.has(target.targetAgentId)) targets.set(target.targetAgentId, target);
  }
  return [...targets.values()];
}

/**
 * One bad member drops the whole target. The result is put together from the checked members
 * alone, so anything else in the stored record is left behind.
 */
function parseTarget(value: unknown): A2ARemoteTarget | undefined {
  if (!isRecord(value)) return undefined;
  const { label, interfaceUrl, agentCardDigestSha256, routePolicyDigestSha256 } = value;
  const { targetAgentId, trustKeyId, credentialBindingId, routePolicyVersion, intendedCredentialRevisionId } = value;
  // A missing or null list counts as no replays; any other value that is not an array fails the
  // check below.
  const replays: unknown = value.replayCredentialRevisionIds ?? [];
  if (
    !isPositiveSafeInteger(targetAgentId) ||
    !isPositiveSafeInteger(trustKeyId) ||
    !isPositiveSafeInteger(credentialBindingId) ||
    !isPositiveSafeInteger(routePolicyVersion) ||
    !isPositiveSafeInteger(intendedCredentialRevisionId) ||
    !isDigest(agentCardDigestSha256) ||
    !isDigest(routePolicyDigestSha256) ||
    typeof label !== 'string' ||
    label === '' ||
    label.length > 80 ||
    label !== label.trim() ||
    !publicHttps(interfaceUrl) ||
    !areReplayRevisions(replays, intendedCredentialRevisionId)
  ) {
    return undefined;
  }
  return {
    targetAgentId,
    label,
    interfaceUrl: interfaceUrl as string,
    agentCardDigestSha256,
    trustKeyId,
    credentialBindingId,
    routePolicyVersion,
    routePolicyDigestSha256,
    intendedCredentialRevisionId,
    replayCredentialRevisionIds: [...replays],
  };
}

/**
 * The ids must be distinct and must not repeat the intended one. With 5 intended, [3, 4] passes,
 * [5] fails, and [3, 3] fails because its set has one member against a length of two.
 */
function areReplayRevisions(value: unknown, intended: number): value is number[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_REPLAY_REVISIONS &&
    value.every((id) => isPositiveSafeInteger(id) && id !== intended) &&
    new Set(value).size === value.length
  );
}
