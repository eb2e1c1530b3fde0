import { MAIN_CHAT_GROUP_ID } from '../../../contract/app-contract.ts';
import { isUserKeyboardOrigin } from '../../../shared/chat-origin.ts';
import type { TurnEventSink, TurnInputOrigin } from '../../../shared/turn-event.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ChatServiceContext } from './contracts.ts';

const log = createLogger('chat-service');

/**
 * After a turn: the conversation keeps its project, in whatever pane it is held. The next start opens the one that the
 * main chat was in, or a fresh one if the user wanted that.
 */
export async function markMainSessionActivity(
  { conversationLoop: loop, memoryManager, chatGroupId = MAIN_CHAT_GROUP_ID }: ChatServiceContext,
  input: string,
  inputOrigin: TurnInputOrigin,
): Promise<void> {
  if (loop.getSessionKind() !== 'main') return;
  const isMainChat = chatGroupId === MAIN_CHAT_GROUP_ID;
  const { sessions } = memoryManager;
  const sessionId = loop.getSessionId();
  try {
    if (loop.getHistory().length === 0) {
      if (isMainChat && input.trim() === '/new' && isUserKeyboardOrigin(inputOrigin))
        await sessions.markMainActiveFresh();
      return;
    }
    const project = loop.getSessionProjectContext();
    if (!loop.getSessionProjectIsDefault() && Object.keys(project).length > 0) {
      await sessions.updateSessionMetadata(sessionId, (metadata) => ({ ...metadata, sessionKind: 'main', ...project }));
    }
    if (isMainChat) await sessions.markMainActiveResume(sessionId);
  } catch (error) {
    log.warn('the main session could not be marked: %s', error); // the turn itself has been answered
  }
}

/** A program that dies in the middle of a first answer comes back to it: the turn is marked as soon as it asks its model. */
export function markingMainSession(
  deps: ChatServiceContext,
  input: string,
  inputOrigin: TurnInputOrigin,
  sink: TurnEventSink,
): TurnEventSink {
  let isMarked = false;
  return (event) => {
    if (event.kind === 'loop.decision' && !isMarked) {
      isMarked = true;
      void markMainSessionActivity(deps, input, inputOrigin);
    }
    sink(event);
  };
}
