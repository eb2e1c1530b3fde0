/*
 * Holds which checkpoint is being viewed and which toast is shown, and runs the actions that
 * change them. Each action asks the surface first, then replaces the state through `#update`,
 * which tells the subscribers. State objects are replaced and not changed, so a snapshot can be
 * compared by identity. Branching also leaves the view, loads the new conversation and, if asked
 * to, continues it.
 */
import type { ChatGroupSurface } from '../../../../../bridge/globals.ts';
import { t } from '../../../../../i18n/runtime.ts';
import { historyToEntries } from '../../../../../shared/chat-stream-state.ts';
import { Emitter } from '../../../../../shared/event.ts';
import type { ChatController } from '../../state/chat-controller.ts';
import type { CheckpointView } from '../../transcript/transcript-props.ts';

const TOAST_MS = 3000;

export interface CheckpointActionsNeeds {
  surface: Pick<
    ChatGroupSurface,
    'chatEnterCheckpointView' | 'chatExitCheckpointView' | 'chatBranchFromCheckpoint' | 'captureUserKeyboardIntent'
  >;
  chat: Pick<ChatController, 'getSnapshot'>;
  currentSessionId: () => string;
  /**
   * False ends the branching: no success toast and no continuation.
   */
  loadSession: (sessionId: string) => Promise<boolean>;
  continueFromLastUser: (sessionId: string, authority: { branchContinuation: unknown }) => Promise<void>;
  scrollToEnd: () => void;
}

export interface CheckpointState {
  /** The conversation as a compaction found it, for reading alone. */
  readonly viewMode: (CheckpointView & { sessionId: string }) | undefined;
  readonly forkToast: string | undefined;
}

/** Looks back at what a compaction summed up, and goes on from there in a conversation of its own. */
export class CheckpointActions {
  readonly #needs: CheckpointActionsNeeds;
  readonly #changed = new Emitter<void>();
  #state: CheckpointState = { viewMode: undefined, forkToast: undefined };
  #toastTimer: ReturnType<typeof setTimeout> | undefined;

  readonly subscribe = this.#changed.event;
  /**
   * Returns the same object until the next update, as useSyncExternalStore requires.
   */
  readonly getSnapshot = (): CheckpointState => this.#state;

  constructor(needs: CheckpointActionsNeeds) {
    this.#needs = needs;
  }

  readonly handleEnterView = async (compactNum: number): Promise<void> => {
    const { surface, chat, currentSessionId, scrollToEnd } = this.#needs;
    // Remembered before the wait. If the pane shows another conversation when the answer comes,
    // the answer is dropped.
    const sessionId = currentSessionId();
    const answer = await surface.chatEnterCheckpointView(sessionId, compactNum);
    if (!answer || 'error' in answer || sessionId !== currentSessionId()) return;
    const { messageIndexAtCreation: count, messages } = answer;
    // With messages the view brings its own entries. Without them it is a part of the entries
    // already in the chat, so the end must not lie beyond those: a count of 40 with 25 entries
    // gives 25.
    const view = messages
      ? { slicedRangeEnd: count, entries: historyToEntries(messages) }
      : { slicedRangeEnd: Math.min(count, chat.getSnapshot().entries.length) };
    this.#update({ viewMode: { sessionId, compactNum, ...view } });
    scrollToEnd();
  };

  readonly handleExitView = async (): Promise<void> => {
    // The view is the window's alone by now: it ends whatever the answer is.
    await this.#needs.surface.chatExitCheckpointView().catch(() => {});
    this.#update({ viewMode: undefined });
    this.#needs.scrollToEnd();
  };

  readonly handleBranchFrom = async (compactNum: number): Promise<void> => {
    const { surface, chat, currentSessionId, loadSession, continueFromLastUser } = this.#needs;
    // Taken before anything is awaited, so that it belongs to the moment of the call.
    const intent = surface.captureUserKeyboardIntent();
    // No branch is made while an answer is streaming; the user gets a toast instead.
    if (chat.getSnapshot().streaming) return this.#toast(t('chatView.forkBusyToast'));
    const branch = await surface.chatBranchFromCheckpoint(currentSessionId(), compactNum, intent);
    if (!branch || 'error' in branch) return;
    const { newSessionId, shouldAutoContinue, branchContinuation } = branch;
    // The view belongs to the old conversation, so it ends before the new one is loaded.
    this.#update({ viewMode: undefined });
    if (!(await loadSession(newSessionId))) return;
    // Only after loading, so that success is not reported for a conversation that did not open.
    this.#toast(t('chatView.forkSuccess', { compactNum }));
    if (shouldAutoContinue && branchContinuation !== undefined)
      await continueFromLastUser(newSessionId, { branchContinuation });
  };

  /**
   * Otherwise a pending timer would still update the state after the owner is gone.
   */
  readonly dispose = (): void => clearTimeout(this.#toastTimer);

  #toast(forkToast: string): void {
    // Without this, a toast shown 2000 ms after another would vanish after 1000 ms, when the timer
    // of the first one ends.
    clearTimeout(this.#toastTimer);
    this.#update({ forkToast });
    this.#toastTimer = setTimeout(() => this.#update({ forkToast: undefined }), TOAST_MS);
  }

  #update(part: Partial<CheckpointState>): void {
    this.#state = { ...this.#state, ...part };
    // Fired after the state is replaced, so listeners that call `getSnapshot` read the new one.
    this.#changed.fire();
  }
}
