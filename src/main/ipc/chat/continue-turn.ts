/*
 * Runs the user's latest turn again, or resumes its answer, depending on how the conversation
 * ends. One entry point first claims the chat's turn; the other is for a caller that already holds
 * it and passes the transport. The target message and its persona are settled first, and only then
 * is a turn run. A resumed answer is a further turn with a fixed instruction, while a repeated one
 * goes through replaceFrom, starting at the user's message.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ChatMessage, UserMessage } from '../../../shared/chat-message.ts';
import type { UserKeyboardIntentToken } from '../../../shared/chat-origin.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import { latestTurnId } from '../../conversation/chat-service/latest-turn.ts';
import { lookupPersonaPrompt } from '../../conversation/chat-service/persona-prompt.ts';
import type { ChatAttachment, TurnResult } from '../../conversation/contracts.ts';
import type { ChatGroupEntry } from './chat-groups.ts';
import { replaceFrom } from './replace-from.ts';
import { readPersona } from './persona-of-message.ts';
import { BUSY, type StreamTransport } from './stream-turns.ts';

export interface ContinueOptions {
  /** The conversation has to end with the user's message, or with an answer that was cut short. */
  requireTerminalUser?: boolean;
  /** An answer that is made anew must not cost the user the old one. */
  restoreOnFailure?: boolean;
  userKeyboardIntent?: UserKeyboardIntentToken;
}

type Answer = { ok: true; result: TurnResult } | Refusal;

export async function continueFromLastUserTurn(
  entry: ChatGroupEntry,
  options: ContinueOptions,
  sessionId?: string,
): Promise<Answer> {
  // The session is compared inside the callback, once the turn is held, so the check and the work
  // see the same conversation.
  const turn = entry.turns.tryStreamTurn(async (transport) =>
    sessionId !== undefined && sessionId !== entry.loop.getSessionId()
      ? refusal('session-mismatch')
      : continueFromLastUserTurnWithinLease(entry, options, transport),
  );
  // What is tested here is whether a turn was obtained, not how it ended: the promise itself is
  // not awaited before the ??.
  return turn ?? BUSY;
}

/** Lets the agent answer the last message of the user once more, or go on where its answer was cut short. */
export async function continueFromLastUserTurnWithinLease(
  entry: ChatGroupEntry,
  { requireTerminalUser, restoreOnFailure, userKeyboardIntent }: ContinueOptions,
  transport: StreamTransport,
): Promise<Answer> {
  const { loop, deps, turns } = entry;
  const rows = loop.getHistory().getMessages();
  const turnId = latestTurnId(rows);
  // Without a turn id the index is -1, rows[-1] is undefined, and the request ends as
  // 'no-user-message'.
  const index = turnId === undefined ? -1 : rows.findLastIndex(({ meta }) => meta?.messageId === turnId);
  // When no particular ending is required, even a complete answer counts as 'asked' and is made
  // anew.
  const end = requireTerminalUser ? endOf(rows, index) : 'asked';
  if (end === 'answered') return refusal('last-message-not-user');
  const target = rows[index];
  if (target?.role !== 'user') return refusal('no-user-message');

  const read = readPersona(target);
  if (!read.ok) return read;
  // Both persona steps can refuse, so they stand before the first call that runs a turn or
  // replaces rows.
  const persona = await lookupPersonaPrompt(deps.personaPromptStore, read.personaPromptId);
  if (!persona.ok) return persona;
  const turn = definedFields({ rolePrompt: persona.rolePrompt, userKeyboardIntent });
  // The rows stay as they are here. The model gets the resume instruction as input, and
  // displayText carries the wording for display.
  if (end === 'cut-short') {
    const result = await turns.runStreamTurn(transport, {
      ...turn,
      input: t('be_conversationLoop.resumeInterruptedTurnInput'),
      displayText: t('be_conversationLoop.resumeInterruptedTurnDisplay'),
      resumesInterruptedTurn: true,
    });
    return { ok: true, result };
  }

  // Input, attachments and displayText are taken from the message before replaceFrom is called,
  // since that message is itself the first row to be replaced.
  const { input, attachments } = partsOf(target);
  const displayText = typeof target.meta?.displayText === 'string' ? target.meta.displayText : undefined;
  return replaceFrom(entry, { index, restoreOnFailure }, async () => ({
    ok: true,
    result: await turns.runStreamTurn(transport, definedFields({ ...turn, input, attachments, displayText })),
  }));
}

/** Behind a turn that failed stands a notice of it, which is no part of the conversation. */
function endOf(rows: readonly ChatMessage[], turnIndex: number): 'asked' | 'cut-short' | 'answered' {
  // Take the user's row at index 0. With only a notice behind it, the result is 'asked'. With an
  // assistant row last, it is 'answered', unless that row is marked interrupted. With an assistant
  // row and then a notice, at is 1 but the last index is 2, so it is 'cut-short', as it is when a
  // tool result comes last.
  const at = rows.findLastIndex(({ meta }) => !meta?.systemNotice);
  const last = rows[at];
  if (!last || at === turnIndex) return 'asked';
  const isCutShort = last.meta?.interrupted || last.role !== 'assistant' || at < rows.length - 1;
  return isCutShort ? 'cut-short' : 'answered';
}

function partsOf({ content }: UserMessage): { input: string; attachments: ChatAttachment[] } {
  if (typeof content === 'string') return { input: content, attachments: [] };
  // Text parts become one input joined by line breaks, and the rest become attachments: 'a', an
  // image and 'b' give 'a\nb' with one attachment. Where the image stood between the texts is not
  // kept.
  const texts = content.flatMap((part) => (part.type === 'text' ? part.text : []));
  return { input: texts.join('\n'), attachments: content.filter(({ type }) => type !== 'text') };
}
