import { createContext, type ReactNode, use, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import {
  DEFAULT_LOCALE,
  getLocale,
  type Locale,
  normalizeLocale,
  setLocale as setProcessLocale,
  t as translateNow,
  type Translate,
  tryLoadLocaleMessages,
} from '../../i18n/runtime.ts';
import { type QorApi, requireQorApi } from './qor-api.ts';

export interface I18n {
  locale: Locale;
  setLocale: (locale: Locale) => void;
  t: Translate;
}

const I18nContext = createContext<I18n | undefined>(undefined);

// Outside a provider texts follow the language of the page, and nothing redraws when that changes.
export function useI18n(): I18n {
  return use(I18nContext) ?? { locale: getLocale(), setLocale: setProcessLocale, t: translateNow };
}

interface I18nContextProviderProps {
  locale: Locale;
  setLocale: (locale: Locale) => void;
  children: ReactNode;
}

export function I18nContextProvider({ locale, setLocale, children }: I18nContextProviderProps) {
  setProcessLocale(locale); // notices and error texts are made outside components, in the same language
  useEffect(() => {
    document.documentElement.lang = locale;
  }, [locale]);
  const i18n = useMemo<I18n>(
    () => ({ locale, setLocale, t: (key, vars) => translateNow(key, vars) }), // a new `t`, so that memoised views redraw
    [locale, setLocale],
  );
  return <I18nContext value={i18n}>{children}</I18nContext>;
}

interface I18nProviderProps {
  initialLocale?: Locale;
  /** Starts the fonts of installed packages. */
  loadInstalledFonts?: (api: QorApi) => Promise<unknown>;
  children: ReactNode;
}

// Follows the language of the settings, and saves the choice that a view makes.
export function I18nProvider({ initialLocale = DEFAULT_LOCALE, loadInstalledFonts, children }: I18nProviderProps) {
  const [locale, setShownLocale] = useState(initialLocale);
  const request = useRef(0); // of several choices in a row, the last one is shown

  const adopt = useCallback(async (next: Locale) => {
    const mine = ++request.current;
    const loaded = await tryLoadLocaleMessages(next);
    if (loaded && request.current === mine) setShownLocale(next);
  }, []);

  useEffect(() => {
    const api = availableQorApi();
    if (!api) return undefined;
    loadInstalledFonts?.(api).catch(() => {}); // the system's fonts serve
    const stopListening = api.onSettingsUpdated(({ appearance }) => void adopt(normalizeLocale(appearance.language)));
    const before = request.current;
    api.getSettings().then(
      ({ appearance }) => {
        if (request.current === before) void adopt(normalizeLocale(appearance.language));
      },
      () => {}, // the language shown stays
    );
    return () => {
      request.current += 1; // nothing that is still on its way arrives
      stopListening();
    };
  }, [adopt, loadInstalledFonts]);

  const choose = useCallback(
    (next: Locale) => {
      void adopt(next);
      const saving = availableQorApi()?.updateSettings({ appearance: { schemaVersion: 3, language: next } });
      saving?.catch(() => {}); // the choice holds until the window closes
    },
    [adopt],
  );

  return (
    <I18nContextProvider locale={locale} setLocale={choose}>
      {children}
    </I18nContextProvider>
  );
}

function availableQorApi(): QorApi | undefined {
  try {
    return requireQorApi();
  } catch {
    return undefined;
  }
}
