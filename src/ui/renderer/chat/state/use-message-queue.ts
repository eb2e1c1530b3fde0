import { useEffect, useEffectEvent, useState } from 'react';
import type { ChatController } from './chat-controller.ts';
import { MessageQueueDelivery } from './message-queue-delivery.ts';
import { MessageQueueStore } from './message-queue-store.ts';

export interface MessageQueueOptions {
  /** The agent waits for the user's decision. */
  held: boolean;
  onFailed: (text: string) => void;
}

/** The queue of a pane. It delivers by itself whenever the agent can take something. */
export function useMessageQueue(chat: ChatController, { held, onFailed }: MessageQueueOptions) {
  const report = useEffectEvent(onFailed);
  const [store] = useState(() => new MessageQueueStore());
  const [delivery] = useState(() => new MessageQueueDelivery({ store, chat }));
  useEffect(() => delivery.start((text) => report(text)), [delivery]);
  useEffect(() => delivery.setHeld(held), [delivery, held]);
  return { store, delivery };
}
