// A marketplace failure can name its reason and carry a few fields, which screens turn into text and buttons. The main
// process, the bridge and the pages judge such a detail by this one table.
import { isCredentialIssuer, type CredentialIssuer } from '../shared/dlp/credential-issuers.ts';
import { isRecord } from '../shared/is-record.ts';

/**
 * Ties the name of each kind to its static type. The switch in fieldMatches is the runtime half,
 * so a new kind has to be added in both places or types and checks drift apart.
 */
interface FieldTypes {
  string: string;
  number: number;
  'credential-issuer': CredentialIssuer;
  'string[]': string[];
}

export type MarketplaceErrorFieldKind = keyof FieldTypes;

/**
 * There is no way to mark a field as optional: each one listed for a reason has to be present in
 * the detail.
 */
type Fields = Readonly<Record<string, MarketplaceErrorFieldKind>>;

/**
 * For reasons that stand alone: a detail with any field beside the reason is refused. The const
 * assertions here and below keep 'string' a literal; widened to the type string, it would no
 * longer satisfy the table's type.
 */
const none = {} as const;
const host = { host: 'string' } as const;
const hostAndAddress = { host: 'string', address: 'string' } as const;
const hostAndPort = { host: 'string', port: 'number' } as const;
const catalogueHost = { source: 'string', host: 'string' } as const;
const reserved = { prefix: 'string', issuer: 'credential-issuer' } as const;
const policyTarget = { target: 'string', policyPath: 'string' } as const;
const sourceId = { sourceId: 'string' } as const;
const path = { path: 'string' } as const;
const pathAndMessage = { path: 'string', message: 'string' } as const;
const pathAndTarget = { path: 'string', target: 'string' } as const;
const takenFolder = { path: 'string', existingId: 'string', existingPath: 'string' } as const;

/**
 * The outer key is the code, the inner one the reason, and the value lists the exact fields. A
 * reason has meaning only under its code: 'not-found' takes a host under SOURCE_UNREACHABLE but a
 * path under SOURCE_LOCAL_UNREADABLE. No field may be called reason, because the parser leaves
 * that key out when it counts and the numbers would never agree.
 */
export const MARKETPLACE_ERROR_DETAIL_FIELDS = {
  SOURCE_URL_REJECTED: {
    'credentials-in-url': none,
    'helper-transport': { scheme: 'string' },
    'scheme-unsupported': { scheme: 'string' },
    format: none,
    'address-metadata': hostAndAddress,
    'address-unroutable': hostAndAddress,
    'catalog-this-computer': catalogueHost,
    'deep-link-path': none,
    'relative-path': none,
    'device-path': none,
    'windows-path': none,
    'network-file-url': none,
    'unc-without-share': none,
    'unc-credentials': none,
    'outside-root': none,
    'folder-options': none,
    'folder-pick-unknown': none,
  },
  SOURCE_ID_INVALID: {
    'reserved-prefix': reserved,
    'holds-credential': none,
    'stored-id-holds-credential': none,
  },
  SOURCE_INDEX_INVALID: {
    'name-reserved-prefix': reserved,
    'version-reserved-prefix': reserved,
    'component-reserved-prefix': reserved,
    'name-holds-credential': none,
    'version-holds-credential': none,
    'component-holds-credential': none,
  },
  SOURCE_POLICY_BLOCKED: {
    'blocked-by-pattern': { target: 'string', pattern: 'string', policyPath: 'string' },
    'not-in-allow-list': policyTarget,
    'https-required': policyTarget,
    'private-network-blocked': { target: 'string', address: 'string', policyPath: 'string' },
    'local-sources-blocked': policyTarget,
    'direct-install-blocked': policyTarget,
    'policy-invalid': { error: 'string' },
  },
  SOURCE_CONFIRMATION_REQUIRED: {
    unencrypted: host,
    'token-unencrypted': host,
    'internal-network': hostAndAddress,
    'this-computer': hostAndAddress,
    'internal-downloads': catalogueHost,
    'network-folder': { server: 'string', path: 'string' },
    'unencrypted-updates': { source: 'string' },
  },
  SOURCE_AUTH_REQUIRED: { token: host, 'token-no-access': host, 'token-unencrypted': host, ssh: host },
  SOURCE_SSH_HOST_UNKNOWN: { unknown: hostAndPort, changed: hostAndPort },
  SOURCE_REF_NOT_FOUND: { missing: { ref: 'string', repository: 'string', available: 'string[]' } },
  SOURCE_UNREACHABLE: {
    offline: none,
    dns: host,
    refused: host,
    timeout: host,
    'http-status': { host: 'string', status: 'number' },
    tls: host,
    proxy: { host: 'string', proxy: 'string' },
    'not-found': host,
    'not-found-ssh': host,
  },
  SOURCE_LOCAL_DATA_DAMAGED: {
    'state-missing': sourceId,
    'state-invalid': sourceId,
    'state-unreadable': sourceId,
    'snapshot-invalid': sourceId,
    'snapshot-unreadable': sourceId,
    'repository-damaged': sourceId,
    'repair-failed': sourceId,
    'repair-failed-unpinned': sourceId,
    'repair-write-failed': sourceId,
  },
  SOURCE_LIST_UNREADABLE: { unreadable: { fsCode: 'string' }, invalid: none },
  SOURCE_ID_TAKEN: {
    'repository-already-added': { url: 'string', existingId: 'string' },
    'folder-already-added': { path: 'string', existingId: 'string' },
    'folder-inside-source': takenFolder,
    'folder-contains-source': takenFolder,
  },
  SOURCE_LOCAL_UNREADABLE: {
    'not-found': path,
    permission: pathAndMessage,
    io: pathAndMessage,
    moved: pathAndTarget,
    'not-a-directory': path,
    'ambiguous-case': path,
    'changed-during-read': path,
    'classifier-unavailable': path,
  },
  CONTENT_RULE_VIOLATION: {
    'link-outside-folder': pathAndTarget,
    'link-to-network': pathAndTarget,
    'link-to-skipped': pathAndTarget,
    'special-file': path,
    'case-collision': path,
    limit: { path: 'string', limit: 'string' },
  },
  NO_INSTALLABLE_ARTIFACT: { 'folder-has-no-build': { name: 'string' } },
  PLAN_EXPIRED: { 'policy-changed': none, 'package-changed': none },
  PACKAGE_INCOMPATIBLE: {
    min_app_version: { name: 'string', version: 'string' },
    platform: { name: 'string', platform: 'string' },
    host_protocol: { name: 'string' },
  },
} as const satisfies Record<string, Record<string, Fields>>;

/**
 * The types below are derived from the table, so a new row changes them too. This works because
 * satisfies checks the table without widening its literal keys and kinds.
 */
type Table = typeof MARKETPLACE_ERROR_DETAIL_FIELDS;

export type MarketplaceErrorCodeWithDetail = keyof Table;

/** The details that a code can carry; without a code, those of all codes. */
export type MarketplaceErrorDetail<C extends MarketplaceErrorCodeWithDetail = MarketplaceErrorCodeWithDetail> = {
  /**
   * Builds one object type for each reason, then indexes by all reasons to get their union.
   * 'http-status' gives { reason: 'http-status' } & { host: string; status: number }, so testing
   * the reason narrows the other fields.
   */
  [K in C]: { [R in keyof Table[K]]: { reason: R } & ValuesOf<Table[K][R]> }[keyof Table[K]];
}[C];

/**
 * Turns kinds into value types, so 'string[]' becomes string[]; the empty field list becomes an
 * object type without fields.
 */
type ValuesOf<F> = { [N in keyof F]: F[N] extends MarketplaceErrorFieldKind ? FieldTypes[F[N]] : never };

/** A copy of the detail when it fits the code, else nothing: screens then treat the failure as one without details. */
export function parseMarketplaceErrorDetail<C extends MarketplaceErrorCodeWithDetail>(
  code: C,
  value: unknown,
): MarketplaceErrorDetail<C> | undefined;
/**
 * For codes that are plain strings at compile time; the result is then the union over all codes.
 * The implementation's own signature is invisible to callers, which is why it is repeated here.
 */
export function parseMarketplaceErrorDetail(code: string, value: unknown): MarketplaceErrorDetail | undefined;
export function parseMarketplaceErrorDetail(code: string, value: unknown): MarketplaceErrorDetail | undefined {
  if (!isRecord(value) || typeof value['reason'] !== 'string') return undefined;
  // An unknown code and a reason that belongs to another code both end here as undefined.
  const fields = fieldsOf(code, value['reason']);
  if (!fields) return undefined;
  const keys = Object.keys(value).filter((key) => key !== 'reason');
  // Equal counts, together with the membership test below, mean that the two sets of keys are the
  // same. { reason: 'dns' } has 0 fields where 1 is needed and fails here; { reason: 'dns', port:
  // 22 } has 1 of 1 and fails below, since port is not host.
  if (keys.length !== Object.keys(fields).length) return undefined;
  const valid = keys.every((key) => Object.hasOwn(fields, key) && fieldMatches(value[key], fields[key]!));
  // The copy is shallow: an array such as available is still the one that the caller passed.
  return valid ? ({ ...value } as MarketplaceErrorDetail) : undefined;
}

/**
 * No conversion takes place, so a value of the wrong type is refused even when it could be read as
 * the right one.
 */
export function fieldMatches(value: unknown, kind: MarketplaceErrorFieldKind): boolean {
  switch (kind) {
    case 'string':
      return typeof value === 'string';
    case 'number':
      // Number.isFinite is false for anything but a number, so '22' fails just as NaN and Infinity
      // do.
      return Number.isFinite(value);
    case 'credential-issuer':
      return isCredentialIssuer(value);
    case 'string[]':
      // An empty array passes, as every holds when there is nothing to test.
      return Array.isArray(value) && value.every((item) => typeof item === 'string');
  }
}

/** Code and reason come from outside: "constructor" must find nothing. */
function fieldsOf(code: string, reason: string): Fields | undefined {
  // The wider type lets any string be used as a key; the own-property checks make up for what the
  // compiler no longer rules out.
  const table: Record<string, Record<string, Fields>> = MARKETPLACE_ERROR_DETAIL_FIELDS;
  const reasons = Object.hasOwn(table, code) ? table[code]! : {};
  // Without this check 'constructor' would yield the inherited Object function. It has no
  // enumerable keys, so it would pass for an empty field list and a detail with that reason alone
  // would be accepted.
  return Object.hasOwn(reasons, reason) ? reasons[reason] : undefined;
}
