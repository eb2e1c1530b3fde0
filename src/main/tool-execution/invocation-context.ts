import { AsyncLocalStorage } from 'node:async_hooks';
import type { PermissionContext } from './contracts.ts';

// Work that a tool starts (a shell, a request, a sub-agent) often has to know which call it belongs to, far from where the
// tool was given its context. The executor holds this record around each attempt.
export interface ToolInvocation {
  readonly toolName: string;
  readonly toolUseId: string;
  readonly sessionId: string | undefined;
  readonly executionCwd: string;
  readonly headless: boolean;
  readonly approvalSurface?: 'unavailable';
  readonly unattributedApproval?: boolean;
  readonly abortSignal: AbortSignal;
  readonly permissionContext: PermissionContext;
  /** What the decision about the call rested on. */
  readonly permissionEvidence: {
    readonly admissionDenial?: { readonly code: string; readonly reason: string };
    readonly floor?: { readonly code: string; readonly reason: string };
    readonly exfiltration?: unknown;
    readonly manualRerun?: boolean;
    readonly ownerUnattended?: boolean;
    readonly permissionStoreError?: string;
  };
  /** The tool needed an approval, and nobody could give one. Counts once for each call. */
  noteApprovalUnavailable(): void;
  /** The host did something for the tool while it ran. */
  noteEffect(effect: string): void;
}

const invocations = new AsyncLocalStorage<ToolInvocation>();

export const runInToolInvocation = <T>(invocation: ToolInvocation, run: () => T): T => invocations.run(invocation, run);

export const currentToolInvocation = (): ToolInvocation | undefined => invocations.getStore();
