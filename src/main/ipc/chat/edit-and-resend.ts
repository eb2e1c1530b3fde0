/*
 * Prepares an edited message completely before the history is touched: it finds the row, reads its
 * persona, then expands file references and a custom command in the new text. Only then does
 * replaceFrom cut the history at that row and run the turn. A refusal or a stop before that point
 * leaves the conversation as it was.
 */
import type { UserKeyboardIntentToken } from '../../../shared/chat-origin.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import { expandFileReferences } from '../../conversation/chat-service/expand-file-references.ts';
import { lookupPersonaPrompt } from '../../conversation/chat-service/persona-prompt.ts';
import type { TurnResult } from '../../conversation/contracts.ts';
import { expandCustomCommand } from '../../conversation/slash-commands/custom-commands.ts';
import type { ChatGroupEntry } from './chat-groups.ts';
import { readPersona } from './persona-of-message.ts';
import { replaceFrom } from './replace-from.ts';
import type { StreamTransport } from './stream-turns.ts';

/**
 * The result of a turn that was stopped while still being prepared, so no text and no tool calls
 * exist.
 */
const INTERRUPTED: TurnResult = { text: '', toolCalls: [], route: 'default', stopReason: 'interrupted' };

/** The new text takes the place of the message and of all that followed it. What was attached is not sent again. */
export async function editAndResend(
  entry: ChatGroupEntry,
  { messageId, text }: { messageId: string; text: string },
  userKeyboardIntent: UserKeyboardIntentToken | undefined,
  transport: StreamTransport,
): Promise<{ ok: true; result: TurnResult } | Refusal> {
  const { loop, deps, turns } = entry;
  const { sink, abortSignal } = transport;
  const rows = loop.getHistory().getMessages();
  const index = rows.findIndex(({ meta }) => meta?.messageId === messageId);
  // An unknown id gives index -1, and rows[-1] is undefined, so the one check below covers it.
  const message = rows[index];
  if (!message) return refusal('message-not-found');
  const read = readPersona(message);
  if (!read.ok) return read;

  let turn;
  try {
    abortSignal.throwIfAborted();
    const persona = await lookupPersonaPrompt(deps.personaPromptStore, read.personaPromptId);
    if (!persona.ok) return persona;
    const expanded = await expandFileReferences(loop, text, 'user-keyboard', [], abortSignal);
    const projectRoot = loop.getSessionExecutionCwd();
    const prompt = await expandCustomCommand(expanded.input, { projectRoot });
    abortSignal.throwIfAborted();
    // When a custom command was expanded, the transcript shows what the user typed and the model
    // gets the longer prompt.
    const displayText = prompt === undefined ? expanded.displayText : text;
    turn = { input: prompt ?? expanded.input, displayText, rolePrompt: persona.rolePrompt, userKeyboardIntent };
  } catch (error) {
    // Once the signal is aborted, whatever was thrown counts as the stop; other errors go to the
    // caller.
    if (!abortSignal.aborted) throw error;
    sink({ kind: 'turn.completed' }); // the window waits for the end of what it began
    return { ok: true, result: INTERRUPTED };
  }
  const ready = definedFields(turn);
  return replaceFrom(entry, { index }, async () => ({ ok: true, result: await turns.runStreamTurn(transport, ready) }));
}
