import type { AppSettingsPatch } from '../../../shared/app-settings.ts';

type Arrangement = NonNullable<AppSettingsPatch['system']>;

interface ArrangementWriterNeeds {
  /** Rejects when the settings were not changed. */
  save: (patch: AppSettingsPatch) => Promise<unknown>;
  onWaiting: (error: unknown) => void;
}

const FIRST_RETRY_MS = 2000;
const LAST_RETRY_MS = 60_000;

// How the user arranged the window goes into the settings at once: the page may be about to close. What they do not take
// is tried again, each member with its latest value.
export class ArrangementWriter {
  readonly #needs: ArrangementWriterNeeds;
  #latest: Arrangement = {};
  #unsaved: ReadonlySet<string> = new Set();
  #failures = 0;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(needs: ArrangementWriterNeeds) {
    this.#needs = needs;
  }

  write = (change: Arrangement): void => {
    this.#latest = { ...this.#latest, ...change };
    void this.#save([...this.#unsaved, ...Object.keys(change)]);
  };

  async #save(members: readonly string[]): Promise<void> {
    clearTimeout(this.#retry);
    this.#unsaved = new Set();
    const system = Object.fromEntries(Object.entries(this.#latest).filter(([member]) => members.includes(member)));
    try {
      await this.#needs.save({ system });
      this.#failures = 0;
    } catch (error) {
      this.#unsaved = new Set([...this.#unsaved, ...members]);
      if (this.#failures === 0) this.#needs.onWaiting(error);
      const wait = Math.min(FIRST_RETRY_MS * 2 ** this.#failures, LAST_RETRY_MS);
      this.#failures += 1;
      clearTimeout(this.#retry);
      this.#retry = setTimeout(() => void this.#save([...this.#unsaved]), wait);
    }
  }
}
