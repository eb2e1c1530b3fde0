import { Emitter } from '../../../shared/event.ts';
import type { TerminalSessionRef } from '../../../shared/terminal-session.ts';
import type { TerminalBridge } from './terminal-connection.ts';

export interface TerminalStates {
  exited: ReadonlySet<string>;
  /** Something rang for the user while they looked elsewhere. */
  attention: ReadonlySet<string>;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    terminalTabs: TerminalTabs;
    /** The same store, as the sidebar knows it. */
    terminalStates: TerminalTabs;
  }
}

interface TabsNeeds {
  api: Pick<TerminalBridge, 'onData' | 'onExit' | 'kill'>;
  openTerminals: () => ReadonlySet<string>;
}

// What the window knows of its terminals beside their views. A shell ends when its tab has left the window for good.
export class TerminalTabs {
  readonly #needs: TabsNeeds;
  readonly #changed = new Emitter<void>();
  /** Also those that were opened by an earlier load of the page, and not shown since. */
  readonly #known = new Set<string>();
  readonly #started = new Map<string, TerminalSessionRef>();
  #watched: string | undefined;
  #states: TerminalStates = { exited: new Set(), attention: new Set() };
  #isLooking = false;

  constructor(needs: TabsNeeds) {
    this.#needs = needs;
    needs.api.onData(({ tabId, chunk }) => {
      if (this.#watched !== tabId && rings(chunk)) this.#change('attention', tabId, true);
    });
    needs.api.onExit(({ tabId }) => {
      if (this.#started.has(tabId)) this.#change('exited', tabId, true);
    });
  }

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): TerminalStates => this.#states;

  noteStarted = ({ tabId, lane, terminalSessionId }: TerminalSessionRef): void => {
    this.#started.set(tabId, { tabId, lane, terminalSessionId });
    this.#change('exited', tabId, false);
    this.#change('attention', tabId, false); // what it wrote before is shown again, and may have rung
  };

  /** The last shell of the tab, also when it has ended. */
  sessionOf = (tabId: string): TerminalSessionRef | undefined => this.#started.get(tabId);

  /** The user works in the terminal, until the answer is called. */
  watch = (tabId: string, isWatched: boolean): (() => void) | undefined => {
    if (!isWatched) return undefined;
    this.#watched = tabId;
    this.#change('attention', tabId, false);
    return () => {
      if (this.#watched === tabId) this.#watched = undefined;
    };
  };

  /** Called when tabs come and go. One that moves is nowhere for a moment, so the look comes after the move. */
  follow = (): void => {
    for (const tabId of this.#needs.openTerminals()) this.#known.add(tabId);
    if (this.#isLooking) return;
    this.#isLooking = true;
    setTimeout(() => {
      this.#isLooking = false;
      const open = this.#needs.openTerminals();
      for (const tabId of [...this.#known]) if (!open.has(tabId)) this.#end(tabId);
    }, 0);
  };

  #end(tabId: string): void {
    this.#known.delete(tabId);
    this.#started.delete(tabId);
    this.#change('exited', tabId, false);
    this.#change('attention', tabId, false);
    this.#needs.api.kill(tabId).catch((error: unknown) => {
      console.warn('[qor] a terminal could not be ended:', error);
    });
  }

  #change(name: keyof TerminalStates, tabId: string, isIn: boolean): void {
    if (this.#states[name].has(tabId) === isIn) return;
    const tabs = new Set(this.#states[name]);
    if (isIn) tabs.add(tabId);
    else tabs.delete(tabId);
    this.#states = { ...this.#states, [name]: tabs };
    this.#changed.fire();
  }
}

/** The same character also ends the titles and reports that shells send. */
const rings = (chunk: string): boolean => {
  if (!chunk.includes('\u0007')) return false;
  return chunk
    .split('\u001b]')
    .some((part, index) => (index === 0 ? part : part.slice(endOfString(part))).includes('\u0007'));
};

const endOfString = (text: string): number => {
  const end = text.search(/\p{Cc}/u);
  return end < 0 ? text.length : end + 1;
};
