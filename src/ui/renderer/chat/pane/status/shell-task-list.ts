/*
 * Holds the running commands of one conversation as an external store for React and polls the host
 * while the list is open. Callers first follow a conversation, then open the list or act on a
 * command, and acting opens it too. A counter guards the state against answers that arrive too
 * late.
 */
import type { ChatGroupSurface } from '../../../../../bridge/globals.ts';
import type { ShellTask } from '../../../../../contract/types/chat.ts';
import { Emitter } from '../../../../../shared/event.ts';

const POLL_MS = 1000;

export interface ShellTasksState {
  readonly tasks: readonly ShellTask[];
  /** The last call failed. */
  readonly unavailable: boolean;
  readonly isActing: boolean;
  readonly isOpen: boolean;
}

const CLOSED: ShellTasksState = Object.freeze({ tasks: [], unavailable: false, isActing: false, isOpen: false });

/** The running commands of one conversation, read again and again while somebody looks at them. */
export class ShellTaskList {
  readonly #api: Pick<ChatGroupSurface, 'chatListShellTasks' | 'chatControlShellTask'>;
  readonly #changed = new Emitter<void>();
  #state = CLOSED;
  #sessionId = '';
  /** Raised by each reading and by each change of conversation: an older answer is not wanted. */
  #latest = 0;
  #timer: ReturnType<typeof setInterval> | undefined;

  readonly subscribe = this.#changed.event;
  /**
   * The same object comes back until #update or a cleanup replaces it, which useSyncExternalStore
   * needs to tell a change from none.
   */
  readonly getSnapshot = (): ShellTasksState => this.#state;

  constructor(api: Pick<ChatGroupSurface, 'chatListShellTasks' | 'chatControlShellTask'>) {
    this.#api = api;
  }

  follow = (sessionId: string): (() => void) => {
    this.#sessionId = sessionId;
    return () => {
      // Outdates a reading still open, whose tasks belong to the conversation just left.
      this.#latest += 1;
      clearInterval(this.#timer);
      // An action may still be pending; act clears isActing itself when its answer comes.
      this.#state = { ...CLOSED, isActing: this.#state.isActing };
      this.#changed.fire();
    };
  };

  setOpen = (isOpen: boolean): void => {
    // Opening an open list changes nothing, so act can call this freely without starting a second
    // timer.
    if (isOpen === this.#state.isOpen || (isOpen && !this.#sessionId)) return;
    clearInterval(this.#timer);
    this.#update({ isOpen });
    if (!isOpen) return;
    void this.#read();
    this.#timer = setInterval(() => void this.#read(), POLL_MS);
  };

  act = async (action: 'background' | 'stop', shellId?: string): Promise<void> => {
    const sessionId = this.#sessionId;
    if (this.#state.isActing || !sessionId) return;
    this.#update({ isActing: true, unavailable: false });
    this.setOpen(true);
    const answer = await this.#api.chatControlShellTask(sessionId, action, shellId).catch(() => undefined);
    this.#update({ isActing: false });
    // The conversation changed during the call, so this answer says nothing about the one followed
    // now.
    if (sessionId !== this.#sessionId) return;
    await this.#read();
    if (!answer?.ok) this.#update({ unavailable: true });
  };

  async #read(): Promise<void> {
    // A reading slower than POLL_MS overlaps the next one, and the newest alone may store its
    // answer.
    const mine = ++this.#latest;
    const tasks = await this.#api.chatListShellTasks(this.#sessionId).catch(() => undefined);
    if (mine === this.#latest) this.#update(tasks ? { tasks } : { unavailable: true });
  }

  #update(part: Partial<ShellTasksState>): void {
    this.#state = { ...this.#state, ...part };
    this.#changed.fire();
  }
}
