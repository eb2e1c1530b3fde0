/*
 * Sets up approvals at start: it loads the merged policy, builds the gate over the process-wide
 * surfaces and hands back both, along with the function that updates those surfaces. The gate and
 * the policy service share one local variable through closures, so a change made through the
 * service reaches the gate without rebuilding it. In desktop mode the app windows are tied to the
 * surfaces too, while headless mode is marked in the result as having no surface.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { BootstrapContext } from '../../composition/service-map.ts';
import { qorHomeRefusalReason } from '../../home/home-refusal.ts';
import type { NoticeContext } from '../../home/home-notices.ts';
import { t } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';
import { ApprovalGate } from './approval-gate.ts';
import { type ApprovalSurfaceOperation, approvalSurfaces, updateApprovalSurface } from './approval-surfaces.ts';
import { followAppWindows } from './follow-windows.ts';
import { suggestShellRule } from './shell-rule-suggestion.ts';
import { loadMergedPolicy, type MergedPolicy, type PolicyDocument, writeUserPolicy } from './policy-document.ts';

const log = createLogger('approval-gate');

/** The policy as it holds now. */
export interface ApprovalPolicyService {
  current(): MergedPolicy;
  change(patch: Partial<PolicyDocument>): Promise<MergedPolicy>;
}

export interface ApprovalServices {
  approvalGate: ApprovalGate;
  approvalPolicy: ApprovalPolicyService;
  updateApprovalSurface: (operation: ApprovalSurfaceOperation) => void;
  /** There is no window that could show a question. */
  approvalSurface?: 'unavailable';
}

/** `isExec`: one prompt is run from a command line. */
export async function startApprovals(context: BootstrapContext, isExec: boolean): Promise<ApprovalServices> {
  const { mode, auditLogger, memoryManager, notificationService } = context;
  let policy = await loadMergedPolicy();
  // Not awaited, so start does not wait for the notice. That is possible because the function
  // catches its own failures and leaves no unhandled rejection.
  if (policy.adminReason) void tellOfInvalidPolicy(policy.adminReason, notificationService);

  const approvalGate = new ApprovalGate({
    surfaces: approvalSurfaces,
    auditLogger,
    // Must stay a function: `change` reassigns the variable, and a value passed here would keep
    // the gate on the policy loaded at start.
    policy: () => policy,
    notify: (notification) => notificationService?.fire(notification),
    titleOf: (sessionId) => memoryManager?.sessions.getSessionListEntry(sessionId)?.title,
    suggestShellRule,
    isHomeRefused: () => qorHomeRefusalReason() !== undefined,
    ...(isExec && { headless: { onDenied: ({ toolName }) => log.warn('nobody can approve %s here', toolName) } }),
  });
  if (mode === 'desktop') followAppWindows(() => context.conversationLoop?.getSessionId());

  return {
    approvalGate,
    approvalPolicy: {
      current: () => policy,
      async change(patch) {
        await writeUserPolicy(patch);
        // Reloads after the write, so the new value is again the merged policy and not just the
        // patch. If the write or the load rejects, the assignment is not reached and the previous
        // policy stays in force.
        return (policy = await loadMergedPolicy());
      },
    },
    updateApprovalSurface,
    ...(mode === 'headless' && { approvalSurface: 'unavailable' as const }),
  };
}

async function tellOfInvalidPolicy(reason: string, notices: Pick<NoticeContext, 'deliver'> | undefined): Promise<void> {
  try {
    const title = t('be_policyStore.invalidAdminPolicy');
    await notices?.deliver({ kind: 'system', title, body: reason, bypassFocusGate: true });
  } catch (error) {
    log.warn('the notice of an invalid policy was not shown: %s', errorMessageOf(error));
  }
}
