import type { BrowserTabTarget } from '../../../shared/browser-workspace.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import type { DebugSession } from '../../../desktop/types.ts';
import type { BrowserGuest } from '../contracts.ts';

export interface LiveTab {
  readonly guest: BrowserGuest;
  readonly documentGeneration: number;
}

export interface LiveTabs {
  /** By the window's own name of the tab. Nothing when it shows no page. */
  readonly liveTab: (windowId: number, tabId: string) => LiveTab | undefined;
  readonly isWindowVisible: (windowId: number) => boolean;
}

/** The tab, as long as it shows the document that is meant. */
export function requireLiveTab(tabs: LiveTabs, windowId: number, target: BrowserTabTarget): LiveTab {
  const live = tabs.liveTab(windowId, target.tabId);
  if (!live || live.guest.destroyed) throw new CodedError('no-such-tab');
  if (live.documentGeneration !== target.documentGeneration) throw new CodedError('stale-document');
  return live;
}

export async function withDebugSession<T>(
  guest: BrowserGuest,
  work: (session: DebugSession) => Promise<T>,
): Promise<T> {
  const session = await guest.debug();
  try {
    return await work(session);
  } finally {
    await session.detach().catch(() => {}); // it went with its page
  }
}

/** One picture of a window at a time. It ends when its window is hidden or its page has gone. */
export class PictureTurns {
  readonly #running = new Map<number, { guestId: number; ending: AbortController }>();

  isBusy(windowId: number): boolean {
    return this.#running.has(windowId);
  }

  async take<T>(windowId: number, guestId: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    if (this.isBusy(windowId)) throw new CodedError('capture-busy');
    const turn = { guestId, ending: new AbortController() };
    this.#running.set(windowId, turn);
    try {
      return await work(turn.ending.signal);
    } finally {
      this.#running.delete(windowId);
    }
  }

  invalidateWindow(windowId: number): void {
    this.#running.get(windowId)?.ending.abort(new CodedError('stale-document'));
  }

  invalidateGuest(id: number): void {
    for (const { guestId, ending } of this.#running.values())
      if (guestId === id) ending.abort(new CodedError('stale-document'));
  }
}
