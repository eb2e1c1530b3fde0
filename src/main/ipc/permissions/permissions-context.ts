/*
 * Describes the one object from which the handlers of permission requests take what they need.
 * Optional services may be absent, so a handler has to have an answer without them, as the audit
 * handlers do with a failure and the hook list with an empty one. Larger types are narrowed to the
 * members in use, which keeps the handlers from depending on the rest.
 */
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import type { ApprovalServices } from '../../permissions/approval/approval-stage.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import type { HookTrustOperations } from '../../permissions/slash/permission-slash-hooks.ts';
import type { ApprovalSentenceSelector } from '../../permissions/review/approval-sentence-selector.ts';
import type { ReviewerSettings } from '../../permissions/settings/reviewer-settings.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-roots.ts';
import type { Ipc, IpcNeeds } from '../handle.ts';

/** What the requests about permissions work with. */
export interface PermissionsDomainContext
  extends
    Pick<Ipc, 'handle'>,
    Pick<IpcNeeds, 'getAppWindows'>,
    Pick<ApprovalServices, 'approvalGate' | 'approvalPolicy'> {
  readonly permissionManager?: PermissionManager;
  readonly auditLogger?: AuditLogger;
  readonly settingsService?: Pick<SettingsService, 'get' | 'set' | 'getSecret' | 'setSecret' | 'deleteSecret'>;
  readonly workspaceRoots?: WorkspaceRoots;
  /**
   * The settings may be left out; the reviewer command hands on those it was given.
   */
  readonly rewireReviewerAgent?: (settings?: ReviewerSettings) => Promise<void>;
  readonly hookTrust?: HookTrustOperations;
  /** It changes with the reviewer. */
  readonly getApprovalSentenceSelector?: () => ApprovalSentenceSelector | undefined;
}
