import { normalizeLocale, translate, tryLoadLocaleMessages } from '../../i18n/runtime.ts';
import { LlmProviderSettingsError } from '../../shared/models/llm-settings.ts';
import { displayPath } from '../home/display-path.ts';

type ShowErrorBox = (title: string, detail: string) => Promise<void>;

/** Without this the application would just not open. False for an error of another kind, which it leaves to the caller. */
export async function showProviderSettingsStartupError(
  error: unknown,
  settingsFile: () => string,
  language: unknown,
  showErrorBox: ShowErrorBox,
): Promise<boolean> {
  if (!(error instanceof LlmProviderSettingsError)) return false;
  const locale = normalizeLocale(language);
  await tryLoadLocaleMessages(locale);
  const detail = translate(locale, 'providerSettingsError.detail', {
    path: displayPath(settingsFile()),
    field: error.field,
  });
  await showErrorBox(translate(locale, 'providerSettingsError.title'), detail);
  return true;
}
