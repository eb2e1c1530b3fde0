import type { UserIntentToken } from '../../../../bridge/globals.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import type { ChatController } from '../state/chat-controller.ts';
import type { SendOptions } from '../state/chat-sends.ts';
import type { ComposerDraft } from './composer-draft.ts';
import { expandDraft, sentAttachments } from './expand-draft.ts';

export type DraftSendOptions = Omit<SendOptions, 'attachments' | 'onAccepted' | 'onRefused' | 'shownText'> & {
  /** For the user, who still has the whole draft. */
  onRefused: (text: string) => void;
};

/** Sends the draft. It stays where it is until the message is part of the conversation. */
export async function sendDraft(
  draft: ComposerDraft,
  chat: Pick<ChatController, 'send'>,
  userIntent: UserIntentToken,
  { onRefused, ...options }: DraftSendOptions,
): Promise<void> {
  const sent = draft.handOver();
  if (!sent) return;
  try {
    await chat.send(expandDraft(sent.text, sent.attachments), userIntent, {
      ...options,
      attachments: sentAttachments(sent.attachments),
      onAccepted: sent.accept,
      onRefused: ({ text }) => {
        sent.refuse();
        onRefused(text);
      },
    });
  } catch (error) {
    sent.refuse();
    if (!(error instanceof CodedError)) throw error;
    onRefused(formatIpcError(error.code)); // a reference that no marker can hold
  }
}
