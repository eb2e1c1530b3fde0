/*
 * Takes a conversation, the files or both back to the point before a user message. Everything that
 * can be refused from the message itself is checked first, then the files are restored, and the
 * rows are cut last. With 'both', a refused file restore therefore ends the request while the
 * conversation is still whole.
 */
import type { RewindMode } from '../../../contract/types/chat.ts';
import type { UserMessage } from '../../../shared/chat-message.ts';
import { type Refusal, refusal } from '../../conversation/chat-service/contracts.ts';
import type { ChatDomainContext } from './chat-context.ts';
import type { ChatGroupEntry } from './chat-groups.ts';
import { readPersona } from './persona-of-message.ts';

/**
 * The handler checks the mode that a window sends against this list, so a new mode has to be added
 * here to be accepted.
 */
export const REWIND_MODES: readonly RewindMode[] = ['conversation', 'code', 'both'];

type Rewound = { ok: true; text: string; personaPromptId?: string };

/** Goes back to before a message: the files, the conversation or both. The text of the message returns to the composer. */
export async function rewindTo(
  { auditLogger, restoreCodeCheckpoint }: Pick<ChatDomainContext, 'auditLogger' | 'restoreCodeCheckpoint'>,
  { loop, deps }: Pick<ChatGroupEntry, 'loop' | 'deps'>,
  messageId: string,
  mode: RewindMode,
): Promise<Rewound | Refusal> {
  const history = loop.getHistory();
  const rows = history.getMessages();
  const index = rows.findIndex(({ meta }) => meta?.messageId === messageId);
  const message = rows[index];
  if (!message) return refusal('message-not-found');
  if (message.role !== 'user') return refusal('not-a-user-message');
  // Restoring code alone returns no text to the composer, so a message with attachments is no
  // obstacle there; the other modes refuse it before any file is changed.
  const restored = mode === 'code' ? { ok: true as const, text: '' } : restorableUserText(message);
  if (!restored.ok) return restored;
  const persona = readPersona(message);
  if (!persona.ok) return persona;

  const sessionId = loop.getSessionId();
  if (mode !== 'conversation') {
    // Working directory and extra directories are both read when the restore calls this.
    const scope = () => ({
      cwd: loop.getSessionExecutionCwd(),
      extraAllowedDirectories: loop.getTurnAdditionalDirectories(),
    });
    const answer = restoreCodeCheckpoint
      ? await restoreCodeCheckpoint(sessionId, messageId, scope)
      : refusal('code-checkpoint-unavailable');
    const row = { timestamp: new Date().toISOString(), sessionId };
    if (!answer.ok) {
      // A refusal for message m1 in mode 'both' is logged as code_checkpoint_refused:m1:both.
      const input = `code_checkpoint_refused:${messageId}:${mode}`;
      auditLogger?.log({ ...row, type: 'warn', input, output: answer.error });
      return answer;
    }
    auditLogger?.log({ ...row, type: 'info', input: `code_checkpoint_restored:${messageId}:${mode}` });
    if (mode === 'code') return { ok: true, text: '' };
  }

  // In this order a failure leaves the conversation as it was.
  const { sessions } = deps.memoryManager;
  // The message itself goes as well: with index 3, rows 0 to 2 are kept.
  await sessions.saveSession(sessionId, rows.slice(0, index));
  history.truncate(index);
  // The discarded rows come from the list read at the start, as the history has been cut by now.
  await sessions.pruneCheckpointsDiscardedByRewind(sessionId, rows.slice(index));
  const { personaPromptId } = persona;
  return { ok: true, text: restored.text, ...(personaPromptId !== undefined && { personaPromptId }) };
}

/** What a composer can take back. It knows attachments as files and images, and a message holds neither of them. */
export function restorableUserText({ content, meta }: UserMessage): { ok: true; text: string } | Refusal {
  // Plain text is treated as a single text part, so both forms of content pass the same check.
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  const [own, ...attached] = parts;
  // Content without any part is refused here too, because own is then undefined.
  if (own?.type !== 'text' || attached.length > 0) return refusal('attachment-not-restorable');
  // The display text wins where there is one: after a custom command it holds what was typed,
  // while the part holds the expanded prompt.
  return { ok: true, text: typeof meta?.displayText === 'string' ? meta.displayText : own.text };
}
