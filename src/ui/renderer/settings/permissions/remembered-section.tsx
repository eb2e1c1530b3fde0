/*
 * Lists the approvals that are remembered, lets the user revoke them one by one, and below that
 * edits how many minutes a question waits for an absent owner. The list is joined from two host
 * calls and read again after each successful revocation. The minutes take another path: they come
 * from the settings and are saved when the field loses focus. The two parts share no state.
 */
import { useId, useState } from 'react';
import type { RememberedApproval } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { projectBasename } from '../../../../shared/project-names.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Input } from '../../kit/form.tsx';
import { Badge } from '../blocks/badge.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSectionSettings } from '../blocks/use-section-settings.ts';
import { EntryList, EntryRow } from './entry-list.tsx';
import { permissionHost } from './host.ts';
import { dateText } from './date-text.ts';
import { errorNotice, NoticeLine, useAction, warningNotice } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/**
 * Number of leading characters of a key that stand in as the name when an approval carries no tool
 * name.
 */
const KEY_SHOWN = 12;

/** Answers that the user gave once and for all, or for a conversation that still runs. */
export function RememberedSection() {
  const { t, locale } = useI18n();
  const { busy, notice, run } = useAction();
  // Both lists are fetched together and flattened into one, stored answers before those of the
  // session. If either is refused, the throw fails the whole load, so half a list is never passed
  // off as complete.
  const remembered = useHostAnswer(async ({ userApproval }) => {
    const answers = await Promise.all([userApproval.list(), userApproval.listSession()]);
    return answers.flatMap((answer) => {
      if (!answer.ok) throw new CodedError(answer.error, formatIpcError(answer.error, answer.message));
      return answer.approvals;
    });
  });
  // The approval is identified to the host by its key alone; the tool name serves only for the
  // message.
  const revoke = ({ key }: RememberedApproval, toolName: string) =>
    void run(
      async () => {
        const answer = await permissionHost().userApproval.revokeByKey(key);
        if (!answer.ok) {
          // Gives this one error code a text of its own; the formatter receives it along with the
          // code and message of the answer.
          const codeMap = { 'invalid-key': t('permissionsTab.errorInvalidKey') };
          const message = formatIpcError(answer.error, answer.message, { codeMap });
          return errorNotice(t('permissionsTab.errorRevokeFailed', { message }));
        }
        // By now the revocation has succeeded. A message from the reload therefore means only that
        // the list could not be refreshed, and the notice says so instead of claiming that the
        // revocation failed.
        const message = await remembered.reload();
        return warningNotice(
          message === undefined
            ? t('permissionsTab.successRevokeApproval', { toolName })
            : t('permissionsTab.errorRevokeRefreshFailed', { toolName, message }),
        );
      },
      (message) => t('permissionsTab.errorRevokeFailed', { message }),
    );
  return (
    <SettingsSection
      anchor="permissions-approvals"
      title={t('permissionsTab.approvalsTitle')}
      description={t('permissionsTab.approvalsDescription')}
    >
      {remembered.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: remembered.problem })}</ErrorLine>}
      {remembered.value && (
        <EntryList label={t('permissionsTab.approvalsTitle')} empty={t('permissionsTab.approvalsEmpty')}>
          {remembered.value.map((approval) => {
            // An approval without a decision counts as allowed.
            const { key, decision = 'allow', scope, projectCwd, approvedAt } = approval;
            const name = approval.toolName ?? key.slice(0, KEY_SHOWN);
            const reach = t(`permissionsTab.approvalScope.${scope}`, { project: projectBasename(projectCwd ?? '') });
            return (
              <EntryRow
                key={key}
                title={
                  <>
                    <span className="font-medium">{name}</span>
                    <Badge>{t(`permissionsTab.action.${decision}`)}</Badge>
                  </>
                }
                detail={`${reach} · ${dateText(approvedAt, locale)}`}
                removeText={t('permissionsTab.approvalForget')}
                removeLabel={t('permissionsTab.approvalForgetLabel', { toolName: name })}
                disabled={busy}
                onRemove={() => revoke(approval, name)}
              />
            );
          })}
        </EntryList>
      )}
      <NoticeLine notice={notice} />
      <OwnerAwayRow />
    </SettingsSection>
  );
}

/** For how long a question waits before it is skipped while nobody is there. */
function OwnerAwayRow() {
  const { t } = useI18n();
  const id = useId();
  // A missing setting reads as 0, so the field shows a number even if nothing was ever stored.
  const { value, disabled, failed, save } = useSectionSettings(
    ({ permissions }) => permissions?.ownerAwayAutoSkipMinutes ?? 0,
  );
  const [entry, setEntry] = useState(0); // a new field shows the stored number again, whatever was typed
  // Runs on blur; Enter only blurs the field, so both ways of finishing commit once. The input is
  // uncontrolled, and raising the counter changes its key, which mounts a new one with the stored
  // value.
  const commit = (text: string) => {
    // Number('') would be 0 and would silently store a zero, so an emptied field becomes NaN and
    // is rejected below.
    const minutes = text === '' ? Number.NaN : Number(text);
    // Accepts whole numbers from 0 up that differ from the stored one. With 5 stored, 10 is saved,
    // while 1.5, -1 and an empty field save nothing and the field goes back to 5.
    if (!disabled && Number.isSafeInteger(minutes) && minutes >= 0 && minutes !== value) {
      void save({ permissions: { ownerAwayAutoSkipMinutes: minutes } }).finally(() => setEntry((count) => count + 1));
    } else setEntry((count) => count + 1);
  };
  return (
    <>
      <SettingRow label={t('permissionsTab.ownerAwayLabel')} hint={t('permissionsTab.ownerAwayHint')} htmlFor={id}>
        <Input
          key={`${value}:${entry}`}
          id={id}
          type="number"
          min={0}
          step={1}
          className="w-24!"
          disabled={value === undefined}
          defaultValue={value}
          onBlur={(event) => commit(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        />
      </SettingRow>
      {failed && <ErrorLine>{t('permissionsTab.ownerAwaySaveFailed')}</ErrorLine>}
    </>
  );
}
