/*
 * Opens, starts, changes and deletes conversations by bringing together the api, the chats that
 * live in panes and the pane layout. Opening goes through openIn, which waits for the chat of the
 * pane, loads the conversation if needed, and then shows and focuses the pane. A message to show
 * is kept per pane until revealHandled reports it as done. Changes are sent to the api first, and
 * the session list is refreshed only after the api agreed.
 */
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import { Emitter } from '../../../shared/event.ts';
import type { QorApi } from '../qor-api.ts';
import type { ChatGroupRegistry } from '../chat/state/chat-group-registry.ts';
import type { ChatProject } from '../chat/state/chat-group-state.ts';
import { chatOf } from './chat-groups.ts';
import { CHAT, type PaneContent, type PaneLayout } from './panes/pane-layout.ts';
import type { PaneTarget } from './panes/pane-tree.ts';
import type { MessageReveal } from './slots.ts';

interface SessionRow {
  id: string;
  archivedAt?: unknown;
  unreadSince?: unknown;
  running?: boolean;
}

type ConversationApi = Pick<
  QorApi,
  'chatSessionUpdate' | 'chatSessionHistory' | 'chatSessionDelete' | 'chatExport' | 'chatImport'
>;

interface ConversationActionsNeeds {
  api: ConversationApi;
  chats: Pick<ChatGroupRegistry, 'read' | 'readTiles' | 'subscribe'>;
  layout: PaneLayout;
  sessions: () => readonly SessionRow[];
  refreshSessions: () => Promise<unknown>;
  onNoRoom: () => void;
  onFailed: (failure: IpcFailure) => void;
}

declare module './window-services.ts' {
  interface WindowServices {
    conversationActions: ConversationActions;
  }
}

// What the user can do with a conversation from anywhere in the window.
export class ConversationActions {
  readonly #needs: ConversationActionsNeeds;
  readonly #revealed = new Emitter<void>();
  /**
   * Handed out as the snapshot, so it is replaced and not changed in place: subscribers that
   * compare by identity notice each change.
   */
  #reveals: ReadonlyMap<string, MessageReveal> = new Map();
  #lastToken = 0;

  /** The message that each pane was asked to show and has not shown yet. */
  readonly subscribe = this.#revealed.event;
  readonly getSnapshot = (): ReadonlyMap<string, MessageReveal> => this.#reveals;

  constructor(needs: ConversationActionsNeeds) {
    this.#needs = needs;
  }

  /** Goes to the pane that shows the conversation, or loads it into the one in use. Answers whether it is open now. */
  open = async (sessionId: string, messageId?: string): Promise<boolean> => {
    const { layout } = this.#needs;
    const { focusedId } = layout.getSnapshot();
    const paneId = this.#tileOf(sessionId)?.chatGroupId ?? focusedId;
    const opened = await this.openIn(paneId, sessionId);
    // Looked up again, since loading may have ended in another pane than the one asked for. The
    // reveal has to go where the conversation is now.
    if (opened && messageId !== undefined)
      this.#reveal(this.#tileOf(sessionId)?.chatGroupId ?? paneId, sessionId, messageId);
    return opened;
  };

  /**
   * Answers false when the chat refuses to load, and then leaves view and focus as they were.
   * Waits as long as the pane has no chat, so the pane id has to be one whose chat exists or will
   * start.
   */
  openIn = async (paneId: string, sessionId: string): Promise<boolean> => {
    const { layout, chats } = this.#needs;
    const chat = await chatOf(chats, paneId);
    const opened = chat.currentSessionId === sessionId || (await chat.loadSession(sessionId));
    if (!opened) return false;
    // Loading brings another pane forward when that one holds the conversation.
    const shownIn = this.#tileOf(sessionId)?.chatGroupId ?? paneId;
    layout.setPaneContent(shownIn, CHAT);
    layout.focus(shownIn);
    return true;
  };

  openBeside = async (sessionId: string): Promise<boolean> => {
    const holder = this.#tileOf(sessionId);
    if (holder) return this.openIn(holder.chatGroupId, sessionId);
    const pane = this.besideFocused(CHAT);
    return pane !== undefined && this.openIn(pane, sessionId);
  };

  /** Drops a conversation on a pane or on one of its edges. */
  openAt = async (paneId: string, target: PaneTarget, sessionId: string): Promise<boolean> => {
    const { layout } = this.#needs;
    // A pane is added only for an edge and a conversation that no tile holds. Otherwise, or when
    // the edge takes no pane, openIn gets the pane that the conversation was dropped on.
    const added = target === 'center' || this.#tileOf(sessionId) ? null : layout.placeOnEdge(paneId, target, CHAT);
    return this.openIn(added?.id ?? paneId, sessionId);
  };

  /** Makes a pane next to the one in use, on the side that has room. Says so when none has. */
  besideFocused = (content: PaneContent): string | undefined => {
    const { layout, onNoRoom } = this.#needs;
    const { focusedId, canSplit } = layout.getSnapshot();
    // The row is tried first: a pane that fits both ways gets its neighbour on the right, one that
    // fits only as a column gets it below.
    const axis = (['row', 'column'] as const).find((way) => layout.splitFits(focusedId, way));
    const pane = canSplit && axis ? layout.placeOnEdge(focusedId, axis === 'row' ? 'right' : 'bottom', content) : null;
    if (!pane) onNoRoom();
    return pane?.id;
  };

  /**
   * The default pane is read when the call is made, so moving the focus while the chat starts does
   * not change where it opens.
   */
  newChat = async (project?: ChatProject, paneId = this.#needs.layout.getSnapshot().focusedId): Promise<boolean> => {
    const { layout, chats } = this.#needs;
    const chat = await chatOf(chats, paneId);
    if (!(await chat.startNewChat(project))) return false;
    layout.setPaneContent(paneId, CHAT);
    layout.focus(paneId);
    return true;
  };

  /**
   * Matches by token, not by pane, so a late report cannot clear a newer request. If token 1 in
   * main was replaced by token 2, revealHandled(1) removes nothing and fires nothing.
   */
  revealHandled = (token: number): void => {
    const left = [...this.#reveals].filter(([, reveal]) => reveal.token !== token);
    if (left.length === this.#reveals.size) return;
    this.#reveals = new Map(left);
    this.#revealed.fire();
  };

  isArchived = (id: string): boolean => Boolean(this.#rowOf(id)?.archivedAt);
  isUnread = (id: string): boolean => Boolean(this.#rowOf(id)?.unreadSince);
  /**
   * What the tile says wins, even false over a row that is still running, since ?? falls through
   * only on null or undefined. The row answers for a conversation without a tile.
   */
  isResponding = (id: string): boolean => this.#tileOf(id)?.streaming ?? this.#rowOf(id)?.running ?? false;

  onRename = (sessionId: string, title: string): Promise<void> => this.#update({ sessionId, title });
  onSetArchived = (sessionId: string, archived: boolean): Promise<void> => this.#update({ sessionId, archived });
  onSetUnread = (sessionId: string, unread: boolean): Promise<void> => this.#update({ sessionId, unread });

  onShare = async (sessionId: string): Promise<void> => {
    const answer = await this.#needs.api.chatExport('markdown', sessionId);
    if (!answer.ok && !answer.canceled) this.#needs.onFailed(answer);
  };

  onCopy = async (sessionId: string): Promise<void> => {
    const { messages } = await this.#needs.api.chatSessionHistory(sessionId);
    if (messages.length === 0) return;
    await navigator.clipboard.writeText(conversationText(messages));
  };

  onImport = async (): Promise<void> => {
    const answer = await this.#needs.api.chatImport();
    if (!answer.ok) {
      if (!answer.canceled) this.#needs.onFailed(answer);
      return;
    }
    // The list comes first, so it can already hold the imported conversation when that opens.
    await this.#needs.refreshSessions();
    await this.open(answer.sessionId);
  };

  onDelete = async (sessionId: string): Promise<void> => {
    const { api, refreshSessions, chats, layout } = this.#needs;
    const answer = await api.chatSessionDelete(sessionId);
    if (!answer.ok) {
      if (!answer.canceled) console.warn('[qor] conversation delete failed:', answer.error);
      return;
    }
    const tile = answer.wasLoaded ? this.#tileOf(sessionId) : undefined;
    const chat = tile && chats.read(tile.chatGroupId);
    if (chat) {
      const { projectRoot } = chat.currentSessionProject;
      const project = projectRoot ? chat.currentSessionProject : undefined;
      // A chat may refuse the project, so it gets a second try without one. With no project the
      // first call was already that try and is not repeated.
      if (!(await chat.startNewChat(project)) && project) await chat.startNewChat();
      // A pane out of focus keeps the view it has.
      if (layout.getSnapshot().focusedId === tile.chatGroupId) layout.setPaneContent(tile.chatGroupId, CHAT);
    }
    await refreshSessions();
  };

  #reveal(paneId: string, sessionId: string, messageId: string): void {
    this.#lastToken += 1;
    this.#reveals = new Map(this.#reveals).set(paneId, { sessionId, messageId, token: this.#lastToken });
    this.#revealed.fire();
  }

  async #update(change: Parameters<ConversationApi['chatSessionUpdate']>[0]): Promise<void> {
    const answer = await this.#needs.api.chatSessionUpdate(change);
    if (answer.ok) await this.#needs.refreshSessions();
    else console.warn('[qor] conversation update failed:', answer.error);
  }

  #tileOf(sessionId: string) {
    return this.#needs.chats.readTiles().find((tile) => tile.sessionId === sessionId);
  }

  #rowOf(id: string): SessionRow | undefined {
    return this.#needs.sessions().find((row) => row.id === id);
  }
}

/**
 * A message of role user with the text Hi becomes a heading line, a blank line and Hi. Structured
 * content is written as JSON.
 */
function conversationText(messages: readonly { role: string; content?: unknown }[]): string {
  const text = (content: unknown) => (typeof content === 'string' ? content : JSON.stringify(content));
  return messages.map(({ role, content }) => `## ${role}\n\n${text(content)}`).join('\n\n');
}
