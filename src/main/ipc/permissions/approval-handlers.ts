import type { ApprovalResponse } from '../../../shared/approval.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// The cards of a window: those that are still open, and the user's answers.

export function registerApprovalHandlers({ handle, approvalGate }: PermissionsDomainContext): void {
  handle(PERMISSIONS.approvalPending, { refusal: [] }, ({ contents }) => approvalGate.listPending(contents));

  handle(PERMISSIONS.approvalRespond, {}, async ({ contents }, response) => {
    if (!isResponse(response)) return { ok: false, error: 'invalid-response' };
    const { requestId } = response;
    const decision = approvalGate.needsFreshIdentity(requestId)
      ? await approvalGate.resolveFromDesktopRendererWithFreshIdentity(requestId, response, contents)
      : approvalGate.respond(response, contents);
    return decision ? { ok: true } : { ok: false, error: 'not-pending' };
  });
}

/** Whether the rest of it was offered, the gate knows. */
const isResponse = (value: unknown): value is ApprovalResponse =>
  isRecord(value) && typeof value.requestId === 'string' && typeof value.choice === 'string';
