import { isLocale, isLocaleMessagesLoaded, type Locale, loadLocaleMessages, t } from '../../i18n/runtime.ts';

// The dock shows its cards in the language that the main process names with each theme. While a language is on its way,
// the cards stay in the one before.
export interface DockLanguageView {
  /** Takes the language, clears the message line and draws the cards. */
  adopt(locale: Locale): void;
  redraw(): void;
  showMessage(text: string): void;
}

export function requireDockLocale(value: unknown): Locale {
  if (!isLocale(value)) throw new Error(`Unknown dock locale: ${JSON.stringify(value)}`);
  return value;
}

export function refuseDockLocaleChange(): never {
  throw new Error('The floating dock follows the host language and cannot change it');
}

export class DockLanguage {
  readonly #view: DockLanguageView;
  #updates = 0;

  constructor(view: DockLanguageView) {
    this.#view = view;
  }

  async follow(locale: Locale): Promise<void> {
    const mine = ++this.#updates;
    if (isLocaleMessagesLoaded(locale)) {
      this.#view.adopt(locale);
      return;
    }
    this.#view.redraw();
    try {
      await loadLocaleMessages(locale);
    } catch (error) {
      if (mine !== this.#updates) return;
      console.error(`[floating-dock] the ${locale} language catalog failed to load`, error);
      this.#view.showMessage(t('floatingDock.languageUnavailable', { locale }));
      return;
    }
    if (mine === this.#updates) this.#view.adopt(locale);
  }
}
