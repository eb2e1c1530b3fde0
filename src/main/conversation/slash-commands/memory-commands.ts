/*
 * Carries out the commands for saving a memory, listing memories and handling the session's goal.
 * Each reads or writes through an optional service of the loop and turns the outcome, failures of
 * a write included, into a text for the user.
 */
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SlashCommand } from './slash-command.ts';

const log = createLogger('conversation');

const TITLE_CHARS = 40;

export async function rememberCommand({ loop, args, anchorMessageId }: SlashCommand): Promise<string> {
  const content = args.trim();
  if (content === '') return t('be_conversationLoop.cmdRememberUsage');
  try {
    // The title is the first 40 characters with line breaks made into spaces, while the content is
    // kept whole: a note of 100 characters gets a title of 40.
    const saved = await loop.deps.memoryCaptureService?.captureExplicit({
      title: content.slice(0, TITLE_CHARS).replace(/[\r\n]/g, ' '),
      content,
      sessionId: loop.getSessionId(),
      anchorMessageId,
      ...loop.getSessionProjectContext(),
    });
    // A missing service, another status, a missing entry and an error all end in the same answer,
    // that nothing was saved.
    if (saved?.status === 'saved' && saved.entry) {
      return t('be_conversationLoop.cmdRememberSaved', { title: saved.entry.title });
    }
  } catch (error) {
    log.warn('explicit memory capture failed: %s', error);
  }
  return t('be_conversationLoop.cmdRememberNotSaved');
}

export function memoryCommand({ loop }: SlashCommand): string {
  // Notes that belong to no project are asked for only when the session is in the default project.
  const scope = { ...loop.getSessionProjectContext(), includeUnscoped: loop.sessionProjectIsDefault };
  const notes = loop.deps.memoryManager?.listMemoryEntries?.(scope) ?? [];
  if (notes.length === 0) return t('be_conversationLoop.cmdMemoryEmpty');
  return notes.map(({ title, filename }) => `- ${title} (${filename})`).join('\n');
}

export async function goalCommand({ loop, args }: SlashCommand): Promise<string> {
  const { sessionGoalStore: goals } = loop.deps;
  if (!goals) return t('be_conversationLoop.cmdGoalUnavailable');
  const text = args.trim();
  // Without text the command shows the goal and changes nothing.
  if (text === '') {
    const goal = goals.get(loop.getSessionId());
    if (!goal) return t('be_conversationLoop.cmdGoalUsage');
    const status = t(`be_conversationLoop.goalStatus.${goal.status}`);
    return t('be_conversationLoop.cmdGoalCurrent', {
      goal: goal.text,
      status,
      round: goal.round,
      ceiling: goal.ceiling,
    });
  }
  try {
    const goal = await goals.set(loop.getSessionId(), text);
    return t('be_conversationLoop.cmdGoalSet', { goal: goal.text, ceiling: goal.ceiling });
  } catch (error) {
    // The reason for a refusal is shown to the user, unlike in rememberCommand, which only logs
    // it.
    return t('be_conversationLoop.cmdGoalRejected', { error: errorMessageOf(error) });
  }
}
