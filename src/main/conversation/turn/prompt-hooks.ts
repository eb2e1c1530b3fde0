/*
 * Asks the script hook manager whether a prompt may enter the conversation, and turns a failed
 * dispatch into a denial instead of letting it throw.
 */
import { createLogger } from '../../logging/logger.ts';
import type { TurnRunOptions } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

const log = createLogger('conversation');

/** Whoever guards the prompts of this host may refuse one. If they cannot be asked, nothing passes. */
export async function askPromptHooks(
  { deps }: ConversationLoop,
  sessionId: string,
  inputText: string,
  { inputOrigin }: TurnRunOptions,
): Promise<{ decision: 'allow' | 'deny'; reason?: string }> {
  // Having no manager is not the same as having one that fails: here there is nobody to ask, so
  // the prompt passes.
  if (!deps.scriptHookManager) return { decision: 'allow', reason: 'no script hook manager' };
  try {
    const payload = { inputText, ...(inputOrigin && { inputOrigin }), route: 'general' };
    // The `await` must stay inside the `try`, or a rejected promise would slip past the denial
    // below.
    const { decision, reason } = await deps.scriptHookManager.runUserPromptSubmit(sessionId, 'unknown', payload);
    return { decision, reason };
  } catch (error) {
    const text = error instanceof Error ? error.message : String(error);
    log.warn('UserPromptSubmit dispatch threw — failing closed (deny): %s', text);
    return { decision: 'deny', reason: `UserPromptSubmit dispatch error (fail-closed → deny): ${text}` };
  }
}
