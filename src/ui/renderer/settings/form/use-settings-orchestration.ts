import { useState, useSyncExternalStore } from 'react';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import type { QorApi } from '../../qor-api.ts';
import { SettingsForm } from './settings-form.ts';

/** The form of one settings view. It lives as long as the view, whichever page is open. */
export function useSettingsOrchestration(api: QorApi, onSaved: () => void): SettingsForm {
  const [form] = useState(() => new SettingsForm(api, onSaved));
  useSettingsListener(api, form.follow);
  return form;
}

export const useSettingsForm = (form: SettingsForm) => useSyncExternalStore(form.subscribe, form.getSnapshot);
