import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { ApprovalDecision } from '../../permissions/contracts.ts';
import { emit } from '../handle.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// Who allows one thing after the other may be better served by a reviewer that knows what is harmless.

const WINDOW_MS = 10 * 60_000;
const QUIET_MS = 24 * 60 * 60_000;
const THRESHOLD = 5;

export function suggestReviews(
  context: Pick<PermissionsDomainContext, 'approvalGate' | 'permissionManager' | 'auditLogger' | 'getAppWindows'>,
  now: () => number = Date.now,
): void {
  const { approvalGate, permissionManager, auditLogger, getAppWindows } = context;
  const asked = new Map<string, string>();
  let allowed: { at: number; isAlways: boolean }[] = [];
  let lastSuggestion = -Infinity;

  const noteAnswer = ({ choice }: ApprovalDecision, toolName: string | undefined) => {
    if (!choice.startsWith('allow') || toolName === '/permission mode') return;
    if (permissionManager?.getMode() !== 'default') return;
    const at = now();
    allowed = [...allowed.filter((answer) => at - answer.at < WINDOW_MS), { at, isAlways: choice === 'allow-always' }];
    if (at - lastSuggestion < QUIET_MS) return;
    const allowCount = allowed.length;
    const allowAlwaysCount = allowed.filter(({ isAlways }) => isAlways).length;
    if (allowAlwaysCount === 0 && allowCount < THRESHOLD) return;
    lastSuggestion = at;
    const reason = allowAlwaysCount > 0 ? 'allow-always' : 'repeat-allow';
    const counts = `allowCount=${allowCount} allowAlwaysCount=${allowAlwaysCount} windowMs=${WINDOW_MS}`;
    auditLogger?.log({
      timestamp: new Date(at).toISOString(),
      sessionId: 'permissions',
      type: 'approval',
      output: `[permission-review:suggest] reason=${reason} ${counts}`,
    });
    const suggestion = { reason, allowCount, allowAlwaysCount, threshold: THRESHOLD, windowMs: WINDOW_MS } as const;
    emit(getAppWindows(), PERMISSIONS.reviewSuggestion, suggestion);
  };

  approvalGate.observePendingApprovals({
    onPending: ({ requestId, toolName }) => void asked.set(requestId, toolName),
    onSettled(requestId, decision) {
      noteAnswer(decision, asked.get(requestId));
      asked.delete(requestId);
    },
  });
}
