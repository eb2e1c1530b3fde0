import type { PaneSurface } from '../../../contract/types/side-chat.ts';
import type { Refusal } from '../../conversation/chat-service/contracts.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import { createLogger } from '../../logging/logger.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from '../chat/chat-context.ts';
import type { OpenConversation } from '../chat/open-conversations.ts';

const log = createLogger('side-chat');

export interface SideChatContext extends ChatDomainContext {
  readonly sideChatConversationLoop: ConversationLoop;
  readonly sideChatMemoryManager: NonNullable<ChatDomainContext['sideChatMemoryManager']>;
  readonly createPaneChatLoop: () => ConversationLoop;
  readonly browserTabAuthority?: PaneBindingsPort;
}

/** Which conversation belongs to which page or terminal, beyond the life of this process. */
export interface PaneBindingsPort {
  bindConversationSurface(
    sessionId: string,
    target: { windowId: number; surface: PaneSurface },
  ): { ok: true } | Refusal;
  releasePaneConversation(windowId: number, tabId: string, retire?: boolean): unknown;
  paneConversation(windowId: number, tabId: string): string | undefined;
}

export interface PaneTarget {
  windowId: number;
  tabId: string;
}

/** The message that a side chat is at work on, from its admission to its answer. */
export interface SideChatTurn {
  readonly sendRequestId: string | undefined;
  readonly sender: WindowContents;
  readonly abort: AbortController;
  readonly settled: Promise<unknown>;
}

/** One conversation beside others. */
export interface SideChat {
  readonly loop: ConversationLoop;
  /** The one beside the workspace has none. */
  readonly pane: PaneTarget | undefined;
  host: WindowContents | undefined;
  turn: SideChatTurn | undefined;
  /** The pane has its stored conversation back. */
  restored: boolean;
  endAfterTurn: boolean;
}

const keyOf = ({ windowId, tabId }: PaneTarget) => `${windowId}:${tabId}`;

// The side chat of the workspace, and one for each page or terminal that the user has talked about.
export class SideChats {
  readonly rail: SideChat;
  readonly #context: SideChatContext;
  readonly #panes = new Map<string, SideChat>();
  readonly #ended = new Set<string>();

  constructor(context: SideChatContext) {
    this.#context = context;
    this.rail = sideChat(context.sideChatConversationLoop);
  }

  all = (): SideChat[] => [this.rail, ...this.#panes.values()];
  get = (target: PaneTarget): SideChat | undefined => this.#panes.get(keyOf(target));
  hasEnded = (target: PaneTarget): boolean => this.#ended.has(keyOf(target));

  resolve(target: PaneTarget, host: WindowContents): SideChat {
    const known = this.get(target);
    if (known) return known;
    const chat = sideChat(this.#context.createPaneChatLoop(), target);
    this.#panes.set(keyOf(target), chat);
    appWindowOf(this.#context, host)?.contents.on('destroyed', () => void this.release(target));
    return chat;
  }

  /** Lets go of the conversation; the tab has it back with its next message. */
  async release(target: PaneTarget): Promise<void> {
    const chat = this.get(target);
    if (!chat) return;
    this.#panes.delete(keyOf(target));
    chat.turn?.abort.abort(new Error('pane chat released'));
    try {
      await chat.turn?.settled;
      await chat.loop.cleanupSession();
    } catch (error) {
      log.warn({ err: error }, 'a pane chat was not released in order');
    }
  }

  /** For good: what was said stays among the archived conversations. */
  async end(target: PaneTarget): Promise<void> {
    const { sideChatMemoryManager, browserTabAuthority } = this.#context;
    const sessionId = this.sessionOf(target);
    this.#ended.add(keyOf(target));
    browserTabAuthority?.releasePaneConversation(target.windowId, target.tabId, true);
    await this.release(target);
    const { sessions } = sideChatMemoryManager;
    if (sessionId === undefined || !sessions.hasSessionTranscript(sessionId)) return;
    await sessions.updateSessionRowFields(sessionId, { archivedAt: new Date().toISOString() });
  }

  /** The conversation of a tab, open or stored. */
  sessionOf(target: PaneTarget): string | undefined {
    const chat = this.get(target);
    if (chat?.restored) return chat.loop.getSessionId();
    if (this.hasEnded(target)) return undefined;
    const { browserTabAuthority, sideChatMemoryManager } = this.#context;
    const { sessions } = sideChatMemoryManager;
    const { windowId, tabId } = target;
    const stored = browserTabAuthority?.paneConversation(windowId, tabId) ?? sessions.findPaneSession(tabId);
    return stored !== undefined && !sessions.loadSessionMetadata(stored)?.archivedAt ? stored : undefined;
  }

  /** The tab whose chat holds a session, so that no other chat takes it. */
  tabOfSession(sessionId: string): string | undefined {
    const holder = [...this.#panes.values()].find(({ loop }) => loop.getSessionId() === sessionId);
    const { paneTabId, archivedAt } = this.#context.sideChatMemoryManager.sessions.loadSessionMetadata(sessionId) ?? {};
    return holder?.pane?.tabId ?? (archivedAt ? undefined : paneTabId);
  }

  readonly open = (): OpenConversation[] =>
    this.all().map((chat) => ({
      loop: chat.loop,
      host: chat.host,
      async abandonSession() {
        chat.turn?.abort.abort(new Error('the conversation was deleted'));
        await chat.turn?.settled;
        await chat.loop.newConversation('main');
      },
    }));
}

const sideChat = (loop: ConversationLoop, pane?: PaneTarget): SideChat => ({
  loop,
  pane,
  host: undefined,
  turn: undefined,
  restored: false,
  endAfterTurn: false,
});

export const isBusy = ({ turn, loop }: SideChat): boolean =>
  turn !== undefined || loop.hasActiveTurn() || loop.isSessionTransitioning();
