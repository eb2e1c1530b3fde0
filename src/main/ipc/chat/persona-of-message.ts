import type { ChatMessage } from '../../../shared/chat-message.ts';
import type { TurnEvent } from '../../../shared/turn-event.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';

declare module '../../../shared/chat-message.ts' {
  interface ChatMessageMeta {
    /** The persona that a message of the user was sent to. Sent again, it goes there again. */
    personaPromptId?: string;
  }
}

/** Notes the persona in the margin of its message, right before the turn is saved. Hears the events of that turn. */
export function personaRecorder(
  loop: Pick<ConversationLoop, 'getHistory'>,
  personaPromptId: string,
  sendRequestId?: unknown,
): (event: TurnEvent) => void {
  let messageId: string | undefined;
  return (event) => {
    if (event.kind === 'user.message' && event.ownerDetail.sendRequestId === sendRequestId) {
      messageId = event.ownerDetail.messageId;
    }
    if (event.kind === 'usage.reported' && messageId) loop.getHistory().annotate(messageId, { personaPromptId });
  };
}

export function readPersona({ meta }: ChatMessage): { ok: true; personaPromptId?: string } | Refusal {
  const personaPromptId: unknown = meta?.personaPromptId;
  if (personaPromptId === undefined) return { ok: true };
  return typeof personaPromptId === 'string' && personaPromptId !== ''
    ? { ok: true, personaPromptId }
    : refusal('invalid-persona-prompt-id');
}
