import type { ChatMessage } from '../../../shared/chat-message.ts';
import type { TurnEventSink } from '../../../shared/turn-event.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import type { ConversationLoop } from '../../conversation/conversation-loop.ts';

declare module '../../../shared/chat-message.ts' {
  interface ChatMessageMeta {
    /** The persona that a message of the user was sent to. Sent again, it goes there again. */
    personaPromptId?: string;
  }
}

/** Notes the persona in the margin of the message, right before the turn is saved. */
export function recordPersona(
  loop: Pick<ConversationLoop, 'getHistory'>,
  personaPromptId: string | undefined,
  sink: TurnEventSink,
): TurnEventSink {
  if (personaPromptId === undefined) return sink;
  let messageId: string | undefined;
  return (event) => {
    if (event.kind === 'user.message') messageId = event.ownerDetail.messageId;
    if (event.kind === 'usage.reported' && messageId) loop.getHistory().annotate(messageId, { personaPromptId });
    sink(event);
  };
}

export function readPersona({ meta }: ChatMessage): { ok: true; personaPromptId?: string } | Refusal {
  const personaPromptId: unknown = meta?.personaPromptId;
  if (personaPromptId === undefined) return { ok: true };
  return typeof personaPromptId === 'string' && personaPromptId !== ''
    ? { ok: true, personaPromptId }
    : refusal('invalid-persona-prompt-id');
}
