import { type Locale, normalizeLocale } from './locale.ts';
import { getLocale, registerLocaleLoader, setLocale, tryLoadLocaleMessages } from './translate.ts';

// What the main process and the pages import: every language, with all but English loaded on first use.
registerLocaleLoader('ko', async () => (await import('./messages/i18n-ko.ts')).ko);

export * from './locale.ts';
export * from './translate.ts';

let adoptions = 0;

// The main process calls this with the language of the settings, at the start and after each change. The last call wins,
// and a language that cannot be loaded leaves the one before.
export async function adoptLocale(value: unknown): Promise<Locale> {
  const mine = ++adoptions;
  const locale = normalizeLocale(value);
  const loaded = await tryLoadLocaleMessages(locale);
  return loaded && mine === adoptions ? setLocale(locale) : getLocale();
}
