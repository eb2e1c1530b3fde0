/*
 * Keeps the list of role presets and the id of the one in use as a single snapshot, read through
 * subscribe and getSnapshot. start fetches the list once and again at each update event. Both a
 * fetch and a pick by the user end in #take, which replaces the snapshot as a whole and then tells
 * the subscribers.
 */
import { Emitter } from '../../../../shared/event.ts';
import type { QorApi } from '../../qor-api.ts';
import type { RolePreset } from '../composer/composer-menu.ts';

type RolesApi = Pick<QorApi, 'listPersonaPromptSummaries' | 'onPersonaPromptsUpdated'>;

export interface RoleState {
  readonly rolePresets: readonly RolePreset[];
  readonly activePresetId: string | undefined;
}

/** The role that the agent takes in a pane. It holds for each message until the user puts it away. */
export class RoleChoice {
  readonly #api: RolesApi;
  readonly #changed = new Emitter<void>();
  #state: RoleState = { rolePresets: [], activePresetId: undefined };
  #latest = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): RoleState => this.#state;

  constructor(api: RolesApi) {
    this.#api = api;
  }

  start = (): (() => void) => {
    const stop = this.#api.onPersonaPromptsUpdated(() => void this.#read());
    void this.#read();
    return () => {
      this.#latest += 1;
      stop();
    };
  };

  /**
   * Picking the active role again puts it away: with "a" active, select("a") passes undefined on.
   */
  select = (id: string | undefined): void =>
    this.#take(this.#state.rolePresets, id === this.#state.activePresetId ? undefined : id);

  async #read(): Promise<void> {
    // A newer read and the stop function both raise the count, so an answer that arrives late is
    // dropped.
    const mine = ++this.#latest;
    const answer = await this.#api.listPersonaPromptSummaries().catch(() => undefined); // then there is one choice less
    // The active id is read after the wait, so a pick made in the meantime is kept.
    if (answer && mine === this.#latest) this.#take(answer.prompts, this.#state.activePresetId);
  }

  #take(rolePresets: readonly RolePreset[], wishedId: string | undefined): void {
    const activePresetId = rolePresets.some(({ id }) => id === wishedId) ? wishedId : undefined; // it may be deleted
    this.#state = { rolePresets, activePresetId };
    this.#changed.fire();
  }
}
