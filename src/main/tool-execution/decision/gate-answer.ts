/*
 * Turns what the approval gate sent back into either a refusal with a reason or an answer that can
 * be read as yes or no. An ordinary "no" passes through refuseUnlessAnswered untouched, so
 * isAllowed still has to be asked afterwards.
 */
import { t } from '../../../i18n/runtime.ts';
import { isPiiRedactionEnabled, maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import {
  isExpiredApprovalDecision,
  isHostRejectedApprovalDecision,
} from '../../permissions/approval/decision-marks.ts';
import { type ApprovalDecision, NO_APPROVER_REASON } from '../../permissions/contracts.ts';
import { denial, type ToolCall } from '../tool-call.ts';

/**
 * The prefix covers one-time and lasting approvals alike. An answer that the host rejected may
 * still carry an allowing choice, so the mark outweighs it.
 */
export const isAllowed = (answer: ApprovalDecision): boolean =>
  answer.choice.startsWith('allow') && !isHostRejectedApprovalDecision(answer);

/** Ends the call when nobody answered, or when the host did not believe the answer. */
export function refuseUnlessAnswered(call: ToolCall, answer: ApprovalDecision): void {
  const { name } = call.tool;
  const refuse = (reason: string, content: string) =>
    call.refuse(
      content,
      denial(reason, 'approval-gate', { ...call.decision, denyReasons: [{ source: 'approval-gate', reason }] }),
    );
  if (isExpiredApprovalDecision(answer)) {
    // For an expired answer this field can hold a reason instead of a pattern. Refusing never
    // returns, so the general expiry text below is for the other cases.
    if (answer.rememberPattern === NO_APPROVER_REASON) refuse(NO_APPROVER_REASON, NO_APPROVER_REASON);
    refuse('approval request expired', t('be_executor.approvalExpired', { name }));
  }
  if (isHostRejectedApprovalDecision(answer)) {
    // The reason ends up in the refusal's text, so sensitive data is masked first.
    const reason = answer.rememberPattern
      ? maskSensitiveData(answer.rememberPattern, { pii: isPiiRedactionEnabled() }).masked
      : t('be_executor.approvalHostRejectedReason');
    refuse('approval rejected by host', t('be_executor.approvalRejectedByHost', { name, reason }));
  }
}
