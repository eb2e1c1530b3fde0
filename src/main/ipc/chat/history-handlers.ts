/*
 * Registers the handlers that cut, copy or answer again a conversation. They check the untyped
 * payload, resolve the chat group of the window and hand the work to that group, whose turns
 * object gives nothing back when it can't take the work now; the window then gets BUSY. Branching
 * and continuing share the grants: the first issues one, and the second spends it in place of a
 * keyboard proof from the window.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import {
  BRANCH_CONTINUATION_REFUSED,
  mintUserKeyboardIntent,
  USER_KEYBOARD_REQUIRED,
} from '../../../shared/chat-origin.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { BranchGrants } from './branch-grants.ts';
import type { ChatDomainContext } from './chat-context.ts';
import type { ChatGroupRegistry } from './chat-groups.ts';
import { continueFromLastUserTurn } from './continue-turn.ts';
import { editAndResend } from './edit-and-resend.ts';
import { forkConversation } from './fork.ts';
import { REWIND_MODES, rewindTo } from './rewind.ts';
import { BUSY } from './stream-turns.ts';

const { chat } = CHANNELS;

const isMessageId = (value: unknown): value is string => typeof value === 'string' && value !== '';
/**
 * Passed by the handlers that change a conversation; those that only look something up resolve the
 * group without it.
 */
const ACTS = { takesOver: true };
/**
 * Used in place of the window's own proof once a branch grant has been spent.
 */
const KEYBOARD = { inputOrigin: 'user-keyboard', userActivation: true };

/** Requests that change what a conversation holds. */
export function registerHistoryHandlers(context: ChatDomainContext, groups: ChatGroupRegistry): void {
  const { handle } = context;
  // One instance for both handlers, since a grant issued by one instance has to be spent on the
  // same one.
  const grants = new BranchGrants();

  handle(chat.editResend, { intent: 'last' }, async ({ contents }, messageId, text, groupId, proof) => {
    // The intent may be undefined here and is passed on as it is, whereas the two handlers that
    // continue a turn refuse without one.
    const intent = mintUserKeyboardIntent(proof);
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    if (!isMessageId(messageId)) return refusal('invalid-message-id');
    if (typeof text !== 'string' || text.trim() === '') return refusal('empty-text');
    const turn = entry.turns.tryStreamTurn((transport) => editAndResend(entry, { messageId, text }, intent, transport));
    return turn ?? BUSY;
  });

  handle(chat.rewindTo, {}, async ({ contents }, messageId, groupId, mode = 'conversation') => {
    // A mode left out is 'conversation'. A wrong one is refused before the group is resolved.
    if (!REWIND_MODES.includes(mode)) return refusal('invalid-rewind-mode');
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    if (!isMessageId(messageId)) return refusal('invalid-message-id');
    return entry.turns.trackSessionMutation(() => rewindTo(context, entry, messageId, mode)) ?? BUSY;
  });

  handle(chat.fork, {}, async ({ contents }, messageId, groupId) => {
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    // Whatever is not a non-empty string becomes '', which forkConversation takes as the whole
    // conversation.
    const upTo = isMessageId(messageId) ? messageId : '';
    const fork = entry.turns.trackSessionMutation(() => forkConversation(entry, upTo));
    // The null id gives the busy answer the same shape as a failed fork.
    return fork ?? { ...BUSY, sessionId: null };
  });

  handle(chat.branchFromCheckpoint, { intent: 'payload' }, async ({ contents }, request, groupId) => {
    const { loop, turns } = groups.resolveChatGroup(groupId, contents, ACTS);
    // The window names the session it shows. When the group has moved on to another, the
    // checkpoint number would be looked up in the wrong conversation.
    if (request.sessionId !== loop.getSessionId()) return refusal('session-mismatch');
    if (!Number.isSafeInteger(request.compactNum)) return refusal('checkpoint-not-found');
    const branch = turns.trackSessionMutation(() => loop.branchFromCheckpoint(request.compactNum));
    // The promise itself is tested before it is awaited: none at all means that the branch was not
    // started.
    if (!branch) return BUSY;
    const { newSessionId, lastMessageRole, shouldAutoContinue } = await branch;
    // The grant is tied to this page and the new session, and is issued only when the branch is to
    // go on by itself.
    const branchContinuation = shouldAutoContinue ? grants.issue(contents, newSessionId) : undefined;
    return {
      newSessionId,
      lastMessageRole: lastMessageRole ?? '',
      shouldAutoContinue,
      ...(branchContinuation !== undefined && { branchContinuation }),
    };
  });

  handle(chat.continueLastUser, {}, async ({ contents }, request, groupId) => {
    if (!isRecord(request) || !isSafeSessionId(request.sessionId)) return refusal('invalid-session-id');
    const { sessionId } = request;
    const isBranch = 'branchContinuation' in request;
    // The presence of the key decides, not its value: a request that carries it must pass the
    // grant check, and a failed one is refused without trying its intent instead.
    if (isBranch && !grants.spend(request.branchContinuation, contents, sessionId)) return BRANCH_CONTINUATION_REFUSED;
    const userKeyboardIntent = mintUserKeyboardIntent(isBranch ? KEYBOARD : request.intent);
    if (!userKeyboardIntent) return USER_KEYBOARD_REQUIRED;
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    return continueFromLastUserTurn(entry, { requireTerminalUser: true, userKeyboardIntent }, sessionId);
  });

  // The effort is a setting of the model, which the user has changed before they ask for another answer.
  handle(chat.retryEffort, { intent: 'last' }, async ({ contents }, request, groupId, proof) => {
    const sessionId = isRecord(request) ? request['sessionId'] : undefined;
    // The session id may be left out here, unlike in the handler above, but a given one must have
    // a valid form.
    if (sessionId !== undefined && !isSafeSessionId(sessionId)) return refusal('invalid-session-id');
    const userKeyboardIntent = mintUserKeyboardIntent(proof);
    if (!userKeyboardIntent) return USER_KEYBOARD_REQUIRED;
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    return continueFromLastUserTurn(entry, { restoreOnFailure: true, userKeyboardIntent }, sessionId);
  });
}
