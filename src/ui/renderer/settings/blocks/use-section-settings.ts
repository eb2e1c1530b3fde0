import { useState } from 'react';
import type { AppSettings, AppSettingsPatch } from '../../../../shared/app-settings.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { useSettingsPage } from '../settings-page.ts';

/**
 * A few settings that are saved by themselves. `read` throws for settings that cannot be used; then the last good ones stay,
 * and the section says that it failed.
 */
export function useSectionSettings<Value>(read: (settings: AppSettings) => Value) {
  const api = useWindowService('api');
  const { notifySaved } = useSettingsPage();
  const [value, setValue] = useState<Value>();
  const [saving, setSaving] = useState(false);
  const [failed, setFailed] = useState(false);

  const adopt = (settings: AppSettings) => {
    setValue(read(settings));
    setFailed(false);
  };
  useSettingsListener(api, (settings) => {
    try {
      adopt(settings);
    } catch {
      setFailed(true);
    }
  });
  const save = async (patch: AppSettingsPatch): Promise<void> => {
    setSaving(true);
    setFailed(false);
    try {
      adopt(await patchSettings(api, patch));
      notifySaved();
    } catch (error) {
      console.warn('[qor] a setting was not saved:', error);
      setFailed(true);
    } finally {
      setSaving(false);
    }
  };
  return { value, disabled: value === undefined || saving, failed, save };
}
