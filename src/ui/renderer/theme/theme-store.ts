import type { Appearance } from '../../../shared/appearance.ts';
import { applyAppearance, type ThemedDocument } from '../../../shared/appearance/apply-appearance.ts';
import { type HostTheme, hostThemeOf } from '../../../shared/appearance/host-theme.ts';
import { Emitter } from '../../../shared/event.ts';
import type { HostAppearance } from './host-appearance.tsx';

declare module '../shell/window-services.ts' {
  interface WindowServices {
    theme: ThemeStore;
  }
}

interface ThemeNeeds {
  appearance: Appearance;
  document: ThemedDocument;
  /** Tells the main process, which passes it on to plugins and to the dock. */
  announce: (theme: HostTheme) => void;
}

// Keeps the page in the look of the settings after its start, and says which look that is.
export class ThemeStore {
  readonly #needs: ThemeNeeds;
  readonly #changed = new Emitter<void>();
  #appearance: Appearance;
  #host: HostAppearance;

  constructor(needs: ThemeNeeds) {
    this.#needs = needs;
    this.#appearance = needs.appearance;
    this.#host = this.#apply();
  }

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): HostAppearance => this.#host;

  setAppearance = (appearance: Appearance): void => {
    if (JSON.stringify(appearance) === JSON.stringify(this.#appearance)) return; // most settings are about other things
    this.#appearance = appearance;
    this.refresh();
  };

  /** After a change of the system's own preference. */
  refresh = (): void => {
    this.#host = this.#apply();
    this.#changed.fire();
  };

  #apply(): HostAppearance {
    const theme = hostThemeOf(applyAppearance(this.#appearance, this.#needs.document));
    this.#needs.announce(theme);
    return { ...theme, terminalFontFamily: this.#appearance.terminalFont.family };
  }
}
