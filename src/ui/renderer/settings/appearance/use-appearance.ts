/*
 * Joins the appearance held by the settings form with a save that patches a part of it and reports
 * the outcome on the page. Saving does not alter the returned appearance directly; that changes
 * when the form's settings do.
 */
import type { Appearance } from '../../../../shared/appearance.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';

/** The look of the windows, and the way to change a part of it for good. */
export function useAppearance() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const startSettings = useWindowService('startSettings');
  const { form, notify, notifySaved } = useSettingsPage();
  // The settings from the start fill in until the form has its own.
  const { appearance } = useSettingsForm(form).settings ?? startSettings;
  // A failed patch ends in a notice and not in a rejection, so callers can drop the promise.
  const save = async (change: Partial<Appearance>): Promise<void> => {
    try {
      await patchSettings(api, { appearance: change });
      notifySaved();
    } catch (error) {
      console.warn('[qor] the look was not saved:', error);
      notify({ severity: 'error', message: t('appearanceTab.fontSaveFailed') });
    }
  };
  return { appearance, save };
}
