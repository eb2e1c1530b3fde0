// The languages of the interface, and the rule that maps any language tag onto one of them.
export const SUPPORTED_LOCALES = ['en', 'ko'] as const;
export type Locale = (typeof SUPPORTED_LOCALES)[number];
export const DEFAULT_LOCALE: Locale = 'en';

export const OFFICIAL_PACKAGE_LOCALES: ReadonlySet<string> = new Set(['ko']);

export interface LocaleInfo {
  readonly nativeName: string;
  readonly englishName: string;
}

export const LOCALE_INFO: Readonly<Record<Locale, LocaleInfo>> = {
  en: { nativeName: 'English', englishName: 'English' },
  ko: { nativeName: '한국어', englishName: 'Korean' },
};

export function isLocale(value: unknown): value is Locale {
  return SUPPORTED_LOCALES.some((locale) => locale === value);
}

// Every supported locale is offered; a language that is still being translated would leave this list first.
export const isDefaultVisibleLocale = isLocale;

export function isOfficialPackageLocale(value: unknown): boolean {
  return typeof value === 'string' && OFFICIAL_PACKAGE_LOCALES.has(value);
}

export function visibleLocalesFor(): Locale[] {
  return SUPPORTED_LOCALES.filter(isDefaultVisibleLocale);
}

export function localeInfo(locale: unknown): LocaleInfo | undefined {
  return isLocale(locale) ? LOCALE_INFO[locale] : undefined;
}

export function normalizeLocale(value: unknown): Locale {
  if (typeof value !== 'string') return DEFAULT_LOCALE;
  const primary = value.toLowerCase().split(/[-_]/, 1)[0];
  return isLocale(primary) ? primary : DEFAULT_LOCALE;
}
