/*
 * Takes a wish for another permission mode, has a service parse it as a command and apply it, and
 * announces the change once it has been made. Whether the approval bypass counts as external
 * decides if the command is made durable. Refusals come back as values with a code and a message,
 * while an exception from the service reaches the caller.
 */
import type { AuditLoggerPort } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { type Refusal } from './contracts.ts';

export interface ApprovalBypassSource {
  source: string;
  trustOrigin: string;
  explicitUserAction?: boolean;
}

export interface PermissionModeCommand {
  mode: string;
  durable: boolean;
}

type Refused = Refusal & { message: string };

/** Who decides about a change of mode. It is loaded with the first request for one. */
export interface PermissionModeService {
  resolvePermissionModeApprovalBypass(source: ApprovalBypassSource | undefined): ApprovalBypassSource | undefined;
  isExternalApprovalBypass(bypass: ApprovalBypassSource | undefined): boolean;
  parsePermissionModeCommand(text: string): PermissionModeCommand | { ok: false; error: string };
  applyPermissionModeCommand(
    command: PermissionModeCommand,
    deps: {
      permissionManager: object;
      approvalGate?: unknown;
      auditLogger?: AuditLoggerPort;
      approvalBypass?: ApprovalBypassSource;
    },
  ): Promise<{ ok: true; mode: string; notice?: string } | Refused>;
}

export interface PermissionModeContext {
  conversationLoop: Pick<ConversationLoop, 'deps'>;
  auditLogger?: AuditLoggerPort;
  /**
   * Without a loader each request is refused as if there were no permission manager.
   */
  loadPermissionModeService?: () => Promise<PermissionModeService>;
}

const refused = (error: string, message: string): Refused => ({ ok: false, error, message });

/** A surface asks for another permission mode. What comes from outside holds until Qor is closed, all else for good. */
export async function requestPermissionModeChange(
  { conversationLoop, auditLogger, loadPermissionModeService }: PermissionModeContext,
  mode: unknown,
  bypassSource?: ApprovalBypassSource,
): Promise<{ ok: true; mode: string; notice?: string } | Refused> {
  if (typeof mode !== 'string') return refused('invalid-mode', 'mode must be a string');
  const { permissionManager, approvalGate, broadcastPermissionConfigChanged } = conversationLoop.deps;
  const service = await loadPermissionModeService?.();
  if (!service) return refused('no-permission-manager', 'permission manager not initialized');

  const approvalBypass = service.resolvePermissionModeApprovalBypass(bypassSource);
  const isExternal = service.isExternalApprovalBypass(approvalBypass);
  // The flag travels in the command text, so the parser sees the same form as a typed command: 'x'
  // becomes 'x --durable'.
  const command = service.parsePermissionModeCommand(isExternal ? mode : `${mode} --durable`);
  if ('error' in command) return refused('invalid-mode', command.error);
  // Guards against a parser that did not take the flag over: the change would then be applied
  // without lasting.
  if (!isExternal && !command.durable) {
    return refused('missing-durable-confirm', 'durable mode command must require modal confirmation');
  }
  // Comes after the parsing, so an unknown mode is reported as such even when there is no manager.
  if (!permissionManager) return refused('no-permission-manager', 'permission manager not initialized');

  const answer = await service.applyPermissionModeCommand(command, {
    permissionManager,
    approvalGate,
    auditLogger,
    approvalBypass,
  });
  if (!answer.ok) return answer;
  // Only after success, so nobody is told of a change that was refused.
  broadcastPermissionConfigChanged?.();
  // Without a notice the key is left out, not set to undefined.
  return { ok: true, mode: answer.mode, ...(answer.notice !== undefined && { notice: answer.notice }) };
}
