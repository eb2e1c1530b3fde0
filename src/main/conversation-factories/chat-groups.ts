import { MAIN_CHAT_GROUP_ID, MAX_CHAT_GROUPS } from '../../contract/app-contract.ts';
import { CodedError } from '../../shared/coded-error.ts';
import type { ConversationLoop } from '../conversation/conversation-loop.ts';

export interface ChatGroupLoop {
  readonly chatGroupId: string;
  readonly loop: ConversationLoop;
}

// The conversations of the panes of the main window, made when a pane first speaks. A session is open in one of them at
// a time: two would overwrite each other's rows.
export class ChatGroups {
  readonly #main: ConversationLoop;
  readonly #create: (chatGroupId: string) => ConversationLoop;
  readonly #panes = new Map<string, ConversationLoop>();

  constructor(main: ConversationLoop, create: (chatGroupId: string) => ConversationLoop) {
    this.#main = main;
    this.#create = create;
  }

  resolve(chatGroupId: string): ConversationLoop {
    const existing = this.find(chatGroupId);
    if (existing) return existing;
    if (this.#panes.size + 1 >= MAX_CHAT_GROUPS) throw new CodedError('chat-group-limit-reached');
    const loop = this.#create(chatGroupId);
    this.#panes.set(chatGroupId, loop);
    return loop;
  }

  find(chatGroupId: string): ConversationLoop | undefined {
    return chatGroupId === MAIN_CHAT_GROUP_ID ? this.#main : this.#panes.get(chatGroupId);
  }

  list(): ChatGroupLoop[] {
    return [{ chatGroupId: MAIN_CHAT_GROUP_ID, loop: this.#main }, ...this.#paneGroups()];
  }

  findBySessionId(sessionId: string): ConversationLoop | undefined {
    return this.list().find(({ loop }) => loop.getSessionId() === sessionId)?.loop;
  }

  /** The pane is gone. Its turn ends, and the session is let go once everything in it has. */
  async release(chatGroupId: string): Promise<void> {
    const loop = this.#panes.get(chatGroupId);
    if (!loop) return;
    this.#panes.delete(chatGroupId);
    loop.abortCurrentTurn(new Error('chat group released'));
    await loop.cleanupSession();
  }

  /** All panes but the main one. */
  all = (): ConversationLoop[] => [...this.#panes.values()];

  /** The pane that holds a session. */
  holding = (sessionId: string): ChatGroupLoop | undefined =>
    this.#paneGroups().find(({ loop }) => loop.getSessionId() === sessionId);

  /** Also true for a session that another pane is just loading. */
  isHeldElsewhere(sessionId: string, asking: ConversationLoop | undefined): boolean {
    return this.list().some(
      ({ loop }) => loop !== asking && (loop.getSessionId() === sessionId || loop.sessionLoadTarget === sessionId),
    );
  }

  #paneGroups(): ChatGroupLoop[] {
    return [...this.#panes].map(([chatGroupId, loop]) => ({ chatGroupId, loop }));
  }
}
