/*
 * Clears what a child leaves behind once its task has reached a terminal state: its shells, the
 * directives from its parent and its agent mailbox. The three clean-ups run side by side, and a
 * failure in one is logged without stopping the others or reaching the caller.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SubAgentState } from './sub-agent-state.ts';
import { isTerminalTaskState } from './task-states.ts';

const log = createLogger('sub-agents');

/** Nothing of a child that has ended runs on, and nothing waits for it. */
export async function cleanupTerminalChildSession(
  { deps }: SubAgentState,
  childSessionId: string,
  taskState: string | undefined,
): Promise<void> {
  // With any other state, or none, everything stays in place.
  if (!isTerminalTaskState(taskState)) return;
  // Awaiting inside the `try` catches a throw as well as a rejected promise, so the `Promise.all`
  // below does not reject.
  const attempt = async (failure: string, work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      log.warn(`${failure} failed for %s: %s`, childSessionId, errorMessageOf(error));
    }
  };
  await Promise.all([
    attempt('sub-agent terminal shell cleanup', async () => {
      const cleanup = await deps.parentDeps.workloadBroker?.cleanupSession(childSessionId);
      if (cleanup?.state === 'cleanup-unproven') {
        log.warn('sub-agent terminal shell cleanup unproven for %s', childSessionId);
      }
    }),
    attempt('sub-agent terminal parent directive cleanup', () =>
      deps.parentDirectiveMailbox?.discardForChild(childSessionId),
    ),
    attempt('sub-agent terminal agent mailbox cleanup', async () => {
      const cleanup = await deps.agentMessageBus?.cleanupTerminalRecipientMailbox(childSessionId);
      // A refusal comes back as a value; it is thrown so that `attempt` logs it like any other
      // failure.
      if (cleanup?.ok === false) throw new Error('the mailbox was not cleared');
    }),
  ]);
}
