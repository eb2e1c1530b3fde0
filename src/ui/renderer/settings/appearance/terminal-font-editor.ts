/*
 * Keeps the font on display ahead of the stored one, so that quick steps feel immediate. A change
 * is shown at once and saved afterwards, while follow takes in what was stored. Both end in #show,
 * which feeds the subscribe and getSnapshot pair that React reads.
 */
import type { TerminalFont } from '../../../../shared/appearance.ts';
import { Emitter } from '../../../../shared/event.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import type { QorApi } from '../../qor-api.ts';

interface TerminalFontSnapshot {
  font: TerminalFont;
  failed: boolean;
}

// Steps follow each other faster than they are saved: each builds on the one before, and the last one's outcome counts.
export class TerminalFontEditor {
  readonly #api: Pick<QorApi, 'updateSettings'>;
  readonly #onSaved: () => void;
  readonly #changed = new Emitter<void>();
  /**
   * The last font known to be stored, and the one a failed save falls back to.
   */
  #stored: TerminalFont;
  #snapshot: TerminalFontSnapshot;
  #pending = 0;
  #generation = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): TerminalFontSnapshot => this.#snapshot;

  constructor(api: Pick<QorApi, 'updateSettings'>, stored: TerminalFont, onSaved: () => void) {
    this.#api = api;
    this.#onSaved = onSaved;
    this.#stored = stored;
    this.#snapshot = { font: stored, failed: false };
  }

  readonly follow = (stored: TerminalFont): void => {
    // Compared as text, since equal settings may arrive as a new object.
    if (JSON.stringify(stored) === JSON.stringify(this.#stored)) return;
    this.#stored = stored;
    if (this.#pending === 0) this.#show({ font: stored, failed: false }); // else it is an echo of an earlier step
  };

  readonly change = async (fields: Partial<TerminalFont>): Promise<void> => {
    // Starts from the font on display: two quick steps from size 13 ask for 14 and then 15, even
    // while 14 is still being saved.
    const font = { ...this.#snapshot.font, ...fields };
    const mine = ++this.#generation;
    this.#pending += 1;
    this.#show({ font, failed: false });
    try {
      const { appearance } = await patchSettings(this.#api, { appearance: { terminalFont: font } });
      this.#stored = appearance.terminalFont;
      this.#onSaved();
    } catch (error) {
      console.warn('[qor] the font was not saved:', error);
      // An older failure must not replace the font of a newer step that is already on display.
      if (mine === this.#generation) this.#show({ font: this.#stored, failed: true });
    } finally {
      this.#pending -= 1;
    }
  };

  #show(snapshot: TerminalFontSnapshot): void {
    // Set before firing, because subscribers read the snapshot when they are told.
    this.#snapshot = snapshot;
    this.#changed.fire();
  }
}
