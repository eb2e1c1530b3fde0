import { reservedPrefixIn } from '../shared/dlp/credential-formats.ts';
import { holdsCredential } from '../shared/dlp/diagnostics.ts';
import { isRecord } from '../shared/is-record.ts';

// How packages and their sources are named, everywhere they are.

export const PACKAGE_KINDS = [
  'plugin',
  'agent-plugin',
  'mcp',
  'skill',
  'agent',
  'font',
  'language',
  'provider',
  'messaging-connection',
] as const;
export type PackageKind = (typeof PACKAGE_KINDS)[number];

export interface PackageKey {
  sourceId: string;
  kind: PackageKind;
  name: string;
}

export const isPackageKind = (value: unknown): value is PackageKind => PACKAGE_KINDS.some((kind) => kind === value);

export const isSourceId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9-]{2,63}$/.test(value);

export const isPackageName = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z][a-z0-9-]{1,62}[a-z0-9]$/.test(value) && !value.includes('--');

/** A name that looks like a password or token would be redacted wherever it is told, so no package may have it. */
export const isCredentialShapedName = (name: string): boolean =>
  reservedPrefixIn(name) !== null || holdsCredential(name);

export function isPackageKey(value: unknown): value is PackageKey {
  return isRecord(value) && isSourceId(value.sourceId) && isPackageKind(value.kind) && isPackageName(value.name);
}

/** The text that stands for a package where a record is keyed by packages. */
export const packageSwitchKey = ({ sourceId, kind, name }: PackageKey): string => `${sourceId}/${kind}/${name}`;

export function isPackageSwitchKey(value: string): boolean {
  const [sourceId, kind, name, ...rest] = value.split('/');
  return rest.length === 0 && isPackageKey({ sourceId, kind, name });
}
