import type { ChatGroupEntry } from './chat-groups.ts';

/**
 * Sends something again in place of all that stands from a row on. When it does not become part of the conversation, or
 * when its failure must not cost anything, the history is put back as it was.
 */
export async function replaceFrom<T>(
  { loop, deps }: ChatGroupEntry,
  { index, restoreOnFailure = false }: { index: number; restoreOnFailure?: boolean | undefined },
  run: () => Promise<T>,
): Promise<T> {
  const history = loop.getHistory();
  const [before, sessionId, epoch] = [history.getMessages(), loop.getSessionId(), loop.getSessionEpoch()];
  const isUntouched = () => history.length === index && history.getMessages().at(-1) === before[index - 1];
  history.truncate(index);
  try {
    return await run();
  } catch (error) {
    if (restoreOnFailure && loop.getSessionEpoch() === epoch && !isUntouched()) {
      history.restore(before);
      await deps.memoryManager.sessions.saveSession(sessionId, before); // the failed turn has been saved
    }
    throw error;
  } finally {
    if (loop.getSessionEpoch() === epoch && isUntouched()) history.restore(before); // it was stopped, refused, or a command
  }
}
