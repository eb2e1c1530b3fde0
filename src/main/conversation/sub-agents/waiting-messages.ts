import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SubAgentState } from './sub-agent-state.ts';

const log = createLogger('sub-agents');

export interface WaitingMessages {
  guidance: string;
  /** Names the other agents that speak in it. */
  approvalReasonPrefix?: string;
  acknowledge: () => void;
}

/** What its parent and the other children wrote to a child while it did not run. */
export async function waitingFor(
  { deps }: SubAgentState,
  childSessionId: string,
  originSessionId: string,
): Promise<WaitingMessages | undefined> {
  const { parentDirectiveMailbox: directives, agentMessageBus: bus } = deps;
  const [told = [], sent = []] = await Promise.all([
    attempt(() => directives?.peek(childSessionId, originSessionId)),
    attempt(() => bus?.peekRecipientMailbox(childSessionId)),
  ]);
  if (told.length + sent.length === 0) return undefined;
  const labels = [...new Set(sent.map(({ approvalLabel }) => approvalLabel))];
  return {
    guidance: [...told.map(({ text }) => text), ...sent.map(({ formattedText }) => formattedText)].join('\n\n'),
    ...(labels.length > 0 && { approvalReasonPrefix: labels.join(', ') }),
    acknowledge() {
      const ids = told.map(({ id }) => id);
      if (ids.length > 0) void attempt(() => directives?.acknowledge(childSessionId, ids));
      if (sent.length > 0) void attempt(() => bus?.acknowledgeRecipientMailbox(childSessionId, sent));
    },
  };
}

/** What cannot be read or removed now is there the next time. */
async function attempt<T>(work: () => Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    log.warn('messages for a sub-agent: %s', errorMessageOf(error));
    return undefined;
  }
}
