import { AsyncLocalStorage } from 'node:async_hooks';
import type { RemoteControllerAuthority } from '../../shared/remote-controller.ts';

// On whose authority the running turn acts. Every tool call, hook and approval made inside it reads this record without
// being handed it; what a turn starts (a routine run, a sub-agent) enters a record derived from its own.
export interface InvocationAuthority {
  readonly remoteControllerAuthority?: RemoteControllerAuthority;
  readonly headless?: boolean;
  readonly ownerUnattended?: boolean;
  readonly approvalSurface?: 'unavailable';
  readonly overlayTriggerOrigin?: string;
  readonly floor?: { readonly code: string; readonly reason: string };
  readonly abortSignal?: AbortSignal;
  /** Hooks of plugins may run, unless a caller said no. */
  readonly allowExternalHooks?: boolean;
  readonly withholdSessionAuthority?: boolean;
}

const authorities = new AsyncLocalStorage<InvocationAuthority>();

export function runWithInvocationAuthority<T>(authority: InvocationAuthority, run: () => T): T {
  return authorities.run(Object.freeze({ ...authority }), run);
}

export const currentInvocationAuthority = (): InvocationAuthority | undefined => authorities.getStore();
