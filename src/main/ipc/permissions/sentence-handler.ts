import { type IpcFailure, UNAUTHORIZED_FRAME_RESULT } from '../../../contract/ipc-result.ts';
import type { ApprovalChoice } from '../../../shared/approval.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { dispatchPermissionSlash } from '../../permissions/slash/permission-slash.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

// "/allow" and a sentence: which of the answers that a card offers the user means. It gives none of them.

export interface PathAccessOption {
  readonly id: string;
  readonly choice: ApprovalChoice;
  /** It opens more than was asked for. */
  readonly widens: boolean;
  readonly path?: string;
}

const refuse = (error: string, message: string): IpcFailure => ({ ok: false, error, message });

export function registerSentenceHandler({
  handle,
  approvalGate,
  getApprovalSentenceSelector,
}: PermissionsDomainContext): void {
  const admission = { senders: 'host', intent: 'payload', auditIntent: true } as const;
  handle(PERMISSIONS.approvalSentenceSelect, admission, async ({ contents }, request) => {
    const { input, requestId } = isRecord(request) ? request : { input: '', requestId: '' };
    const command = dispatchPermissionSlash(typeof input === 'string' ? input : '', 'user-keyboard');
    if (command.kind !== 'allow') {
      const message = command.kind === 'parse-error' ? command.error : 'input is not an /allow command';
      return refuse('allow-parse-error', message);
    }
    const id = typeof requestId === 'string' ? requestId : '';
    const state = approvalGate.getApprovalSentenceState(id);
    if (!state) {
      return refuse('allow-no-pending-request', 'no pending directory approval matches this request id');
    }
    if (!approvalGate.canAccessRendererRequest(id, contents, 'desk')) return UNAUTHORIZED_FRAME_RESULT;
    const selector = getApprovalSentenceSelector?.();
    if (!selector) return refuse('allow-selector-unavailable', 'approval sentence selector is not wired');

    const { toolName, toolCategory: category, source, candidatePath, suggestedParent, allowedChoices } = state;
    const answer = await selector.select({
      sentence: command.cmd.sentence,
      request: { toolName, category, source, candidatePath },
      options: pathAccessOptions(candidatePath, suggestedParent, allowedChoices),
    });
    switch (answer.outcome) {
      case 'selected':
        return { ok: true, requestId: id, choice: answer.option.choice };
      case 'declined':
        return refuse('allow-no-match', 'the sentence did not clearly name one of the offered scopes');
      case 'unavailable':
        return refuse('allow-selector-unavailable', 'no reviewer provider is configured');
      case 'error':
      case 'malformed':
        return refuse('allow-selection-failed', 'the approval sentence could not be resolved');
    }
  });
}

export function pathAccessOptions(
  candidate: string,
  parent: string | undefined,
  allowed?: readonly ApprovalChoice[],
): PathAccessOption[] {
  const options: Omit<PathAccessOption, 'id'>[] = [
    { choice: 'allow-once', widens: false, path: candidate },
    ...(parent
      ? ([
          { choice: 'allow-session', widens: true, path: parent },
          { choice: 'allow-always', widens: true, path: parent },
        ] as const)
      : []),
    { choice: 'deny-once', widens: false },
  ];
  return options
    .filter(({ choice }) => allowed?.includes(choice) ?? true)
    .map((option, index) => ({ id: `o${index + 1}`, ...option }));
}
