import type { UserIntentToken } from '../../../../bridge/globals.ts';
import { t } from '../../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { ChatController } from './chat-controller.ts';
import { joinedText, MAX_ITEM_CHARS, type MessageQueueStore, type QueueReservation } from './message-queue-store.ts';

// Takes queued messages to the agent: into the running turn as guidance, or as new turns.
export interface QueueDeliveryNeeds {
  store: MessageQueueStore;
  chat: Pick<ChatController, 'send' | 'guide' | 'getSnapshot' | 'onGuidance' | 'onTurnEnded' | 'onToolsBegan'>;
}

export interface SendPendingOptions {
  deferSend?: boolean;
  itemIds?: readonly string[];
  /** The user asked for it: the running turn is interrupted. */
  intent?: UserIntentToken;
  /** The item made from the draft; it closes its batch wherever it stands. */
  composerItemId?: string;
}

interface Delivery {
  disposition: 'pending' | 'accepted' | 'refused';
  readonly sendRequestId: string;
}

interface Flush {
  readonly reservationId: string;
  readonly text: string;
  /** What the stream said before the answer came. */
  disposition?: 'delivered' | 'dropped';
}

const REFUSAL_TEXTS: Readonly<Record<string, string>> = {
  'queue-full': 'chatView.queueFlushFailReasonFull',
  'too-long': 'chatView.queueFlushFailReasonTooLong',
  'no-active-turn': 'chatView.queueFlushFailReasonNoTurn',
};

export class MessageQueueDelivery {
  readonly #needs: QueueDeliveryNeeds;
  /** Raised by each delivery: an older one then ends after the batch that it has out. */
  #generation = 0;
  #isSending = false;
  #flush: Flush | undefined;
  /** The turn that refused guidance is not asked again. */
  #refusedTurn: number | undefined;
  #isHeld = false;
  #onFailed: (text: string) => void = () => {};
  /** The last turn was stopped or failed: the user decides how it goes on. */
  #isPaused = false;

  constructor(needs: QueueDeliveryNeeds) {
    this.#needs = needs;
  }

  /**
   * Delivers by itself whenever the agent can take something, until the answer is called. The listener shows the user why
   * messages stayed in the queue.
   */
  start(onFailed: (text: string) => void): () => void {
    this.#onFailed = onFailed;
    const { store, chat } = this.#needs;
    const stops = [
      chat.onGuidance(({ outcome, text }) => (outcome === 'injected' ? this.#injected(text) : this.#dropped(text))),
      chat.onToolsBegan(() => this.#deliverNext()),
      chat.onTurnEnded(({ outcome }) => {
        store.releaseHandedOff();
        this.#isPaused = outcome !== 'finished';
        this.#deliverNext();
      }),
    ];
    return () => stops.forEach((stop) => stop());
  }

  /** While a question to the user is open nothing leaves by itself: the answer may change what should be said. */
  setHeld(isHeld: boolean): void {
    const isReleased = this.#isHeld && !isHeld;
    this.#isHeld = isHeld;
    if (isReleased) this.#deliverNext();
  }

  sendPending(options: SendPendingOptions = {}): void {
    const { deferSend = true, itemIds, intent } = options;
    if (!intent && (this.#isSending || this.#flush)) return;
    const first = this.#needs.store.reservePending(itemIds);
    if (!first) return;
    const generation = ++this.#generation;
    this.#isSending = true;
    const run = () => void this.#deliver(first, generation, options);
    if (deferSend) queueMicrotask(run);
    else run();
  }

  async flushAsGuidance(itemIds?: readonly string[]): Promise<void> {
    const { store, chat } = this.#needs;
    const turn = this.#turnKey();
    if (this.#isSending || this.#flush || this.#refusedTurn === turn) return;
    const reservation = store.reservePending(itemIds, MAX_ITEM_CHARS);
    if (!reservation) return;

    const { id: reservationId, items } = reservation;
    const text = joinedText(items);
    const flush: Flush = { reservationId, text };
    this.#flush = flush;
    let refusal: string | undefined;
    try {
      const answer = await chat.guide(text, undefined, items[0]?.appSource);
      if (!answer.ok) refusal = answer.error || 'unknown';
    } catch {
      refusal = 'unknown';
    }
    const isDelivered = flush.disposition === 'delivered' || refusal === undefined;
    if (!isDelivered) this.#reportRefusal(refusal!, turn, items.length, text);
    else if (flush.disposition !== 'dropped') store.settleReservation(reservationId, text);
    store.releaseReservation(reservationId);
    this.#flush = undefined;

    if (this.#turnKey() !== turn || !this.#isTurnRunning()) {
      store.releaseHandedOff(text); // the turn ended without reading it
      queueMicrotask(() => this.#deliverNext());
    } else if (isDelivered) {
      queueMicrotask(() => void this.flushAsGuidance(itemIds)); // a batch has one source and a limited length
    }
  }

  #deliverNext(): void {
    if (this.#isHeld) return;
    if (this.#isTurnRunning()) void this.flushAsGuidance();
    else if (!this.#isPaused) this.sendPending();
  }

  async #deliver(first: QueueReservation, generation: number, options: SendPendingOptions): Promise<void> {
    const { store } = this.#needs;
    const { itemIds, intent, composerItemId } = options;
    if (generation !== this.#generation) return store.releaseReservation(first.id);
    let delivered = 0;
    for (let batch: QueueReservation | undefined = first; batch; batch = store.reservePending(itemIds)) {
      const userIntent = delivered === 0 ? intent : undefined;
      const isAccepted = await this.#sendBatch(batch, generation, userIntent, composerItemId);
      if (generation !== this.#generation) return;
      if (!isAccepted) break;
      delivered += 1;
      this.#isSending = true; // for the next batch
    }
    this.#isSending = false;
    if (intent && delivered > 0 && !this.#isTurnRunning()) this.sendPending();
  }

  async #sendBatch(
    { id, items }: QueueReservation,
    generation: number,
    intent: UserIntentToken | undefined,
    composerItemId: string | undefined,
  ): Promise<boolean> {
    const { store, chat } = this.#needs;
    const queued = items.filter((item) => item.id !== composerItemId);
    const draft = items.filter((item) => item.id === composerItemId);
    const appSource = items[0]?.appSource;
    const delivery: Delivery = { disposition: 'pending', sendRequestId: crypto.randomUUID() };
    const settle = (next: 'accepted' | 'refused') => {
      if (delivery.disposition !== 'pending') return;
      delivery.disposition = next;
      // From here on the turn runs, and what is written meanwhile can guide it.
      if (generation === this.#generation) this.#isSending = false;
      if (next === 'accepted') store.commitReservation(id);
      else store.releaseReservation(id);
    };
    try {
      await chat.send(joinedText([...queued, ...draft]), intent, {
        injectHint: intent ? 'interrupt' : 'queue',
        ...(!intent && { inputOrigin: 'queue-auto' }),
        ...(appSource && { appSource }),
        queueDelivery: delivery,
        onAccepted: () => settle('accepted'),
        onRefused: ({ text }) => {
          settle('refused');
          if (intent) this.#onFailed(text);
        },
      });
    } catch (error) {
      console.warn('[message-queue] delivery failed; items kept:', errorMessageOf(error));
    }
    settle('refused');
    return delivery.disposition === 'accepted';
  }

  #injected(text: string): void {
    const { store } = this.#needs;
    if (this.#flush?.text === text) {
      this.#flush.disposition = 'delivered';
      store.commitReservation(this.#flush.reservationId);
    }
    store.clearDelivered([text]);
  }

  #dropped(text: string): void {
    if (this.#flush?.text === text) this.#flush.disposition = 'dropped';
    this.#needs.store.releaseHandedOff(text);
  }

  #reportRefusal(code: string, turn: number, count: number, text: string): void {
    if (this.#turnKey() !== turn || !this.#isTurnRunning()) return; // they go out as a new turn instead
    this.#refusedTurn = turn;
    const key = REFUSAL_TEXTS[code];
    const reasonLabel = key ? t(key) : `(${code})`;
    this.#onFailed(t('chatView.queueFlushFailMessage', { count, reasonLabel }));
    console.warn(`[message-queue] guide flush refused (${code}), items kept:`, text.slice(0, 80));
  }

  #turnKey(): number {
    return this.#needs.chat.getSnapshot().startedTurn;
  }

  #isTurnRunning(): boolean {
    const { startedTurn, settledTurn } = this.#needs.chat.getSnapshot();
    return startedTurn !== settledTurn;
  }
}
