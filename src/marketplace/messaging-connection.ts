/*
 * Turns a package's untyped record into a connection, or into undefined when a required part is
 * unusable. Label, summary, pairing, credentials and hosts are each parsed first and then judged
 * together, so one bad part refuses the whole record. Trust and docsUrl are read after that and
 * are left out when they give nothing. Stored connections go through the same parser again, so
 * both ways in keep the same rules.
 */
import { isRecord } from '../shared/is-record.ts';
import { boundedText, type Fields, firstPresent, normalizedUrl } from './declared-fields.ts';
import { normalizeDomainEntries } from './host-allow-list.ts';
import { isPackageName } from './package-names.ts';
import { parseTrustMetadata, type TrustMetadata } from './provider-preset.ts';

// A messenger through which its user can reach the host, as a package declares it.

/** How the messenger's account is tied to its owner. */
const PAIRING_MODES = ['owner-code', 'link', 'none'] as const;
export type PairingMode = (typeof PAIRING_MODES)[number];

export interface ConnectionCredential {
  key: string;
  label: string;
  secret: boolean;
}

export interface MessagingConnection {
  type: 'messaging-connection';
  connectionId: string;
  label: string;
  summary: string;
  pairing: PairingMode;
  credentials: ConnectionCredential[];
  egress?: readonly string[];
  trust?: TrustMetadata;
  docsUrl?: string;
}

const MAX_CREDENTIALS = 16;
/**
 * Limits the raw list, before repeats are merged. The host list then allows 16 distinct hosts: 64
 * entries naming 16 hosts pass, 17 different ones do not.
 */
const MAX_EGRESS_ENTRIES = 64;

/** Nothing when the record declares none, null when what it declares is invalid. */
export function parseConnectionEgress(record: Fields): readonly string[] | undefined | null {
  const { network } = record;
  // Once network is present it has to carry the hosts; egress on the record itself is then not
  // consulted, even if it is valid.
  if (network !== undefined && (!isRecord(network) || network.egress === undefined)) return null;
  const hosts = isRecord(network) ? network.egress : record.egress;
  if (hosts === undefined) return undefined;
  if (!Array.isArray(hosts) || hosts.length === 0 || hosts.length > MAX_EGRESS_ENTRIES) return null;
  if (!hosts.every((host) => typeof host === 'string' && host.length <= 253)) return null;
  try {
    const allowed = normalizeDomainEntries(hosts as string[]);
    // A list of blanks such as [' '] normalizes to nothing and counts as invalid, not as
    // undeclared.
    return allowed.length > 0 ? Object.freeze(allowed) : null;
  } catch {
    return null;
  }
}

export function parseMessagingConnection(connectionId: unknown, record: unknown): MessagingConnection | undefined {
  if (!isPackageName(connectionId) || !isRecord(record)) return undefined;
  const label = boundedText(record.label, 120);
  const summary = boundedText(record.summary, 500);
  const pairing = PAIRING_MODES.find((mode) => mode === record.pairing);
  const credentials = parseCredentials(record.credentials);
  const egress = parseConnectionEgress(record);
  // Undefined egress passes and null does not, hence the strict comparison. An empty credentials
  // array is truthy and passes as well.
  if (!label || !summary || !pairing || !credentials || egress === null) return undefined;
  const trust = parseTrustMetadata(firstPresent(record, ['trust', 'trustMetadata', 'trust_metadata']));
  const docsUrl = normalizedUrl(firstPresent(record, ['docsUrl', 'docs_url']));
  return {
    type: 'messaging-connection',
    connectionId,
    label,
    summary,
    pairing,
    credentials,
    ...(egress && { egress }),
    ...(trust && { trust }),
    ...(docsUrl && { docsUrl }),
  };
}

export function normalizeInstalledMessagingConnections(stored: unknown): MessagingConnection[] {
  if (!Array.isArray(stored)) return [];
  const connections = new Map<string, MessagingConnection>();
  for (const value of stored) {
    const connection = isRecord(value) ? parseMessagingConnection(value.connectionId, value) : undefined;
    // The first valid entry for an id wins and keeps its place; an invalid one before it does not
    // take the id.
    if (connection && !connections.has(connection.connectionId)) connections.set(connection.connectionId, connection);
  }
  return [...connections.values()];
}

function parseCredentials(value: unknown): ConnectionCredential[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_CREDENTIALS) return undefined;
  const credentials = value.map((item) => {
    if (!isRecord(item)) return undefined;
    const key = typeof item.key === 'string' && /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/.test(item.key) ? item.key : undefined;
    const label = boundedText(item.label, 120);
    // What does not say that it may be shown is a secret.
    return key && label ? { key, label, secret: item.secret !== false } : undefined;
  });
  // One bad credential refuses the list, so a partial set never gets through.
  if (!credentials.every((credential) => credential !== undefined)) return undefined;
  // Repeated keys make the set smaller than the list: keys a, b, a give 2 against 3, and the list
  // is refused.
  return new Set(credentials.map(({ key }) => key)).size === credentials.length ? credentials : undefined;
}
