import { createContext, use } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import type { ToastInput } from '../notices/toast.ts';
import type { SettingsForm } from './form/settings-form.ts';

// What the settings view lends to the page that it shows.
export interface SettingsPage {
  form: SettingsForm;
  notify: (toast: ToastInput) => void;
  /** Tells the user that a change was kept. */
  notifySaved: (toast?: Pick<ToastInput, 'message' | 'action'>) => void;
  openTab: (tab: SettingsTab) => void;
}

export const SettingsPageContext = createContext<SettingsPage | undefined>(undefined);

export function useSettingsPage(): SettingsPage {
  const page = use(SettingsPageContext);
  if (!page) throw new Error('useSettingsPage: the page stands in no settings view.');
  return page;
}
