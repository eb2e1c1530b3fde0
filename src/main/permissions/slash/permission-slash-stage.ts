/*
 * Builds the entry points for permission commands and connects them to the running services. The
 * command modules are imported when an entry point is called, not when permissionCommands runs.
 * The manager and the gate are fixed at creation, while the other services are read from the
 * context at call time, so one that is added to it later is still found.
 */
import type { BootstrapContext } from '../../composition/service-map.ts';
import type { PermissionModeService } from '../../conversation/chat-service/permission-mode-request.ts';
import type { ApprovalGate } from '../approval/approval-gate.ts';
import type { PermissionModeCommand } from '../approval/permission-mode-change.ts';
import type { PermissionManager } from '../permission-manager.ts';
import type { CommandedConversation } from './permission-slash-answers.ts';
import type { ReviewerSettings } from '../settings/reviewer-settings.ts';

export interface PermissionCommandServices {
  /** Answers what the user reads. Only for what they typed themselves. */
  runPermissionCommand: (args: string, conversation: CommandedConversation) => Promise<string>;
  /** For those who ask for another mode by other ways than the windows. */
  loadPermissionModeService: () => Promise<PermissionModeService>;
}

/** Absent until its subsystem is there. */
interface LaterServices {
  readonly rewireReviewerAgent?: (settings?: ReviewerSettings) => Promise<void>;
}

export function permissionCommands(
  context: BootstrapContext,
  services: { readonly permissionManager: PermissionManager; readonly approvalGate: ApprovalGate },
): PermissionCommandServices {
  return {
    async runPermissionCommand(args, conversation) {
      const { runPermissionCommand } = await import('./permission-slash-answers.ts');
      const { workspaceLifecycleOf } = await import('./permission-slash-commands.ts');
      const { auditLogger, workspaceRoots, hookTrust } = context;
      // The cast makes the field readable though it may be missing. Its value is then undefined,
      // and reviewer changes are stored without a rewire.
      const { rewireReviewerAgent } = context as LaterServices;
      // Stays undefined without workspace roots; folders can then be listed but not permanently
      // opened or closed.
      const workspace = workspaceRoots && workspaceLifecycleOf(workspaceRoots);
      const needs = { ...services, auditLogger, workspace, hookTrust, rewireReviewer: rewireReviewerAgent };
      return runPermissionCommand(args, conversation, needs);
    },
    async loadPermissionModeService() {
      const { parsePermissionModeCommand } = await import('./permission-slash-parser.ts');
      // The rest pattern collects the module's other exports, so they reach the service unchanged.
      const { applyPermissionModeCommand, ...bypasses } = await import('../approval/permission-mode-change.ts');
      return {
        ...bypasses,
        parsePermissionModeCommand,
        // Replaces the export taken out above by one with the services already filled in. Callers
        // give just the command and the bypass, and the audit logger is looked up at each call.
        applyPermissionModeCommand: (command: PermissionModeCommand, { approvalBypass }) =>
          applyPermissionModeCommand(command, { ...services, auditLogger: context.auditLogger, approvalBypass }),
      };
    },
  };
}
