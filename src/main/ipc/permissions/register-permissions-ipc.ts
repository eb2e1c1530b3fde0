import { registerConfigTrustIpc } from '../../home/trust/config-trust-ipc.ts';
import { registerApprovalHandlers } from './approval-handlers.ts';
import { registerAuditHandlers } from './audit-handlers.ts';
import { registerCommandHandlers } from './command-handlers.ts';
import { registerEgressHandlers } from './egress-handlers.ts';
import { registerModeHandlers } from './mode-handlers.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';
import { registerPolicyHandlers } from './policy-handlers.ts';
import { registerRecentlyDeniedHandlers } from './recently-denied-handlers.ts';
import { registerRuleHandlers } from './rule-handlers.ts';
import { registerSandboxHandlers } from './sandbox-handlers.ts';
import { suggestReviews } from './review-suggestions.ts';
import { registerSentenceHandler } from './sentence-handler.ts';
import { registerUpstreamProxyHandlers } from './upstream-proxy-handlers.ts';
import { registerUserApprovalHandlers } from './user-approval-handlers.ts';

export function registerPermissionsIpc(context: PermissionsDomainContext): void {
  registerApprovalHandlers(context);
  registerModeHandlers(context);
  registerPolicyHandlers(context);
  registerUserApprovalHandlers(context);
  registerRecentlyDeniedHandlers(context);
  registerRuleHandlers(context);
  registerCommandHandlers(context);
  registerAuditHandlers(context);
  registerSentenceHandler(context);
  registerConfigTrustIpc(context);
  registerSandboxHandlers(context);
  registerEgressHandlers(context);
  registerUpstreamProxyHandlers(context);
  suggestReviews(context);
}
