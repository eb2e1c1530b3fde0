/*
 * Connects script hooks to the rest of the program at startup. The hook system is booted with an
 * authorizer built from the permission manager, then its manager is put into the tool execution
 * parts and subscribed to notifications. Permission manager and notification service may both be
 * absent, and their wiring is then left out.
 */
import { isRecord } from '../../../shared/is-record.ts';
import type { BootstrapContext } from '../../composition/service-map.ts';
import type { NotificationService } from '../../notifications/notification-service.ts';
import type { PermissionContext } from '../../permissions/contracts.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import type { HookTrustOperations } from '../../permissions/slash/permission-slash-hooks.ts';
import type { ToolExecutionParts } from '../executor-stage.ts';
import { bootHookSystem } from './boot-hook-system.ts';
import type { HookCommandAuthorizer } from './hook-chain.ts';
import type { ScriptHookManager } from './script-hook-manager.ts';
import { scriptHooksOfCalls } from './tool-hooks.ts';

export interface ScriptHookServices {
  /** One for all conversations. */
  scriptHookManager: ScriptHookManager;
  hookTrust: HookTrustOperations;
}

export async function startScriptHooks(
  { permissionManager, notificationService, auditLogger }: BootstrapContext,
  parts: ToolExecutionParts,
): Promise<ScriptHookServices> {
  const authorizeCommand = permissionManager && authorizeByRules(permissionManager);
  const { manager, hookTrust } = await bootHookSystem({ notificationService, auditLogger, authorizeCommand });
  // Written into the caller's object, so `parts.scriptHooks` is set only once the boot has
  // succeeded.
  parts.scriptHooks = scriptHooksOfCalls(manager);
  if (notificationService) tellHooksOfNotifications(notificationService, manager);
  return { scriptHookManager: manager, hookTrust };
}

/**
 * `onNotification` is taken off the service and called without a receiver, so it must not rely on
 * `this`.
 */
export function tellHooksOfNotifications(
  { onNotification }: Pick<NotificationService, 'onNotification'>,
  manager: Pick<ScriptHookManager, 'runLifecycleEvent'>,
): void {
  onNotification(({ kind: notificationType, title, body, contextRef }) => {
    const { sessionId } = isRecord(contextRef) ? contextRef : {};
    // A context that is no record, or whose `sessionId` is no string, still reaches the hooks,
    // under the session `unknown`.
    const session = typeof sessionId === 'string' ? sessionId : 'unknown';
    const details = { notificationType, message: `${title}\n${body}` };
    // Not awaited, and the decision is dropped: a hook can't hold up or veto a notification.
    void manager.runLifecycleEvent('Notification', session, 'unknown', details);
  });
}

/** The user accepted the very content of the script, so nobody is asked again; a rule that forbids its command holds. */
export const authorizeByRules =
  (manager: PermissionManager): HookCommandAuthorizer =>
  async ({ command, folder, trustOrigin }) => {
    // Must finish before `checkDetailed`, which answers synchronously and so can't wait for the
    // folder's rules to load.
    await manager.ensureProjectRulesLoaded(folder);
    const context = { trustOrigin, projectRulesCwd: folder } as PermissionContext;
    // Not the agent's own shell: whoever forbids that altogether has not forbidden what guards the agent.
    const judged = manager.checkDetailed('script_hook', 'builtin', 'shell', { command }, context);
    manager.forgetDecision(judged);
    // Any verdict but `deny` becomes `allow`, including one that would have asked the user; the
    // reason is passed on unchanged.
    return { decision: judged.decision === 'deny' ? 'deny' : 'allow', reason: judged.reason };
  };
