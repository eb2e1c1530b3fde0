import type { ChatGroupSurface } from '../../../../bridge/globals.ts';
import type { RewindMode } from '../../../../contract/types/chat.ts';
import { Emitter } from '../../../../shared/event.ts';
import type { TranscriptEntries, UserEntry } from '../../../../shared/transcript-entries.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import type { ComposerDraft } from '../composer/composer-draft.ts';
import type { ChatController } from '../state/chat-controller.ts';
import type { EntryRef } from '../transcript/transcript-context.ts';
import type { PaneSessions } from './pane-sessions.ts';

export interface PaneHistoryNeeds {
  surface: Pick<
    ChatGroupSurface,
    'captureUserKeyboardIntent' | 'chatEditResend' | 'chatRetryEffort' | 'chatContinueLastUser' | 'chatRewindTo'
  >;
  chat: Pick<ChatController, 'resend' | 'getSnapshot'>;
  sessions: Pick<PaneSessions, 'refreshSessionId' | 'handleFork' | 'getSnapshot'>;
  draft: Pick<ComposerDraft, 'getSnapshot' | 'replaceRange'>;
  onWarning: (text: string) => void;
}

interface HistoryState {
  readonly editingEntryIdx: number | null;
  /** The edited message is on its way. */
  readonly editBusy: boolean;
  /** Where the user may go back to. */
  readonly rewindTo: EntryRef<UserEntry> | undefined;
  /** How often they went back: what was known of the latest turn is then old. */
  readonly rewinds: number;
}

// What changes a conversation that was already held. The transcript follows the host, never a guess: what is refused
// changes nothing on screen, and what went wrong half-way is read again.
export class PaneHistory {
  readonly #needs: PaneHistoryNeeds;
  readonly #changed = new Emitter<void>();
  #state: HistoryState = { editingEntryIdx: null, editBusy: false, rewindTo: undefined, rewinds: 0 };

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): HistoryState => this.#state;

  constructor(needs: PaneHistoryNeeds) {
    this.#needs = needs;
  }

  readonly setEditingEntryIdx = (editingEntryIdx: number | null): void => this.#update({ editingEntryIdx });

  readonly editAndResend = async ({ entry, idx }: EntryRef<UserEntry>, text: string): Promise<void> => {
    const { surface } = this.#needs;
    const { messageId } = entry;
    if (messageId === undefined) return;
    const intent = surface.captureUserKeyboardIntent();
    this.#update({ editBusy: true });
    const onAccepted = () => this.#update({ editBusy: false, editingEntryIdx: null });
    await this.#rerun({ replacesFrom: idx, shownText: text.trim(), onAccepted }, () =>
      surface.chatEditResend(messageId, text, intent),
    );
    this.#update({ editBusy: false }); // a refused text stays in its form
  };

  /** Another answer to the last message, with what the model is set to by now. */
  readonly retry = (): Promise<void> => {
    const { surface, sessions } = this.#needs;
    const intent = surface.captureUserKeyboardIntent();
    const { currentSessionId: sessionId } = sessions.getSnapshot();
    return this.#rerun({ replacesFrom: this.#lastAsked() }, () => surface.chatRetryEffort({ sessionId }, intent));
  };

  readonly continueFromLastUser = (
    sessionId: string,
    authority?: { branchContinuation: unknown },
    isCutShort = false,
  ): Promise<void> => {
    const { surface } = this.#needs;
    const proof = authority ?? surface.captureUserKeyboardIntent();
    const replacesFrom = isCutShort ? undefined : this.#lastAsked();
    return this.#rerun({ replacesFrom }, () => surface.chatContinueLastUser(sessionId, proof));
  };

  readonly fork = async ({ entry }: EntryRef): Promise<void> => {
    const { sessions, onWarning } = this.#needs;
    if (entry.messageId === undefined) return;
    const { ok, error } = await sessions.handleFork(entry.messageId);
    if (!ok) onWarning(formatIpcError(error));
  };

  readonly askRewind = (ref: EntryRef | undefined): void =>
    this.#update({ rewindTo: ref?.entry.kind === 'user' ? (ref as EntryRef<UserEntry>) : undefined });

  readonly rewind = async (mode: RewindMode): Promise<void> => {
    const { surface, sessions, draft, onWarning } = this.#needs;
    const messageId = this.#state.rewindTo?.entry.messageId;
    if (messageId === undefined) return;
    const answer = await surface
      .chatRewindTo(messageId, mode)
      .catch(() => ({ ok: false as const, error: 'rewind-failed', message: undefined }));
    this.askRewind(undefined);
    if (!answer.ok) onWarning(formatIpcError(answer.error, answer.message));
    // With "both" the files may be back although the conversation stayed: either way it is as the host has it.
    if (mode !== 'code') await sessions.refreshSessionId();
    this.#update({ rewinds: this.#state.rewinds + 1 });
    if (!answer.ok || !answer.text) return;
    const isWriting = draft.getSnapshot().text.trim() !== '';
    draft.replaceRange(0, 0, isWriting ? `${answer.text}\n\n` : answer.text);
  };

  async #rerun(...resend: Parameters<ChatController['resend']>): Promise<void> {
    const { chat, sessions, onWarning } = this.#needs;
    const refusal = await chat.resend(...resend);
    if (!refusal) return;
    if (!refusal.admitted) return onWarning(refusal.text);
    const failure = failureIn(chat.getSnapshot().entries);
    await sessions.refreshSessionId();
    // Where the host brought the old answer back, nothing else says why there is no new one.
    if (failure !== undefined && failureIn(chat.getSnapshot().entries) !== failure) onWarning(failure);
  }

  #lastAsked(): number | undefined {
    const at = this.#needs.chat.getSnapshot().entries.findLastIndex(({ kind }) => kind === 'user');
    return at === -1 ? undefined : at;
  }

  #update(part: Partial<HistoryState>): void {
    this.#state = { ...this.#state, ...part };
    this.#changed.fire();
  }
}

/** What the transcript ends with, when that is a notice of what went wrong. */
function failureIn(entries: TranscriptEntries): string | undefined {
  const last = entries.findLast(({ kind }) => kind === 'assistant' || kind === 'user');
  return last?.kind === 'assistant' && (last.terminalError || last.systemNotice) ? last.text : undefined;
}
