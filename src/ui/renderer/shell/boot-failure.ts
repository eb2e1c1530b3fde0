/*
 * Puts a failure screen with a reload button into the page when startup breaks off. The class of
 * the error picks the message, and a known code in its text, or in that of its cause, can add a
 * line of detail. The screen is worded in the default language first and again in the saved one if
 * that can be read and loaded.
 */
import {
  DEFAULT_LOCALE,
  type Locale,
  normalizeLocale,
  setLocale,
  t,
  tryLoadLocaleMessages,
} from '../../../i18n/runtime.ts';
import { ipcErrorMessageKey } from '../format-ipc-error.ts';
import type { QorApi } from '../qor-api.ts';

/**
 * Keeps the original error as `cause`, where `showBootFailure` looks for the code.
 */
export class SettingsUnavailableError extends Error {
  override name = 'SettingsUnavailableError';
  constructor(cause: unknown) {
    super('The settings could not be read.', { cause });
  }
}

// What the page shows when the interface cannot start. It is drawn by hand, since nothing else may be in working order,
// and in English first, since the language is one of the settings.
export async function showBootFailure(container: Element, error: unknown, api?: QorApi): Promise<void> {
  const settingsFailed = error instanceof SettingsUnavailableError;
  console.error(
    settingsFailed
      ? '[renderer] settings unavailable before mount; the app cannot start'
      : '[renderer] model catalog unavailable; the app cannot resolve models',
    error,
  );
  // A settings failure without a known code gets no detail line; any other failure falls back to
  // the catalog text.
  const detailKey =
    knownCodeKey(settingsFailed ? error.cause : error) ??
    (settingsFailed ? undefined : 'formatIpcError.catalogUnavailable');

  const screen = document.createElement('div');
  screen.setAttribute('role', 'alert');
  screen.dataset.testid = settingsFailed ? 'boot-settings-unavailable' : 'model-catalog-unavailable';
  screen.className = 'flex min-h-screen flex-col items-center justify-center gap-3 p-8 text-center font-[system-ui]';
  const message = screen.appendChild(document.createElement('p'));
  message.className = 'max-w-[28rem] text-read';
  const detail = detailKey ? screen.appendChild(document.createElement('p')) : undefined;
  if (detail) detail.className = 'max-w-[28rem] text-ui opacity-70';
  const reload = screen.appendChild(document.createElement('button'));
  reload.type = 'button';
  reload.className = 'mt-1 rounded-control border border-current px-3 py-1.5 text-ui font-medium';
  reload.addEventListener('click', () => window.location.reload());

  // Changes the texts in place, so it can run again in another language on the same elements.
  const speak = (locale: Locale) => {
    document.documentElement.lang = setLocale(locale);
    message.textContent = t(settingsFailed ? 'app.bootSettingsUnavailable' : 'app.modelCatalogUnavailable');
    if (detail && detailKey) detail.textContent = t(detailKey);
    reload.textContent = t('errorBoundary.reloadButton');
  };
  // Done before the first `await`, so the screen stands even if the settings never answer.
  speak(DEFAULT_LOCALE);
  container.replaceChildren(screen);

  try {
    if (!api) return;
    const saved = normalizeLocale((await api.getSettings()).appearance.language);
    if (await tryLoadLocaleMessages(saved)) speak(saved);
  } catch {
    // Also takes back a change of language that broke off halfway.
    speak(DEFAULT_LOCALE);
  }
}

function knownCodeKey(error: unknown): string | undefined {
  return error instanceof Error ? ipcErrorMessageKey(error.message) : undefined;
}
