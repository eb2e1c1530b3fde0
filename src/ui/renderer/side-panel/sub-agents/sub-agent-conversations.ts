/*
 * Holds at most one session row for the window and fires an event on each `open` or `close`.
 * `#show` stores the row before it fires, so a listener that calls `getSnapshot` at once reads the
 * new value.
 */
import { Emitter } from '../../../../shared/event.ts';
import type { SessionRow } from '../../sidebar/sessions/sessions-list.ts';

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    subAgentConversations: SubAgentConversations;
  }
}

/** Which conversation of a sub-agent is looked at over the window. */
export class SubAgentConversations {
  readonly #changed = new Emitter<void>();
  #row: SessionRow | undefined;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): SessionRow | undefined => this.#row;
  readonly open = (row: SessionRow): void => this.#show(row);
  readonly close = (): void => this.#show(undefined);

  #show(row: SessionRow | undefined): void {
    this.#row = row;
    this.#changed.fire();
  }
}
