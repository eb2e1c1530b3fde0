/*
 * Carries one answer on an approval card from the click to onDecide. An answer with nothing to
 * save goes straight to give. One with a save part is first recorded through the userApproval
 * bridge, and give follows only when the rule was stored or was refused with the home folder
 * notice. The saving, error and warning state tells the card what to show meanwhile, and a ref
 * shuts out further answers once one was given.
 */
import { use, useRef, useState } from 'react';
import type { QorNamespace } from '../../../bridge/globals.ts';
import type { ApprovalAnswerExtras, ApprovalCard, ApprovalChoice } from '../../../shared/approval.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { HOME_FOLDER_REFUSED_NOTICE, resolveUserApprovalVerdict } from '../../../shared/permission-vocabulary.ts';
import { useI18n } from '../i18n-provider.tsx';
import { WindowServicesContext } from '../shell/window-services.ts';
import type { PlannedAnswer } from './approval-options.ts';

export type OnDecide = (choice: ApprovalChoice, rememberPattern?: string, extras?: ApprovalAnswerExtras) => void;

export interface CardAnswer {
  readonly saving: boolean;
  readonly error?: string;
  readonly warning?: string;
  readonly commit: (answer: PlannedAnswer) => void;
}

/**
 * Absent args count as an empty object, so both give the same text.
 */
export const canonicalArgs = ({ args }: Pick<ApprovalCard, 'args'>): string => canonicalStringify(args ?? {});

const userApprovals = () => (globalThis as unknown as { qor?: Pick<QorNamespace, 'userApproval'> }).qor?.userApproval;

/**
 * Gives one answer. What is to be remembered is stored before, and the card stays when that failed. It must be called from
 * the user's own click or key press, which proves that they chose.
 */
export function useCardAnswer(request: ApprovalCard, isLocked: boolean, onDecide: OnDecide): CardAnswer {
  const { t } = useI18n();
  const notify = use(WindowServicesContext).notify;
  const [state, setState] = useState<Omit<CardAnswer, 'commit'>>({ saving: false });
  // A ref and not state, because commit must see it at once, even from a closure made before the
  // next render.
  const isAnswered = useRef(false);

  const give = ({ choice, rememberPattern, extras, isFallback }: PlannedAnswer) => {
    isAnswered.current = true;
    if (isFallback) {
      const isDenied = choice === 'deny-once';
      const message = isDenied
        ? t('toolApprovalDialog.homeFolderRefusedDeniedOnce')
        : t('toolApprovalDialog.homeFolderRefusedOnce');
      notify?.({ severity: 'warning', message });
    }
    // Without extras the callback gets two arguments, not a third one that is undefined.
    if (extras) onDecide(choice, rememberPattern, extras);
    else onDecide(choice, rememberPattern);
  };

  const saveAndGive = async (answer: PlannedAnswer & Required<Pick<PlannedAnswer, 'save'>>) => {
    setState({ saving: true });
    // The || lets an empty message fall back to the general text, too. The card is open for
    // another try, since isAnswered is still false.
    const failed = (message?: string) =>
      setState({ saving: false, error: message || t('toolApprovalDialog.ruleDecisionSaveFailed') });
    try {
      // Without a bridge this yields undefined, which the next check treats like a failed save.
      const result = await userApprovals()?.record({
        requestId: request.id,
        toolName: request.toolName,
        args: canonicalArgs(request),
        source: request.source ?? 'builtin',
        ...answer.save,
        verdictAtApproval: resolveUserApprovalVerdict(request),
        nlJustification: null,
        ...(request.trustOrigin !== undefined && { trustOrigin: request.trustOrigin }),
        ...(request.approvalCacheKey !== undefined && { approvalCacheKey: request.approvalCacheKey }),
      });
      if (!result) return failed();
      if (!result.ok && result.error !== HOME_FOLDER_REFUSED_NOTICE) return failed(result.message);
      // Only the home folder refusal gets here. Nothing was stored, so the answer shrinks to this
      // one time: a save decision of 'deny' becomes 'deny-once', any other 'allow-once'. No
      // rememberPattern is passed on, as there is no rule.
      if (!result.ok) {
        const choice = answer.save.decision === 'deny' ? 'deny-once' : 'allow-once';
        return give({ choice, isFallback: true, ...(answer.extras && { extras: answer.extras }) });
      }
      // The rule is stored in this case, so the warning does not hold back the answer.
      if (result.warning === 'wildcard-allow-sandboxed-only') {
        const warning = t('toolApprovalDialog.wildcardHostAllowSandboxedOnly');
        setState({ saving: false, warning });
        notify?.({ severity: 'warning', message: warning });
      } else setState({ saving: false });
      give(answer);
    } catch {
      failed();
    }
  };

  return {
    ...state,
    commit(answer) {
      if (isLocked || state.saving || isAnswered.current) return;
      const { save } = answer;
      if (save) void saveAndGive({ ...answer, save });
      else give(answer);
    },
  };
}
