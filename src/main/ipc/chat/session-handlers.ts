/*
 * Registers the requests that list, open, change and delete conversations. Those about one chat
 * resolve its entry from the group id and the window, while those about a stored conversation find
 * its store by the session id. Starting, resuming and compacting run as tracked mutations, which
 * yield null when the chat is busy, and then nothing has run. Input is checked before anything is
 * changed, and expected failures come back as refusals.
 */
import { CHANNELS } from '../../../contract/app-contract.ts';
import { t } from '../../../i18n/runtime.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { listChatSessions } from '../../conversation/chat-service/chat-sessions.ts';
import { refusal } from '../../conversation/chat-service/contracts.ts';
import {
  loadLiveSessionForDisplay,
  loadSessionMessagesForDisplay,
  shownMessages,
} from '../../conversation/chat-service/session-display.ts';
import { listCustomCommands } from '../../conversation/slash-commands/custom-commands.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import { appWindowOf, type ChatDomainContext, type WindowContents } from './chat-context.ts';
import type { ChatGroupRegistry } from './chat-groups.ts';
import { resumeHereNextTime } from './fork.ts';
import { openConversationOf } from './open-conversations.ts';
import { parseProjectScopeOptions } from './project-scope-options.ts';
import { storeOfSession } from './session-stores.ts';
import { BUSY } from './stream-turns.ts';

const { chat } = CHANNELS;
/**
 * Passed by the handlers that start, resume or compact a conversation in a chat. Those that just
 * read from the chat resolve it without this.
 */
const ACTS = { takesOver: true };

/** Requests about conversations as a whole: which there are, and which one a chat is in. */
export function registerSessionHandlers(context: ChatDomainContext, groups: ChatGroupRegistry): void {
  const { handle, memoryManager } = context;

  handle(chat.sessions, {}, (_sender, query) => listChatSessions(context, query));
  handle(chat.mainActiveState, {}, () => memoryManager.sessions.loadMainActiveSessionState());
  handle(chat.getHistory, {}, ({ contents }, groupId) => {
    const { loop, runningTurn } = groups.resolveChatGroup(groupId, contents);
    // The loop of this chat takes the place of the one in the context, so that the history shown
    // is that of the chat that asked.
    const history = loadLiveSessionForDisplay({ ...context, conversationLoop: loop });
    return runningTurn.current ? { ...history, runningTurn: runningTurn.current } : history;
  });
  handle(chat.sessionHistory, {}, (_sender, sessionId) => {
    // For an unsafe id, or one that no store knows, the context goes on unchanged and the display
    // function settles the answer.
    const sessions = isSafeSessionId(sessionId) ? storeOfSession(context, sessionId) : undefined;
    return loadSessionMessagesForDisplay({ ...context, ...(sessions && { memoryManager: { sessions } }) }, sessionId);
  });
  handle(chat.listCustomCommands, {}, async ({ contents }, groupId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    return { commands: await listCustomCommands({ projectRoot: loop.getSessionExecutionCwd() }) };
  });

  handle(chat.new, {}, async ({ contents }, options, groupId) => {
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    const scope = parseProjectScopeOptions(options);
    if (!scope.ok) return scope;
    const { projectRoot, projectName, includeUnscoped } = scope.options;
    // Without a root the name and the default flag are dropped too: a lone `projectName` gives an
    // empty project.
    const project = projectRoot === undefined ? {} : { projectRoot, projectName, isDefault: includeUnscoped === true };
    // Both steps form one mutation, so the chat counts as occupied until the new conversation is
    // also the one to resume next time.
    const change = entry.turns.trackSessionMutation(async () => {
      await entry.loop.newConversation('main', project);
      await resumeHereNextTime(entry, 'new');
    });
    if (!change) return BUSY;
    await change;
    return { ok: true };
  });

  handle(chat.sessionResume, {}, async ({ contents }, sessionId, groupId) => {
    const entry = groups.resolveChatGroup(groupId, contents, ACTS);
    if (!isSafeSessionId(sessionId)) return refusal('invalid-session-id');
    // Answered before a mutation is asked for, so resuming the session that is already open
    // succeeds even while its turn runs.
    if (entry.loop.getSessionId() === sessionId) return { ok: true };
    const resume = entry.turns.trackSessionMutation(async () => {
      const { ok } = await entry.loop.resumeSession(sessionId);
      // A resume that failed must not become what the chat opens next time.
      if (ok) await resumeHereNextTime(entry, 'resume');
      return ok;
    });
    if (!resume) return BUSY;
    if (await resume) return { ok: true };
    // The resume may have failed because another chat holds the session. Naming that chat lets the
    // window tell this case from a session that does not exist.
    const holderChatGroupId = groups.holderIn(sessionId, contents);
    return holderChatGroupId === undefined
      ? refusal('session-not-found')
      : { ok: false, error: 'session-open-elsewhere', holderChatGroupId };
  });

  handle(chat.groupRelease, {}, async ({ contents }, groupId) => {
    await groups.release(groupId, contents);
    return { ok: true };
  });

  handle(chat.compact, {}, async ({ contents }, groupId, focus) => {
    const { loop, turns, buildGroupSink } = groups.resolveChatGroup(groupId, contents, ACTS);
    if (focus !== undefined && typeof focus !== 'string') return refusal('invalid-input');
    // Built without a stream id, since a compaction by hand belongs to no turn;
    // `RunningTurnRecorder` passes over frames that lack one.
    const sink = buildGroupSink();
    // A focus of blanks is left out altogether, while any other is passed on untrimmed.
    const compaction = turns.trackSessionMutation(() =>
      loop.manualCompact({
        ...(focus?.trim() && { focus }),
        onCompactStarted: (report) => sink({ kind: 'compaction.started', ...report }),
        onCompactOccurred: ({ summary, truncatedDir, ...report }) =>
          sink({
            kind: 'compaction.completed',
            ...report,
            ownerDetail: { ...(summary && { summary }), ...(truncatedDir && { truncatedDir }) },
          }),
      }),
    );
    // The result is spread last, so an `ok` of its own would replace the `true` before it.
    return compaction ? { ok: true, ...(await compaction) } : BUSY;
  });

  handle(chat.enterCheckpointView, {}, ({ contents }, request, groupId) => {
    const { loop } = groups.resolveChatGroup(groupId, contents);
    // Just the session that the chat is in can be looked at, so a request from a window that lags
    // behind is refused.
    if (!isRecord(request) || request.sessionId !== loop.getSessionId()) return refusal('session-mismatch');
    const { sessions } = memoryManager;
    const { checkpoints = [] } = sessions.loadSessionMetadata(request.sessionId) ?? {};
    const checkpoint = checkpoints.find(({ compactNum }) => compactNum === request.compactNum);
    if (!checkpoint) return refusal('checkpoint-not-found');
    const { compactNum = 0, messageCountAtTrigger: count } = checkpoint;
    const snapshot = sessions.loadCheckpointSnapshot(request.sessionId, compactNum);
    // The snapshot is cut to the messages there were at the trigger: of 42 rows with a count of
    // 40, the first 40 are kept. If the snapshot is gone, the index is still answered, without
    // messages.
    return { messageIndexAtCreation: count, ...(snapshot && { messages: shownMessages(snapshot.slice(0, count)) }) };
  });
  // What the window shows of a checkpoint is its own affair: the chat itself never left the present.
  handle(chat.exitCheckpointView, {}, () => ({ ok: true }));

  handle(chat.sessionUpdate, {}, async (_sender, change) => {
    if (!isRecord(change) || !isSafeSessionId(change.sessionId)) return refusal('invalid-session-id');
    const { sessionId, title, archived, unread } = change;
    // An absent field means "leave as it is", which differs from `false`. A change that names none
    // of the three is refused instead of writing nothing.
    if (title === undefined && archived === undefined && unread === undefined) return refusal('no-fields');
    if (title !== undefined && typeof title !== 'string') return refusal('invalid-title');
    if (title?.trim() === '') return refusal('empty-title');
    if (archived !== undefined && typeof archived !== 'boolean') return refusal('invalid-archived');
    if (unread !== undefined && typeof unread !== 'boolean') return refusal('invalid-unread');
    const store = storeOfSession(context, sessionId);
    if (!store) return refusal('session-not-found');
    const now = new Date().toISOString();
    // Flags are stored as times: `archived: true` writes the present moment, `archived: false`
    // writes null, and no `archived` leaves the column alone. The title is trimmed, so " Plan "
    // becomes "Plan".
    await store.updateSessionRowFields(sessionId, {
      ...(title !== undefined && { title: title.trim() }),
      ...(archived !== undefined && { archivedAt: archived ? now : null }),
      ...(unread !== undefined && { unreadSince: unread ? now : null }),
    });
    return { ok: true };
  });

  handle(chat.sessionDelete, {}, async ({ contents }, request) => {
    if (!isRecord(request) || !isSafeSessionId(request.sessionId)) return refusal('invalid-session-id');
    const { sessionId } = request;
    // Looked up before the question, so that nobody has to confirm the deletion of a session that
    // is not there.
    const store = storeOfSession(context, sessionId);
    if (!store) return refusal('session-not-found');
    const title = store.getSessionListEntry(sessionId)?.title ?? '';
    if (!(await confirmsDeletion(context, contents, title))) return { ok: false, error: 'canceled', canceled: true };
    // Looked up after the dialog, as the conversation may have been opened or left while the
    // question stood. An open one is abandoned first, or a chat would go on in a session whose
    // data is gone.
    const open = openConversationOf(sessionId);
    await open?.abandonSession();
    await store.deleteSession(sessionId);
    return { ok: true, wasLoaded: open !== undefined };
  });
}

/** A click on the wrong row must not cost a conversation: there is no way back. */
async function confirmsDeletion(context: ChatDomainContext, contents: WindowContents, title: string): Promise<boolean> {
  const answer = await appWindowOf(context, contents)?.dialogs.showMessage({
    title: t('be_chatDomain.deleteTitle', { title }),
    detail: t('be_chatDomain.deleteDetail'),
    buttons: [t('be_chatDomain.deleteCancel'), t('be_chatDomain.deleteConfirm')],
    cancelButton: 0,
  });
  // Button 1 is the one that confirms. Without a window the answer is undefined, which counts as a
  // no.
  return answer?.button === 1;
}
