import { normalizeLocale, tryLoadLocaleMessages } from '../../../i18n/runtime.ts';
import type { AppSettings } from '../../../shared/app-settings.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { installModelCatalog } from '../../../shared/models/catalog.ts';
import type { QorApi } from '../qor-api.ts';
import { SettingsUnavailableError } from './boot-failure.ts';

// What every view takes for granted: the settings, their language, and the facts about models.
export async function readStartState(api: Pick<QorApi, 'getSettings' | 'getModelCatalog'>): Promise<AppSettings> {
  const catalog = api.getModelCatalog();
  catalog.catch(() => {}); // reported below, once the settings are there
  let settings: AppSettings;
  try {
    settings = await api.getSettings();
  } catch (error) {
    throw new SettingsUnavailableError(error);
  }
  const answer = await catalog;
  if (!answer.ok) throw new CodedError('catalog-unavailable', answer.error);
  installModelCatalog(answer.catalog);
  await tryLoadLocaleMessages(normalizeLocale(settings.appearance.language)); // else the first paint is English
  return settings;
}
