import { randomBytes } from 'node:crypto';
import { Emitter } from '../../../shared/event.ts';
import type { ToolApprovalWait } from '../../tool-execution/ceiling.ts';
import type { PermissionContext } from '../contracts.ts';

// Who is behind a connection. What runs in the sandbox shows a token to the proxy; this host alone knows whose it is.

/** What the decision about a command's connections needs to know of the call. */
export interface ShellEgressContext {
  readonly sessionId?: string;
  readonly headless?: boolean;
  readonly ownerUnattended?: boolean;
  readonly toolApprovalWait?: ToolApprovalWait;
  readonly onNoApprover?: () => void;
  readonly permissionContext?: PermissionContext;
  readonly workspaceRoot?: string;
  readonly approvalSurface: 'interactive' | 'unavailable';
}

export type EgressOwner =
  | {
      readonly kind: 'shell';
      readonly toolName: string;
      readonly toolUseId?: string;
      readonly context: ShellEgressContext;
    }
  | { readonly kind: 'terminal'; readonly tabId: string; readonly sessionId: string }
  | {
      readonly kind: 'worker';
      readonly role: 'worker' | 'plugin-child' | 'mcp-server' | 'hook';
      readonly pluginId?: string;
      readonly instanceId?: string;
    };

export interface ReleasedInvocation {
  readonly token: string;
  readonly owner: EgressOwner;
  readonly processGroup?: number;
}

const TOKEN_BYTES = 16;

export interface EgressInvocationOptions {
  readonly abortSignal?: AbortSignal;
  /** Stops the clock of the process while somebody is asked about one of its connections. Answers how it goes on. */
  readonly pauseClock?: () => () => void;
}

const live = new Map<string, EgressInvocationOptions & { readonly owner: EgressOwner }>();
const released = new Emitter<ReleasedInvocation>();

/** One process with a way to the network, from before it starts until it has ended. */
export class EgressInvocation {
  readonly token: string;
  readonly owner: EgressOwner;
  #processGroup: number | undefined;

  constructor(token: string, owner: EgressOwner) {
    this.token = token;
    this.owner = owner;
  }

  noteProcessGroup(group: number): void {
    if (!Number.isInteger(group) || group <= 1) {
      throw new Error(`egress invocation: invalid process group ${String(group)}`);
    }
    this.#processGroup = group;
  }

  release(): void {
    if (!live.delete(this.token)) return;
    const group = this.#processGroup;
    released.fire({ token: this.token, owner: this.owner, ...(group !== undefined && { processGroup: group }) });
  }
}

export function openEgressInvocation(owner: EgressOwner, options: EgressInvocationOptions = {}): EgressInvocation {
  let token: string;
  do token = randomBytes(TOKEN_BYTES).toString('hex');
  while (live.has(token));
  live.set(token, { ...options, owner });
  return new EgressInvocation(token, owner);
}

export const egressInvocationOwner = (token: string): EgressOwner | undefined => live.get(token)?.owner;
export const egressInvocationAbortSignal = (token: string): AbortSignal | undefined => live.get(token)?.abortSignal;
export const pauseEgressInvocationClock = (token: string): (() => void) | undefined => live.get(token)?.pauseClock?.();
export const isEgressInvocationLive = (token: string): boolean => live.has(token);

/** They hear of it when the token is no longer known. */
export const onEgressInvocationReleased = released.event;

export const decodeEgressAttributionKey = (key: string): string => Buffer.from(key, 'base64').toString('utf8');
