/*
 * Shows the roles page: the list of roles with its form, a quick memory note, and the refresh of
 * the long-term memory. The tab calls `useRoleActions` once and hands the result to its sections,
 * so one `busy` value disables save, delete, remember and refresh together while one of them runs.
 * Each `Outcome` picks out the result of its own kind of action. A saved or deleted role is not
 * patched into the list: the list is read again when the API announces that the prompts have
 * changed.
 */
import { useEffect, useId, useState } from 'react';
import type { PersonaPrompt } from '../../../../contract/types/prompts.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label, Textarea } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { type RoleAction, useRoleActions } from './use-role-actions.ts';

type Actions = ReturnType<typeof useRoleActions>;
type Draft = Partial<PersonaPrompt>;

export default function RolesTab() {
  const { t } = useI18n();
  const actions = useRoleActions();
  return (
    <>
      <SettingsPageHeader title={t('rolesTab.pageTitle')} description={t('rolesTab.pageDescription')} />
      <RolesSection actions={actions} />
      <QuickMemorySection actions={actions} />
      <SettingsSection
        anchor="roles-long-term-memory"
        title={t('rolesTab.longTermTitle')}
        description={t('rolesTab.longTermDescription')}
      >
        <Button
          size="sm"
          variant="outline"
          className="w-fit"
          disabled={actions.busy !== undefined}
          onClick={() => void actions.refreshLongTermMemory()}
        >
          {t(actions.busy === 'refresh-long-term-memory' ? 'rolesTab.working' : 'rolesTab.refreshLongTerm')}
        </Button>
        <Outcome actions={actions} of="refresh-long-term-memory" />
      </SettingsSection>
    </>
  );
}

/** How the last action went, beside the button that started it. */
function Outcome({ actions: { status, error }, of }: { actions: Actions; of: RoleAction }) {
  // 'roles' stands for both saving and deleting, so the two share one line under the list.
  // Starting another action clears the line, as `run` resets status and error together.
  if (error?.of === of) return <ErrorLine>{error.text}</ErrorLine>;
  return status?.of === of ? (
    <p role="status" className="text-muted-foreground">
      {status.text}
    </p>
  ) : null;
}

function RolesSection({ actions }: { actions: Actions }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [roles, setRoles] = useState<readonly PersonaPrompt[]>();
  // `undefined` means that no form is open. A draft without an id is a new role, with its form
  // above the list; a draft with an id puts the form in place of the row of that role. There is
  // one draft, so editing another role replaces it.
  const [draft, setDraft] = useState<Draft>();
  useEffect(() => {
    // If two updates start reads 1 and 2 and the second answers first, its list is shown; read 1
    // then finds `request` at 2 and is dropped.
    let request = 0; // an answer that a newer question has overtaken is old
    const read = async () => {
      request += 1;
      const mine = request;
      // A failed read becomes `undefined` and leaves the list as it was. Before the first good
      // answer `roles` is undefined too, so neither the list nor the text for an empty one
      // appears.
      const answer = await api.listPersonaPrompts().catch(() => undefined);
      if (mine === request && answer && 'prompts' in answer) setRoles(answer.prompts);
    };
    void read();
    const stop = api.onPersonaPromptsUpdated(() => void read());
    return () => {
      // Raising the number makes a pending read old, so it sets nothing after the cleanup.
      request += 1;
      stop();
    };
  }, [api]);
  return (
    <SettingsSection
      anchor="roles-list"
      title={t('rolesTab.rolesTitle')}
      actions={
        !draft && (
          <Button size="sm" variant="outline" data-testid="new-role" onClick={() => setDraft({})}>
            <Icon name="add" />
            {t('rolesTab.newRole')}
          </Button>
        )
      }
    >
      {draft && !draft.id && <RoleForm {...{ actions, draft, setDraft }} />}
      {roles?.length === 0 && !draft && <p className="text-muted-foreground">{t('rolesTab.noRoles')}</p>}
      {roles && roles.length > 0 && (
        <ul className="overflow-hidden rounded-card border border-border">
          {roles.map((role) => (
            <li key={role.id} className="border-t border-border-subtle first:border-t-0">
              {draft?.id === role.id ? (
                <div className="p-3">
                  <RoleForm {...{ actions, draft, setDraft }} />
                </div>
              ) : (
                <div className="flex items-center gap-1 py-1.5 pr-2 pl-3">
                  <span className="min-w-0 flex-1">
                    <span className="block truncate font-medium">{role.name}</span>
                    <span className="block truncate text-meta text-muted-foreground">{role.systemPromptAdd}</span>
                  </span>
                  <Button
                    variant="ghost"
                    className="size-8! px-0!"
                    aria-label={`${t('rolesTab.editRole')}: ${role.name}`}
                    onClick={() => setDraft(role)}
                  >
                    <Icon name="edit" />
                  </Button>
                  <Button
                    variant="ghost"
                    className="size-8! px-0!"
                    aria-label={`${t('common.delete')}: ${role.name}`}
                    disabled={actions.busy !== undefined}
                    onClick={() => void actions.deleteRole(role.id)}
                  >
                    <Icon name="delete" />
                  </Button>
                </div>
              )}
            </li>
          ))}
        </ul>
      )}
      <Outcome actions={actions} of="roles" />
    </SettingsSection>
  );
}

interface RoleFormProps {
  actions: Actions;
  draft: Draft;
  setDraft: (draft: Draft | undefined) => void;
}

/**
 * The form keeps no state of its own: each keystroke hands a changed copy of the draft to the
 * section. Editing starts from the listed role itself, and because only copies change, cancelling
 * leaves that role as it was. The copy also keeps the id, by which a save reaches the same role.
 */
function RoleForm({ actions, draft, setDraft }: RoleFormProps) {
  const { t } = useI18n();
  const id = useId();
  // A new draft is an empty object, so the defaults keep both fields controlled from the first
  // render.
  const { name = '', systemPromptAdd = '' } = draft;
  return (
    <form
      className="flex flex-col gap-3"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // `saveRole` answers false on failure instead of rejecting, so the form stays open with
        // the typed text while the error shows below the list.
        void actions.saveRole(draft).then((saved) => saved && setDraft(undefined));
      }}
    >
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={id}>{t('rolesTab.roleName')}</Label>
        <Input
          id={id}
          autoFocus
          maxLength={80}
          value={name}
          onChange={(event) => setDraft({ ...draft, name: event.target.value })}
        />
      </div>
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={`${id}-text`}>{t('rolesTab.roleText')}</Label>
        <Textarea
          id={`${id}-text`}
          rows={6}
          placeholder={t('rolesTab.roleTextPlaceholder')}
          value={systemPromptAdd}
          onChange={(event) => setDraft({ ...draft, systemPromptAdd: event.target.value })}
        />
      </div>
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={() => setDraft(undefined)}>
          {t('common.cancel')}
        </Button>
        <Button
          type="submit"
          size="sm"
          disabled={actions.busy !== undefined || name.trim() === '' || systemPromptAdd.trim() === ''}
        >
          {t('common.save')}
        </Button>
      </div>
    </form>
  );
}

function QuickMemorySection({ actions }: { actions: Actions }) {
  const { t } = useI18n();
  const id = useId();
  const [urgent, setUrgent] = useState('');
  const [references, setReferences] = useState('');
  const save = async () => {
    // Both fields are emptied only after a good save; after a failed one the text stays for
    // another try.
    if (!(await actions.saveQuickMemory(urgent, references))) return;
    setUrgent('');
    setReferences('');
  };
  return (
    <SettingsSection
      anchor="roles-quick-memory"
      title={t('rolesTab.quickMemoryTitle')}
      description={t('rolesTab.quickMemoryDescription')}
    >
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={id}>{t('rolesTab.urgentMemory')}</Label>
        <Textarea id={id} rows={3} value={urgent} onChange={(event) => setUrgent(event.target.value)} />
      </div>
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={`${id}-references`}>{t('rolesTab.references')}</Label>
        <Textarea
          id={`${id}-references`}
          rows={2}
          value={references}
          onChange={(event) => setReferences(event.target.value)}
        />
      </div>
      <Button
        size="sm"
        variant="outline"
        className="w-fit"
        disabled={actions.busy !== undefined || urgent.trim() === ''}
        onClick={() => void save()}
      >
        {t('rolesTab.remember')}
      </Button>
      <Outcome actions={actions} of="quick-memory" />
    </SettingsSection>
  );
}
