import type { UserIntentToken } from '../../../../bridge/globals.ts';
import { t } from '../../../../i18n/runtime.ts';
import { shortcutLabel } from '../../hooks/shortcut-store.ts';
import type { ComposerDraft } from '../composer/composer-draft.ts';
import { expandDraft, sentAttachments } from '../composer/expand-draft.ts';
import { sendDraft } from '../composer/send-draft.ts';
import type { ChatController } from '../state/chat-controller.ts';
import type { MessageQueueDelivery } from '../state/message-queue-delivery.ts';
import { MAX_ITEM_CHARS, MAX_ITEMS, type MessageQueueStore } from '../state/message-queue-store.ts';

export interface PaneSendingNeeds {
  chat: Pick<ChatController, 'send' | 'getSnapshot'>;
  draft: ComposerDraft;
  queue: { store: MessageQueueStore; delivery: Pick<MessageQueueDelivery, 'sendPending'> };
  /** The app whose words the text holds. */
  appSourceOf: (text: string) => string | undefined;
  personaPromptId: () => string | undefined;
  /** The text answers something that the agent waits for, and is no message. */
  takesAnswer: (text: string) => boolean;
  /** What the agent has to know to understand the message, and the user sees elsewhere. */
  takePreface: () => string | undefined;
  /** The user speaks to the agent now, and wants to see what it says. */
  onSpeak: () => void;
  onWarning: (text: string) => void;
}

/** What the two ways to send do with the draft and the queue: Enter waits for the agent, the other one interrupts it. */
export class PaneSending {
  readonly #needs: PaneSendingNeeds;

  constructor(needs: PaneSendingNeeds) {
    this.#needs = needs;
  }

  readonly send = (intent: UserIntentToken): void => {
    if (this.#isAnswer()) return;
    if (this.#needs.chat.getSnapshot().streaming) this.#enqueue();
    else this.#sendDraft(intent);
  };

  readonly sendNow = (intent: UserIntentToken): void => {
    if (this.#isAnswer()) return;
    const { chat, draft, queue } = this.#needs;
    const chosen = queue.store.getPending().flatMap(({ id, selected }) => (selected ? id : []));
    const hasDraft = draft.getSnapshot().text.trim() !== '';
    if (hasDraft && (chosen.length === 0 || this.#whyNotQueue() !== undefined)) {
      this.#sendDraft(intent, chat.getSnapshot().streaming);
      return;
    }
    const composerItemId = hasDraft ? this.#enqueue() : undefined;
    const itemIds = composerItemId === undefined ? chosen : [...chosen, composerItemId];
    if (itemIds.length === 0) return;
    queue.delivery.sendPending({ intent, itemIds, deferSend: false, ...(composerItemId && { composerItemId }) });
  };

  #isAnswer(): boolean {
    const { draft, takesAnswer } = this.#needs;
    const isAnswer = takesAnswer(draft.getSnapshot().text);
    if (isAnswer) draft.setText('');
    return isAnswer;
  }

  #sendDraft(intent: UserIntentToken, interrupts = false): void {
    const { chat, draft, appSourceOf, personaPromptId, takePreface, onSpeak, onWarning } = this.#needs;
    onSpeak();
    const appSource = appSourceOf(draft.getSnapshot().text);
    const persona = appSource ? undefined : personaPromptId();
    const send: ChatController['send'] = (text, userIntent, options) => {
      const preface = takePreface();
      return preface
        ? chat.send(`${preface}\n\n${text}`, userIntent, { shownText: text, ...options })
        : chat.send(text, userIntent, options);
    };
    void sendDraft(draft, { send }, intent, {
      onRefused: onWarning,
      ...(interrupts && { injectHint: 'interrupt' }),
      ...(appSource && { appSource }),
      ...(persona && { personaPromptId: persona }),
    });
  }

  #enqueue(): string | undefined {
    const { draft, queue, appSourceOf, onWarning } = this.#needs;
    const problem = this.#whyNotQueue();
    if (problem !== undefined) {
      onWarning(problem);
      return undefined;
    }
    const taken = draft.handOver();
    if (!taken) return undefined;
    const item = queue.store.add(expandDraft(taken.text, taken.attachments), appSourceOf(taken.text));
    taken.accept();
    return item.id;
  }

  #whyNotQueue(): string | undefined {
    const { draft, queue } = this.#needs;
    const { text, attachments } = draft.getSnapshot();
    const shortcut = shortcutLabel('composer.sendNow') ?? '';
    // The queue holds text alone, and only a command that was typed just now is obeyed.
    if (sentAttachments(attachments).length > 0) return t('chatView.cannotQueueAttachments', { shortcut });
    if (text.trimStart().startsWith('/')) return t('chatView.cannotQueueCommand', { shortcut });
    if (queue.store.size() >= MAX_ITEMS) return t('chatView.queueFull', { max: MAX_ITEMS });
    const { length } = expandDraft(text, attachments);
    return length > MAX_ITEM_CHARS ? t('chatView.cannotQueueLong', { max: MAX_ITEM_CHARS, shortcut }) : undefined;
  }
}
