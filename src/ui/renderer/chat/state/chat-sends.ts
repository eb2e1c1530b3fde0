import { t } from '../../../../i18n/runtime.ts';
import type { InputOrigin } from '../../../../shared/chat-origin.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { formatIpcError } from '../../format-ipc-error.ts';

export interface SendRefusal {
  /** What the main process calls it, for callers that act on it. */
  code?: string;
  /** For the user. */
  text: string;
  /** The transcript says it already. */
  isShown?: boolean;
}

export interface SendOptions {
  /** By default the message was typed: then the send needs the token of the gesture. */
  inputOrigin?: InputOrigin;
  /** "interrupt" stops the running turn first. */
  injectHint?: 'interrupt' | 'queue';
  /** The app that proposed the message. It then travels marked as such, not as the user's words. */
  appSource?: string;
  attachments?: readonly unknown[];
  /** What the transcript shows when parts of the draft were expanded for the model. */
  shownText?: string;
  personaPromptId?: string;
  pluginPromptId?: string;
  queueDelivery?: { readonly sendRequestId: string };
  /** The message is part of the conversation now: whoever kept its text may let go of it. */
  onAccepted?: () => void;
  /** Whoever listens keeps the text. Without a listener the transcript shows the message and why it failed. */
  onRefused?: (refusal: SendRefusal) => void;
}

/** A message on its way. Its outcome is told once, whether the stream or the answer brings it. */
export class ChatSend {
  readonly shownText: string;
  readonly options: SendOptions;
  /** Which of the conversations that this pane has shown it was written in. */
  readonly generation: number;
  /** The stream showed it as part of the conversation. */
  admitted = false;
  /** It takes the place of what stands from this entry on. */
  replacesFrom: number | undefined;
  readonly #logTag: string;
  #isTold = false;

  constructor(shownText: string, options: SendOptions, generation: number, logTag = 'chat-send') {
    this.#logTag = logTag;
    this.shownText = shownText;
    this.options = options;
    this.generation = generation;
  }

  accept(): void {
    this.#tell('accepted', () => this.options.onAccepted?.());
  }

  refuse(refusal: SendRefusal): void {
    this.#tell('refused', () => this.options.onRefused?.(refusal));
  }

  #tell(outcome: string, callback: () => void): void {
    if (this.#isTold) return;
    this.#isTold = true;
    try {
      callback();
    } catch (error) {
      console.warn(`[${this.#logTag}] ${outcome} callback failed:`, errorMessageOf(error));
    }
  }
}

/** The user stopped the turn before it began: the message never became part of the conversation. */
export const stoppedBeforeStart = (): SendRefusal => ({
  code: 'interrupted',
  text: t('useChatState.stoppedBeforeStart'),
});

const REFUSALS: Readonly<Record<string, string>> = {
  'pane-chat-ended': 'useChatState.refusedPaneEnded',
  'session-transition': 'useChatState.refusedTransition',
  'streaming-active': 'useChatState.refusedBusy',
  'user-keyboard-required': 'useChatState.refusedNoGesture',
};

export function refusalOf(code: string | undefined, message?: string): SendRefusal {
  const key = code && REFUSALS[code];
  return { ...(code && { code }), text: key ? t(key) : formatIpcError(code, message) };
}
