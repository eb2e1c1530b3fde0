/*
 * Puts the API calls of the roles page behind functions that each end in one text to show. They go
 * through `run`, which marks the action as busy, clears the last result, and keeps the text that
 * the action returns or the message that it throws. An answer that is not `ok` is therefore thrown
 * as an error, to take the same path as a failed call.
 */
import { useState } from 'react';
import type { PersonaPrompt } from '../../../../contract/types/prompts.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { newRoleId } from './role-id.ts';

export type RoleAction = 'refresh-long-term-memory' | 'quick-memory' | 'roles';

/** What a consolidation of the long-term memory came to, everywhere and in the open project. */
interface Consolidation {
  global?: { status: string };
  project?: { status: string };
}

/** One action at a time, with one text about how it went. */
export function useRoleActions() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [busy, setBusy] = useState<RoleAction>();
  const [status, setStatus] = useState<{ of: RoleAction; text: string }>();
  const [error, setError] = useState<{ of: RoleAction; text: string }>();

  // Answers whether the action went well and does not pass its error on, so a caller can ignore
  // the promise or keep its form open on false.
  const run = async (of: RoleAction, action: () => Promise<string>): Promise<boolean> => {
    setBusy(of);
    setError(undefined);
    setStatus(undefined);
    try {
      setStatus({ of, text: await action() });
      return true;
    } catch (failure) {
      setError({ of, text: errorMessageOf(failure) });
      return false;
    } finally {
      setBusy(undefined);
    }
  };

  const refreshLongTermMemory = () =>
    run('refresh-long-term-memory', async () => {
      const answer = await api.memoryRefreshLongTerm();
      if (!answer.ok) {
        const isMissing = answer.error === 'memory-consolidation-service-unavailable';
        throw new Error(
          t(
            isMissing
              ? 'rolesTab.errorLongTermMemoryConsolidationUnavailable'
              : 'rolesTab.errorLongTermMemoryConsolidationFailed',
          ),
        );
      }
      const { global, project } = answer as Consolidation;
      // Without a project status the global one counts twice: a global 'empty' alone gives 'empty'
      // for both, and the text for an empty memory. 'empty' beside 'updated' reports a
      // consolidation, and 'empty' beside some other status reports that the memory is up to date.
      const statuses = [global?.status, project?.status ?? global?.status];
      if (statuses.includes('updated')) return t('rolesTab.statusLongTermMemoryConsolidated');
      return statuses.every((one) => one === 'empty')
        ? t('rolesTab.statusLongTermMemoryEmpty')
        : t('rolesTab.statusLongTermMemoryUpToDate');
    });

  const saveQuickMemory = async (urgentMemory: string, references: string): Promise<boolean> => {
    // This returns before `run`, so the last result stays in view. Blank references are allowed.
    if (urgentMemory.trim() === '') return false;
    return run('quick-memory', async () => {
      const answer = await api.memoryUpdateIndexSections({
        urgentMemory: urgentMemory.trim(),
        references: references.trim(),
      });
      if (!answer.ok)
        throw new Error(answer.error ? formatIpcError(answer.error) : t('rolesTab.errorMemorySectionSaveFailed'));
      return t('rolesTab.statusQuickMemorySaved');
    });
  };

  const saveRole = async ({ id, name, systemPromptAdd }: Partial<PersonaPrompt>): Promise<boolean> => {
    const trimmed = name?.trim();
    if (!trimmed) return false;
    // A role that has an id keeps it; only a new one gets an id made from its trimmed name.
    return run('roles', async () => {
      const answer = await api.savePersonaPrompt({
        id: id ?? newRoleId(trimmed),
        name: trimmed,
        systemPromptAdd: systemPromptAdd ?? '',
      });
      if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
      return t('rolesTab.statusRoleSaved');
    });
  };

  const deleteRole = (id: string) =>
    run('roles', async () => {
      const answer = await api.deletePersonaPrompt(id);
      if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
      return t('rolesTab.statusRoleDeleted');
    });

  return { busy, status, error, refreshLongTermMemory, saveQuickMemory, saveRole, deleteRole };
}
