/*
 * Shows the permission rules of the user and of projects with a button to remove each, followed by
 * the names of hooks that are disabled. Rules and hooks come from two separate host calls, so a
 * failure of one leaves the other visible. Removing a rule goes through the shared action helper,
 * which supplies the busy flag and the notice, and then reloads only the rules.
 */
import type { ScopedPermissionRule } from '../../../../contract/types/permissions.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { projectBasename } from '../../../../shared/project-names.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Badge } from '../blocks/badge.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { EntryList, EntryRow } from './entry-list.tsx';
import { permissionHost } from './host.ts';
import { NoticeLine, refusalNotice, useAction } from './use-action.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** What always counts: rules of the user's own and of their projects, and hooks that are held back. */
export function RulesSection() {
  const { t } = useI18n();
  const { busy, notice, run } = useAction();
  // The answer is kept whole, since it carries both the rules and the errors of rule files. A file
  // that could not be read thus gets its own error line next to the rules that did load.
  const scoped = useHostAnswer(({ permission }) => permission.listScopedRules());
  const hooks = useHostAnswer(async ({ permission }) => {
    const answer = await permission.hookTrustList();
    // A refusal is turned into an exception so that it surfaces as the problem of this answer; the
    // code stands in when there is no message.
    if (!answer.ok) throw new CodedError(answer.error, answer.message ?? answer.error);
    return answer.disabled;
  });
  // The whole rule is sent back, not an id. For the same reason the list uses the JSON text of a
  // rule as its React key.
  const remove = (rule: ScopedPermissionRule) =>
    void run(
      async () => {
        const answer = await permissionHost().permission.removeScopedRule(rule);
        // A refused removal ends here with a notice, and the list stays as it was.
        if (!answer.ok)
          return refusalNotice(answer, t('permissionsTab.labelRule'), t('permissionsTab.ruleRemoveFailed'));
        // Read again from the host instead of dropping the row locally, so the list shows what is
        // in force there.
        await scoped.reload();
        return undefined;
      },
      (message) => t('permissionsTab.ruleRemoveError', { message }),
    );
  // Any scope other than the user's is described by the last part of the project path.
  const whereOf = ({ scope, projectCwd = '' }: ScopedPermissionRule) =>
    scope === 'user'
      ? t('permissionsTab.ruleScopeUser')
      : t('permissionsTab.ruleScopeProject', { project: projectBasename(projectCwd) });
  return (
    <SettingsSection
      anchor="permissions-rules"
      title={t('permissionsTab.rulesTitle')}
      description={t('permissionsTab.rulesDescription')}
    >
      {scoped.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: scoped.problem })}</ErrorLine>}
      {scoped.value?.errors.map(({ filePath, errorCode }) => (
        <ErrorLine key={filePath}>{t('permissionsTab.rulesFileFailed', { filePath, errorCode })}</ErrorLine>
      ))}
      {scoped.value && (
        <EntryList label={t('permissionsTab.rulesTitle')} empty={t('permissionsTab.rulesEmpty')}>
          {scoped.value.rules.map((rule) => {
            // An inert rule stays in the list with its reason appended to the scope, parted by a
            // dot. Without a reason the filter drops the empty part, so no separator is left
            // dangling.
            const { action, pattern, inertReason } = rule;
            return (
              <EntryRow
                key={JSON.stringify(rule)}
                title={
                  <>
                    <span className="font-mono text-meta">{pattern}</span>
                    <Badge>{t(`permissionsTab.action.${action}`)}</Badge>
                  </>
                }
                detail={[whereOf(rule), inertReason && t('permissionsTab.ruleInert', { reason: inertReason })]
                  .filter(Boolean)
                  .join(' · ')}
                removeText={t('permissionsTab.ruleRemove')}
                removeLabel={t('permissionsTab.ruleRemoveLabel', { pattern })}
                disabled={busy}
                onRemove={() => remove(rule)}
              />
            );
          })}
        </EntryList>
      )}
      <NoticeLine notice={notice} />
      {hooks.problem && <ErrorLine>{t('permissionsTab.hooksFailed', { message: hooks.problem })}</ErrorLine>}
      {hooks.value && hooks.value.length > 0 && (
        <p className="text-pretty">
          {t('permissionsTab.hooksDisabled', { names: hooks.value.map(({ fileName }) => fileName).join(', ') })}
        </p>
      )}
    </SettingsSection>
  );
}
