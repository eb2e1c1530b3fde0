/*
 * Carries out deletions and undos through the API and turns each outcome into a notice for the
 * panel. Both go through `#run`, which raises `busy`, waits for the work and then publishes the
 * notice. The state is an object that is replaced and not changed in place, so subscribers can
 * tell a new snapshot by its identity.
 */
import type { MemoryReadOptions } from '../../../contract/types/memory.ts';
import { t } from '../../../i18n/runtime.ts';
import { Emitter } from '../../../shared/event.ts';
import type { QorApi } from '../qor-api.ts';

/**
 * A deletion without `undoToken` cannot be put back. `undoFailed` marks one whose undo was tried
 * in vain but may be tried again.
 */
export type PanelNotice =
  | { kind: 'message'; text: string }
  | { kind: 'deleted'; title: string; undoToken?: string; undoFailed?: true };

export interface MemoryChangesState {
  busy: boolean;
  notice: PanelNotice | undefined;
}

interface ChangeNeeds {
  api: Pick<QorApi, 'memoryDeleteEntry' | 'memoryUndo'>;
  reload: () => void;
}

// The user takes notes out of the memory, and puts them back while that is still possible.
export class MemoryChanges {
  readonly #needs: ChangeNeeds;
  readonly #changed = new Emitter<void>();
  #state: MemoryChangesState = { busy: false, notice: undefined };

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): MemoryChangesState => this.#state;

  constructor(needs: ChangeNeeds) {
    this.#needs = needs;
  }

  /** The options are those of the project that is shown, if there is one. */
  deleteNote = (note: { filename: string; title: string }, options?: MemoryReadOptions): Promise<boolean> =>
    this.#run(async () => {
      const { filename, title } = note;
      // Spreading an empty list leaves the second argument out altogether when there are no
      // options.
      const scope: [MemoryReadOptions?] = options ? [options] : [];
      // A rejected call becomes undefined and is then handled like a refusal.
      const answer = await this.#needs.api.memoryDeleteEntry(filename, ...scope).catch(() => undefined);
      if (!answer?.ok) return { kind: 'message', text: t('memorySaveNotice.panelDeleteFailed', { title }) };
      this.#needs.reload();
      const { undoToken } = answer;
      return { kind: 'deleted', title, ...(undoToken && { undoToken }) };
    }).then(({ kind }) => kind === 'deleted');

  undo = (title: string, undoToken: string): Promise<PanelNotice> =>
    this.#run(async () => {
      const answer = await this.#needs.api.memoryUndo(undoToken).catch(() => undefined);
      // Only here is another try worth offering: the write failed or no answer came, so the token
      // is kept. Every other error ends the undo.
      if (!answer || (!answer.ok && answer.error === 'write-failed')) {
        return { kind: 'deleted', title, undoToken, undoFailed: true };
      }
      // Reloads for 'changed' and an expired undo as well, since the notes on screen may be out of
      // date.
      this.#needs.reload();
      const outcome = answer.ok
        ? 'panelRestored'
        : answer.error === 'changed'
          ? 'panelNotRestored'
          : 'panelUndoExpired';
      return { kind: 'message', text: t(`memorySaveNotice.${outcome}`, { title }) };
    });

  dismiss = (): void => this.#change({ ...this.#state, notice: undefined });

  /**
   * `work` must not reject, or `busy` would stay true. Both callers see to that by catching the
   * API's rejections.
   */
  async #run(work: () => Promise<PanelNotice>): Promise<PanelNotice> {
    this.#change({ ...this.#state, busy: true });
    const notice = await work();
    this.#change({ busy: false, notice });
    return notice;
  }

  /**
   * The state is set before the event fires, so a listener that reads the snapshot gets the new
   * one.
   */
  #change(state: MemoryChangesState): void {
    this.#state = state;
    this.#changed.fire();
  }
}
