/*
 * Lists the folders open to agents and lets the user add or remove one by text commands to the
 * permission host. Adding can take two rounds: when the host answers with warnings that need
 * consent, the folder and its warnings are kept in refused, and a second button sends the same
 * folder again with the acknowledgement. After a successful change the projects service is
 * refreshed, because the list is read from the open projects and not kept here. Adding and
 * removing share one useAction, hence one busy flag and one notice.
 */
import { useId, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { useOpenProjects } from '../../sidebar/projects/open-projects.ts';
import { SettingsSection } from '../blocks/section.tsx';
import { EntryList, EntryRow } from './entry-list.tsx';
import { permissionHost } from './host.ts';
import { NoticeLine, refusalNotice, useAction, warningNotice } from './use-action.tsx';

/** As the command reads it back: between double quotes a backslash escapes. */
const quoted = (path: string): string => `"${path.replaceAll(/[\\"]/g, String.raw`\$&`)}"`;

/**
 * A folder that the host took only with consent, kept until the next add has its answer.
 */
interface Refused {
  /**
   * The second round sends this path, not the input, which the user may have edited since.
   */
  path: string;
  warnings: readonly string[];
}

/** Folders that agents may use beside their own workspace. They are the projects of the sidebar. */
export function FoldersSection() {
  const { t } = useI18n();
  const id = useId();
  const projects = useWindowService('projects');
  // The default project is left out, so it cannot be removed from here.
  const folders = useOpenProjects().projects.filter(({ isDefault }) => !isDefault);
  const { busy, notice, run } = useAction();
  const [path, setPath] = useState('');
  const [refused, setRefused] = useState<Refused>();

  // Serves both rounds: the form calls it without the flag, the "add anyway" button with it.
  const add = (folder: string, isAcknowledged = false) =>
    void run(
      async () => {
        const verb = isAcknowledged ? 'allow --ack-warnings' : 'allow';
        // The old question goes away whether the call succeeds or throws. This runs before the
        // answer is looked at, so a new question set further down is not wiped out again.
        const answer = await permissionHost()
          .permission.dirDispatch(`${verb} ${quoted(folder)}`)
          .finally(() => setRefused(undefined));
        // Not every answer has the field; from here on it is a list, perhaps an empty one.
        const warnings = ('warnings' in answer && answer.warnings) || [];
        if (warnings.length > 0) console.warn('[qor] permissions: directory warnings:', warnings);
        // Warnings do not rule out success: the folder is then added, and the notice still
        // mentions them.
        if (answer.ok) {
          setPath('');
          await projects.refresh();
          return warnings.length > 0 ? warningNotice(t('permissionsTab.directoryWarningBody')) : undefined;
        }
        // Consent is asked for only if there are warnings to show. A demand without them is
        // reported as a plain refusal.
        if (answer.requiresAcknowledgement && warnings.length > 0) {
          setRefused({ path: folder, warnings });
          return warningNotice(t('permissionsTab.warnDirectoryAckRequired'));
        }
        return refusalNotice(
          answer,
          t('permissionsTab.labelDirectoryAdd'),
          t('permissionsTab.errorDirectoryAddFailed'),
        );
      },
      (message) => t('permissionsTab.errorDirectoryAddError', { message }),
    );
  const remove = (folder: string) =>
    void run(
      async () => {
        // The path is escaped first: for C:\work the command reads deny "C:\\work".
        const answer = await permissionHost().permission.dirDispatch(`deny ${quoted(folder)}`);
        if (!answer.ok) {
          const failed = t('permissionsTab.errorDirectoryRemoveFailed');
          return refusalNotice(answer, t('permissionsTab.labelDirectoryRemove'), failed);
        }
        await projects.refresh();
        return undefined;
      },
      (message) => t('permissionsTab.errorDirectoryRemoveError', { message }),
    );

  return (
    <SettingsSection
      anchor="permissions-folders"
      title={t('permissionsTab.directoriesTitle')}
      description={t('permissionsTab.directoriesDescription')}
    >
      <EntryList label={t('permissionsTab.directoriesTitle')} empty={t('permissionsTab.directoriesEmpty')}>
        {folders.map(({ projectRoot }) => (
          <EntryRow
            key={projectRoot}
            title={<span className="font-mono text-meta">{projectRoot}</span>}
            removeText={t('permissionsTab.directoryRemove')}
            removeLabel={t('permissionsTab.directoryRemoveLabel', { path: projectRoot })}
            disabled={busy}
            onRemove={() => remove(projectRoot)}
          />
        ))}
      </EntryList>
      <form
        className="flex flex-col gap-1.5"
        onSubmit={(event) => {
          event.preventDefault();
          // Enter can submit while the input is blank, so the check of the button is repeated
          // here.
          if (path.trim()) add(path.trim());
        }}
      >
        <Label htmlFor={id}>{t('permissionsTab.directoryPath')}</Label>
        <div className="flex items-center gap-2">
          <Input
            id={id}
            autoComplete="off"
            spellCheck={false}
            placeholder={t('permissionsTab.directoryPlaceholder')}
            value={path}
            onChange={(event) => setPath(event.target.value)}
          />
          <Button type="submit" size="sm" variant="outline" disabled={busy || !path.trim()}>
            {t('permissionsTab.directoryAdd')}
          </Button>
        </div>
      </form>
      <NoticeLine notice={notice} />
      {refused && (
        <div className="flex flex-col gap-2 rounded-card border border-warning/25 bg-warning/8 p-3">
          <p className="font-mono text-meta wrap-anywhere">{refused.path}</p>
          <ul className="list-disc pl-5 wrap-anywhere">
            {refused.warnings.map((warning) => (
              <li key={warning}>{warning}</li>
            ))}
          </ul>
          <Button size="sm" variant="outline" className="w-fit" disabled={busy} onClick={() => add(refused.path, true)}>
            {t('permissionsTab.directoryAddAnyway')}
          </Button>
        </div>
      )}
    </SettingsSection>
  );
}
