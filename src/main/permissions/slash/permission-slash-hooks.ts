/*
 * Passes a parsed hooks command to the operation that belongs to it and returns that operation's
 * promise as it is. The trust state lives behind HookTrustOperations; nothing is stored or checked
 * here.
 */
import type { CommandFailure } from './permission-slash-commands.ts';
import type { PermissionHooksCommand } from './permission-slash-parser.ts';

export interface HookTrustItem {
  readonly fileName: string;
}

export interface HookTrustList {
  readonly ok: true;
  readonly verb: 'list';
  readonly active: readonly HookTrustItem[];
  readonly disabled: readonly HookTrustItem[];
}

/**
 * Only a list carries items. The other verbs merely confirm, so a caller must check the verb
 * before reading active or disabled.
 */
export type HooksCommandResult =
  | HookTrustList
  | { readonly ok: true; readonly verb: 'accept' | 'disable' | 'reject' }
  | CommandFailure;

/** Which scripts may run beside tool calls. */
export interface HookTrustOperations {
  listHookTrustState(): Promise<HookTrustList | CommandFailure>;
  acceptHookTrust(name: string): Promise<HooksCommandResult>;
  disableHookTrust(name: string): Promise<HooksCommandResult>;
  rejectHookTrust(name: string): Promise<HooksCommandResult>;
}

export function dispatchPermissionHooksCommand(
  command: PermissionHooksCommand,
  hooks: HookTrustOperations,
): Promise<HooksCommandResult> {
  // Switching on sub also narrows the type: name exists in the cases after 'list' but not in
  // 'list' itself.
  switch (command.sub) {
    case 'list':
      return hooks.listHookTrustState();
    case 'accept':
      return hooks.acceptHookTrust(command.name);
    case 'disable':
      return hooks.disableHookTrust(command.name);
    case 'reject':
      return hooks.rejectHookTrust(command.name);
  }
}
