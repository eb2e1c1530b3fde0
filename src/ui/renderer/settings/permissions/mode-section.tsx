import { useId } from 'react';
import type { PermissionMode, ReviewerChoice } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { isPermissionMode, PERMISSION_MODES } from '../../../../shared/permission-vocabulary.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Switch } from '../../kit/form.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { permissionHost } from './host.ts';
import { NoticeLine, refusalNotice, useAction, warningNotice } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** Only "auto" leaves decisions to a model. */
const reviewerModeFor = (mode: PermissionMode): ReviewerChoice['mode'] => (mode === 'auto' ? 'llm' : 'disabled');

interface Reviewer {
  settings: ReviewerChoice;
  /** What is stored about it cannot be used. */
  isFaulty: boolean;
}

/** How much agents may do without asking. */
export function ModeSection() {
  const { t } = useI18n();
  const { busy, notice, run } = useAction();
  const mode = useHostAnswer(async ({ permission }) => {
    const answer = await permission.getMode();
    const name = typeof answer === 'string' ? answer : answer.mode;
    return isPermissionMode(name) ? name : undefined;
  });
  const reviewer = useHostAnswer(async ({ permission }, signal) => {
    await userGesture(signal);
    const answer = await permission.reviewerDispatch('show');
    if (!answer.ok) throw new CodedError(answer.error, answer.message ?? answer.error);
    return reviewerOf(answer);
  });

  const setReviewer = async (choice: ReviewerChoice['mode']) => {
    const answer = await permissionHost().permission.reviewerDispatch(`mode ${choice}`);
    if (answer.ok) reviewer.adopt(reviewerOf(answer));
    return answer;
  };
  const choose = (next: PermissionMode) => {
    const implied = reviewerModeFor(next);
    const known = reviewer.value;
    const keepsReviewer = known?.settings.mode === implied && !known.isFaulty;
    if (next === mode.value && (keepsReviewer || !known)) return;
    void run(
      async () => {
        const notices: unknown[] = [];
        if (next !== mode.value) {
          const answer = await permissionHost().permission.setMode(next);
          if (!answer.ok) {
            return refusalNotice(
              answer,
              t('permissionsTab.labelModeChange'),
              t('permissionsTab.errorModeChangeFailed'),
            );
          }
          mode.adopt(next);
          notices.push(answer.notice);
        }
        if (!keepsReviewer) {
          const answer = await setReviewer(implied);
          if (!answer.ok) {
            if (known?.isFaulty) await reviewer.reload();
            return refusalNotice(
              answer,
              t('permissionsTab.labelReviewer'),
              t('permissionsTab.errorReviewerChangeFailed'),
            );
          }
          notices.push(answer.notice);
        }
        return notices.some(Boolean) ? warningNotice(t('permissionsTab.homeFolderRefusedSessionOnly')) : undefined;
      },
      (message) => t('permissionsTab.errorModeChangeError', { message }),
    );
  };
  const recover = (choice: ReviewerChoice['mode']) =>
    void run(
      async () => {
        const answer = await setReviewer(choice).catch(async (error: unknown) => {
          await reviewer.reload();
          throw error;
        });
        if (answer.ok) return warningNotice(t('permissionsTab.reviewerModeRecovered'));
        await reviewer.reload();
        return refusalNotice(answer, t('permissionsTab.labelReviewer'), t('permissionsTab.errorReviewerChangeFailed'));
      },
      (message) => t('permissionsTab.errorReviewerChangeError', { message }),
    );

  return (
    <SettingsSection
      anchor="permissions-mode"
      title={t('permissionsTab.modeTitle')}
      description={t('permissionsTab.modeDescription')}
    >
      {mode.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: mode.problem })}</ErrorLine>}
      <RadioButtons
        look="rows"
        label={t('permissionsTab.modeTitle')}
        disabled={!mode.value}
        value={mode.value}
        onChange={choose}
        onRepeat={choose}
        options={PERMISSION_MODES.map((name) => ({
          value: name,
          label: t(`permissionModeBadge.mode.${name}`),
          hint: t(`permissionModeBadge.description.${name}`),
        }))}
      />
      {reviewer.value?.isFaulty && (
        <div role="alert" className="flex flex-col gap-2 rounded-card border border-warning/25 bg-warning/8 p-3">
          <p className="text-pretty">{t('permissionsTab.reviewerFault')}</p>
          <div className="flex flex-wrap gap-2">
            <Button size="sm" variant="outline" disabled={busy} onClick={() => recover('llm')}>
              {t('permissionsTab.reviewerUseModel')}
            </Button>
            <Button size="sm" variant="outline" disabled={busy} onClick={() => recover('disabled')}>
              {t('permissionsTab.reviewerUseNone')}
            </Button>
          </div>
        </div>
      )}
      <NoticeLine notice={notice} />
      <ExplicitApprovalRow />
    </SettingsSection>
  );
}

const reviewerOf = ({
  settings,
  fault,
}: {
  settings: ReviewerChoice;
  fault?: { readonly kind: string };
}): Reviewer => ({
  settings,
  isFaulty: fault?.kind === 'reviewer-mode-invalid',
});

/**
 * The host speaks of the reviewer to a person alone. A page that was open from the start waits for their first move, and
 * so does one that hears of a change made elsewhere.
 */
async function userGesture(signal: AbortSignal): Promise<void> {
  while (!navigator.userActivation?.isActive && !signal.aborted) {
    await new Promise<void>((resolve) => {
      const listen = { once: true, capture: true, signal };
      for (const event of ['pointerup', 'keyup']) addEventListener(event, () => resolve(), listen);
      signal.addEventListener('abort', () => resolve(), { once: true });
    });
  }
  signal.throwIfAborted();
}

/** Whether a question can also be answered in passing, and who decides that. */
function ExplicitApprovalRow() {
  const { t } = useI18n();
  const id = useId();
  const { busy, notice, run } = useAction();
  const policy = useHostAnswer((host) => host.policy.get());
  const { requireExplicitApproval = false, editable = false, adminPath, adminStatus, adminReason } = policy.value ?? {};
  const change = (next: boolean) =>
    void run(
      async () => {
        const answer = await permissionHost().policy.set({ requireExplicitApproval: next });
        if (answer.ok) {
          policy.adopt(answer);
          return undefined;
        }
        return refusalNotice(answer, t('permissionsTab.explicitLabel'), t('permissionsTab.explicitFailed'));
      },
      (message) => t('permissionsTab.explicitError', { message }),
    );
  return (
    <>
      <SettingRow
        htmlFor={id}
        label={t('permissionsTab.explicitLabel')}
        hint={
          <>
            {t('permissionsTab.explicitHint')}
            {policy.value && !editable && ` ${t('permissionsTab.explicitManaged', { path: adminPath ?? '' })}`}
          </>
        }
      >
        <Switch
          id={id}
          disabled={!policy.value || !editable || busy}
          checked={requireExplicitApproval}
          onCheckedChange={change}
        />
      </SettingRow>
      {adminStatus === 'invalid' && (
        <ErrorLine>{t('permissionsTab.policyInvalid', { reason: adminReason ?? '' })}</ErrorLine>
      )}
      {policy.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: policy.problem })}</ErrorLine>}
      <NoticeLine notice={notice} />
    </>
  );
}
