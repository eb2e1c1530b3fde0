/*
 * Defines the record that describes extension confinement on Windows and a check that accepts it
 * only as a whole. The check compares the set of keys, then the fields with one permitted value,
 * and finally looks up the readiness in a table that dictates the backends and the permitted
 * reasons. Version and egress identity follow from the selected backend.
 */
import { isRecord } from '../../shared/is-record.ts';

// Which backend confines the processes of extensions on Windows. The record is made elsewhere and checked here to the last
// field: what it promises is what users are told.

const REASONS = [
  'not-windows',
  'unsupported-arch',
  'binary-missing',
  'probe-failed',
  'tier-unsupported',
  'request-rejected',
  'launcher-mismatch',
  'powershell-start-failed',
  'unverified-session',
  'not-requested',
  'native-validation-required',
  'checking',
  'ready',
  'readiness-deadline',
  'ancestor-policy-unsupported',
  'runtime-start-failed',
  'endpoint-isolation-unverified',
  'bash-incompatible',
  'ancestor-already-admitted',
  'runtime-unavailable',
] as const;

export type WindowsExtensionReason = (typeof REASONS)[number];
export type WindowsExtensionBackend = 'mxc' | 'srt-win' | 'none';

/**
 * These values are both the type and the runtime check, so changing one here changes which records
 * are accepted.
 */
const FIXED = {
  uiPolicy: 'ui-enabled',
  proxyOwnerVerified: false,
  hostLoopback: 'bidirectional',
  inboundProtection: 'host-firewall',
  dnsProtection: 'host-resolver',
  ancestorAccess: 'query-enumerate-only',
  ancestorNameExposure: true,
} as const;

export type WindowsExtensionBackendPlan = Readonly<typeof FIXED> & {
  readonly requestedBackend: 'mxc' | 'none';
  readonly selectedBackend: WindowsExtensionBackend;
  readonly readiness: 'off' | 'checking' | 'ready' | 'fallback' | 'unavailable' | 'rejected';
  readonly reason: WindowsExtensionReason;
  readonly fallbackVersion: '0.0.80' | null;
  readonly egressIdentity: 'kernel-channel' | 'shared';
};

/**
 * Sorted so that isValid() can compare keys position by position, whatever order the record was
 * built in.
 */
const KEYS = [
  ...Object.keys(FIXED),
  'requestedBackend',
  'selectedBackend',
  'readiness',
  'reason',
  'fallbackVersion',
  'egressIdentity',
].toSorted();

/**
 * Reasons that cannot explain a fallback or an unavailable backend.
 */
const SETTLED = ['not-requested', 'checking', 'ready', 'ancestor-already-admitted'];
const allBut = (...excluded: readonly string[]) => REASONS.filter((reason) => !excluded.includes(reason));

/**
 * Keyed by readiness. "fallback" permits 16 of the 20 reasons and "unavailable" 15, as it also
 * excludes "readiness-deadline". A reason added to REASONS is permitted in both unless it is
 * excluded here.
 */
const ROWS: Record<string, readonly [requested: string, selected: string, reasons: readonly string[]]> = {
  off: ['none', 'none', ['not-requested']],
  checking: ['mxc', 'none', ['checking']],
  ready: ['mxc', 'mxc', ['ready']],
  fallback: ['mxc', 'srt-win', allBut(...SETTLED)],
  unavailable: ['mxc', 'none', allBut(...SETTLED, 'readiness-deadline')],
  rejected: ['mxc', 'none', ['readiness-deadline', 'ancestor-already-admitted', 'request-rejected']],
};

export function assertSandboxWindowsExtensionPlan(value: unknown): asserts value is WindowsExtensionBackendPlan {
  if (!isRecord(value) || !isValid(value)) throw new Error('Invalid Windows extension backend plan');
}

function isValid(plan: Record<string, unknown>): boolean {
  const keys = Object.keys(plan).toSorted();
  // An unknown extra field is refused just like a lacking one.
  if (keys.length !== KEYS.length || keys.some((key, at) => key !== KEYS[at])) return false;
  if (Object.entries(FIXED).some(([key, fixed]) => plan[key] !== fixed)) return false;
  const readiness = String(plan['readiness']);
  // A plain lookup would also find inherited names such as "constructor", which are no readiness.
  const row = Object.hasOwn(ROWS, readiness) ? ROWS[readiness] : undefined;
  if (!row) return false;
  const [requested, selected, reasons] = row;
  // For example, "fallback" demands requested "mxc", selected "srt-win", version "0.0.80" and
  // identity "shared"; "ready" demands "mxc" twice, null and "kernel-channel".
  return (
    plan['requestedBackend'] === requested &&
    plan['selectedBackend'] === selected &&
    reasons.includes(plan['reason'] as string) &&
    plan['fallbackVersion'] === (selected === 'srt-win' ? '0.0.80' : null) &&
    plan['egressIdentity'] === (selected === 'mxc' ? 'kernel-channel' : 'shared')
  );
}
