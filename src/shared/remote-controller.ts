import { CodedError } from './coded-error.ts';

// Somebody outside the app windows may drive a conversation. Their authority is bound to that one conversation, and the
// binding counts only while the pairing or the bridge route behind it is still valid.
export interface PairedShareGuard {
  isCurrent(share: object): boolean;
  refreshCurrent(share: object): Promise<boolean>;
}

export interface BridgeBinding {
  readonly bridgeId: string;
  readonly bridgeEpoch: number;
  readonly routeId: string;
  readonly routeEpoch: number;
  readonly scope: string;
}

export interface BridgeGuard {
  isCurrent(binding: BridgeBinding): boolean;
}

export interface TailnetControllerAuthority {
  readonly kind: 'tailnet-controller';
  readonly actorId: string;
  readonly pairedShare?: object;
  readonly pairedShareGuard?: PairedShareGuard;
}

export interface PlatformBridgeAuthority {
  readonly kind: 'platform-bridge';
  readonly actorId: string;
  readonly bridgeBinding: BridgeBinding;
  readonly bridgeGuard: BridgeGuard;
}

export type RemoteControllerAuthority = TailnetControllerAuthority | PlatformBridgeAuthority;

export class RemoteControllerContractError extends CodedError {
  constructor(code: 'tailnet-controller-pairing-required') {
    super(code);
    this.name = 'RemoteControllerContractError';
  }
}

// Keyed by the very object that was bound: an equal record made elsewhere is not bound.
const boundSessions = new WeakMap<RemoteControllerAuthority, string>();

export function isTailnetPairedShareCurrent(authority: RemoteControllerAuthority | undefined): boolean {
  if (authority?.kind !== 'tailnet-controller') return true;
  const { pairedShare, pairedShareGuard } = authority;
  if (!pairedShare && !pairedShareGuard) return true;
  if (!pairedShare || !pairedShareGuard) return false;
  return holds(() => pairedShareGuard.isCurrent(pairedShare));
}

export function isRemoteControllerAuthorityCurrent(authority: RemoteControllerAuthority | undefined): boolean {
  if (!authority) return true; // a local user
  if (authority.kind === 'tailnet-controller') return isTailnetPairedShareCurrent(authority);
  return holds(() => authority.bridgeGuard.isCurrent(authority.bridgeBinding));
}

export function bindRemoteControllerToSession<A extends RemoteControllerAuthority>(authority: A, sessionId: string): A {
  if (!sessionId.trim() || !isRemoteControllerAuthorityCurrent(authority) || !authority.actorId?.trim()) {
    throw new Error('Invalid remote controller session binding');
  }
  const bound: A = { ...authority };
  Object.freeze(bound);
  boundSessions.set(bound, sessionId);
  return bound;
}

export function isRemoteControllerBoundToSession(
  authority: RemoteControllerAuthority | undefined,
  sessionId: string | undefined,
): boolean {
  if (!authority) return true;
  return !!sessionId && boundSessions.get(authority) === sessionId && isRemoteControllerAuthorityCurrent(authority);
}

export async function refreshRemoteControllerBoundToSession(
  authority: RemoteControllerAuthority | undefined,
  sessionId: string | undefined,
): Promise<boolean> {
  if (!isRemoteControllerBoundToSession(authority, sessionId)) return false;
  if (authority?.kind === 'tailnet-controller') {
    const { pairedShare, pairedShareGuard } = authority;
    if (!pairedShare || !pairedShareGuard) {
      throw new RemoteControllerContractError('tailnet-controller-pairing-required');
    }
    try {
      if ((await pairedShareGuard.refreshCurrent(pairedShare)) !== true) return false;
    } catch {
      return false;
    }
  }
  return isRemoteControllerBoundToSession(authority, sessionId); // it may have been revoked during the wait
}

export function remoteControllerOriginOf(
  authority: RemoteControllerAuthority | undefined,
): RemoteControllerAuthority['kind'] | undefined {
  return authority?.kind;
}

// A guard that fails, or answers anything but true, vouches for nobody.
function holds(test: () => boolean): boolean {
  try {
    return test() === true;
  } catch {
    return false;
  }
}
