/*
 * Answers requests for what lies behind a transcript: sub-agent runs, diffs, full tool results,
 * turn changes, shell tasks and open questions. Some handlers find the conversation through the
 * chat group of the window and compare the session id it sent with the current one; others look a
 * session up by the id alone. Payloads count as unknown and are narrowed here before a service
 * sees them. Several services are optional, and without them the answer is null, an empty list or
 * a refusal.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isValidToolUseId } from '../../../shared/tool-use-id.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import { latestTurnId } from '../../conversation/chat-service/latest-turn.ts';
import { createLogger } from '../../logging/logger.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { projectTranscriptMessage } from '../../sessions/transcript-display.ts';
import type { ChatDomainContext, QuestionAnswer } from './chat-context.ts';
import type { ChatGroupRegistry } from './chat-groups.ts';
import { openConversationOf } from './open-conversations.ts';
import { storeOfSession } from './session-stores.ts';
import { readSubAgentTranscript } from './sub-agent-transcript.ts';

const { chat, askUserQuestion } = CHANNELS;

const log = createLogger('chat');

/** Requests for the details behind a transcript, and the answers to what the agent asks. */
export function registerReadHandlers(context: ChatDomainContext, groups: ChatGroupRegistry): void {
  const { handle, writeDiffs, shellTasks, askUserQuestionGate: gate } = context;

  handle(chat.getSubAgentTranscript, {}, ({ contents }, request, groupId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    return readSubAgentTranscript(context.getSubAgentRunner, loop, request);
  });

  handle(chat.getWriteDiff, { refusal: null }, async (_sender, request) => {
    // A payload that is no record is read as an empty one, so both ids are undefined and the
    // answer is null.
    const { sessionId, toolUseId }: Record<string, unknown> = isRecord(request) ? request : {};
    // The non-null mark holds because isSafe is called only after the writeDiffs check in the next
    // line.
    const isSafe = (id: unknown): id is string => typeof id === 'string' && id !== '' && writeDiffs!.isSafeId(id);
    return writeDiffs && isSafe(sessionId) && isSafe(toolUseId) ? writeDiffs.read(sessionId, toolUseId) : null;
  });

  handle(chat.getVerbatimToolResult, {}, async (_sender, request) => {
    const { sessionId, toolUseId }: Record<string, unknown> = isRecord(request) ? request : {};
    if (!isSafeSessionId(sessionId) || !isValidToolUseId(toolUseId)) return null;
    // The window asks in the same way for every transcript that it shows, side chats and sub-agents among them.
    const loop = openConversationOf(sessionId)?.loop;
    // An open conversation is read through its loop, any other from the store of its session.
    const result = loop
      ? await loop.readToolResultForChunk(toolUseId)
      : storeOfSession(context, sessionId)?.loadToolResultArtifact(sessionId, toolUseId);
    // A result can exist and still be marked as unreadable; the window gets null for both cases.
    if (!result || ('artifactReadUnavailable' in result && result.artifactReadUnavailable)) return null;
    // The projection takes a transcript row, so the content is wrapped in one and only the
    // projected content is taken out again.
    const { content } = projectTranscriptMessage({ role: 'tool_result', toolUseId, content: result.content }, 0);
    return { content };
  });

  handle(chat.getTurnReview, {}, async ({ contents }, expectedSessionId, groupId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    const turnId = latestTurnId(loop.getHistory().getMessages());
    if (!loop.deps.reviewTurnChanges) return refusal('turn-review-unavailable');
    // A review fits only the latest turn of the session that the window shows, and only once that
    // turn has ended. A history without a turn id counts as stale too.
    if (expectedSessionId !== loop.getSessionId() || turnId === undefined || loop.hasActiveTurn()) {
      return refusal('turn-review-stale');
    }
    const cwd = loop.getSessionExecutionCwd();
    // The extra directories are read when the function is called, while cwd is fixed before the
    // review starts.
    const scope = () => ({ cwd, extraAllowedDirectories: loop.getTurnAdditionalDirectories() });
    try {
      // Without the await a rejection would leave this function past the catch.
      return await loop.deps.reviewTurnChanges(expectedSessionId, turnId, scope);
    } catch (error) {
      log.warn('the changes of a turn could not be reviewed: %s', errorMessageOf(error));
      return refusal('turn-review-failed');
    }
  });

  handle(chat.listShellTasks, {}, async ({ contents }, groupId, expectedSessionId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    // A list for a session that is no longer current is empty, whereas controlling a task of one
    // is refused below.
    return expectedSessionId === loop.getSessionId()
      ? ((await shellTasks?.listShellTasks(expectedSessionId)) ?? [])
      : [];
  });

  handle(chat.controlShellTask, {}, async ({ contents }, groupId, expectedSessionId, action, shellId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    if (expectedSessionId !== loop.getSessionId()) return refusal('session-mismatch');
    return controlShellTask(shellTasks, expectedSessionId, action, shellId);
  });

  handle(askUserQuestion.pending, {}, ({ contents }) => gate?.listPending(contents) ?? []);

  handle(askUserQuestion.respond, {}, (_sender, response) => {
    if (!gate) return refusal('ask-user-question gate not configured');
    const { requestId, answers, dismissed }: Record<string, unknown> = isRecord(response) ? response : {};
    if (typeof requestId !== 'string' || requestId === '') return refusal('invalid-request-id');
    // Answers that are no array are left out altogether, and only a literal true dismisses: the
    // string 'true' does not.
    const isAccepted = gate.resolve({
      requestId,
      ...(Array.isArray(answers) && { answers: answers.map(answerOf) }),
      dismissed: dismissed === true,
    });
    return isAccepted ? { ok: true } : refusal('invalid-answer');
  });
}

/**
 * Narrows the action and the id before the service gets them. An undefined shellId is allowed and
 * passed on; any other value that is no string is answered as an unknown shell.
 */
export async function controlShellTask(
  shellTasks: ChatDomainContext['shellTasks'],
  sessionId: string,
  action: unknown,
  shellId: unknown,
) {
  if (action !== 'background' && action !== 'stop') return refusal('invalid-action');
  if (shellId !== undefined && typeof shellId !== 'string') return refusal('shell-not-found');
  return shellTasks ? shellTasks.controlShellTask(sessionId, action, shellId) : refusal('shell-not-found');
}

/**
 * An entry that is no record becomes an empty answer instead of being dropped, so the later ones
 * keep their positions.
 */
function answerOf(value: unknown): QuestionAnswer {
  const { choice, choices, freeText }: Record<string, unknown> = isRecord(value) ? value : {};
  // ['a', '', 3] becomes ['a'], while [''] leaves nothing and the choices key is then omitted.
  const chosen = Array.isArray(choices)
    ? choices.filter((entry): entry is string => typeof entry === 'string' && entry !== '')
    : [];
  return {
    ...(typeof choice === 'string' && { choice }),
    ...(chosen.length > 0 && { choices: chosen }),
    ...(typeof freeText === 'string' && { freeText }),
  };
}
