/*
 * Keeps one chat entry for each tab id and lets components subscribe to it. An entry is made when
 * it is first read, replaced by a copy on update, and dropped by keepOnly, which also asks the API
 * to end that chat.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../../shared/event.ts';
import { RetainedChatState } from '../../chat/state/retained-chat-state.ts';
import type { QorApi } from '../../qor-api.ts';
import { useWindowService } from '../../shell/window-services.ts';

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    paneChats: PaneChats;
  }
}

export type WorkPanelTab = 'chat' | 'changes';

export interface PaneChat {
  /** Goes on while nothing shows it. */
  readonly runtime: RetainedChatState;
  readonly open: boolean;
  /** What its panel shows. */
  readonly tab: WorkPanelTab;
}

/** The chats about single pages and terminals. Each lives as long as its tab. */
export class PaneChats {
  readonly #api: Pick<QorApi['sideChat'], 'endPaneChat'>;
  readonly #changed = new Emitter<void>();
  readonly #chats = new Map<string, PaneChat>();

  readonly subscribe = this.#changed.event;

  constructor(api: Pick<QorApi['sideChat'], 'endPaneChat'>) {
    this.#api = api;
  }

  readonly get = (tabId: string): PaneChat => {
    const known: PaneChat = this.#chats.get(tabId) ?? {
      runtime: new RetainedChatState(true),
      open: false,
      tab: 'chat',
    };
    // Stored even on a mere read: useSyncExternalStore compares snapshots by identity, and a new
    // object at every get would make it render without end.
    this.#chats.set(tabId, known);
    return known;
  };

  readonly update = (tabId: string, change: Partial<Pick<PaneChat, 'open' | 'tab'>>): void => {
    // A new object makes the change visible to usePaneChat; the copy carries the same runtime, so
    // the chat goes on.
    this.#chats.set(tabId, { ...this.get(tabId), ...change });
    this.#changed.fire();
  };

  readonly keepOnly = (tabIds: ReadonlySet<string>): void => {
    for (const tabId of this.#chats.keys()) {
      if (tabIds.has(tabId)) continue;
      // The entry is gone before the API answers, and a failure is only logged.
      this.#chats.delete(tabId);
      this.#api.endPaneChat(tabId, 'tab-closed').catch((error: unknown) => {
        console.warn('[qor] the chat of a closed tab did not end:', error);
      });
    }
  };
}

export function usePaneChat(tabId: string): PaneChat {
  const chats = useWindowService('paneChats');
  return useSyncExternalStore(chats.subscribe, () => chats.get(tabId));
}
