/*
 * Starts permissions, approvals, slash commands and review in that order and merges their results
 * into one set of services. The approvals are awaited before the commands are built, since these
 * take both earlier results, and the review gets the permission manager of the first step. At
 * stop, the approval gate, if there is one, disposes of what is pending.
 */
import { hasHeadlessExecFlags } from '../../headless/exec-arguments.ts';
import { type ApprovalServices, startApprovals } from '../../permissions/approval/approval-stage.ts';
import { type PermissionCommandServices, permissionCommands } from '../../permissions/slash/permission-slash-stage.ts';
import { type PermissionServices, startPermissions } from '../../permissions/permission-stage.ts';
import { type ReviewServices, startReview } from '../../permissions/review/review-stage.ts';
import { noteChildSession } from '../../permissions/session-families.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends ApprovalServices, PermissionServices, PermissionCommandServices, ReviewServices {}
}

export const permissions: CompositionModule = {
  name: 'permissions',
  async boot(context) {
    // True for a headless run with exec flags among the arguments that follow the executable and
    // the script.
    const isExec = context.mode === 'headless' && hasHeadlessExecFlags(process.argv.slice(2));
    const permissions = startPermissions(context);
    const approvals = await startApprovals(context, isExec);
    return {
      ...permissions,
      ...approvals,
      ...permissionCommands(context, { ...permissions, ...approvals }),
      ...(await startReview(context, permissions.permissionManager)),
      // Must stand after the spread of the approvals, whose function of the same name it replaces
      // and then calls.
      updateApprovalSurface(operation) {
        // Who asks through a conversation belongs to it, and loses with it what was allowed there.
        if (operation.kind === 'inherit' && operation.parentSessionId !== undefined) {
          noteChildSession(operation.sessionId, operation.parentSessionId);
        }
        approvals.updateApprovalSurface(operation);
      },
    };
  },
  stops: { 'pending-approvals': ({ approvalGate }) => approvalGate?.disposeAll() },
};
