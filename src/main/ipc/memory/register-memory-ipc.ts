/*
 * Registers the requests by which windows search, delete, restore and edit the memory, list its
 * conversations and have parts of it refreshed. A request passes through small wrappers: one turns
 * its options into a scope or refuses them, another turns a failed change into an error result,
 * and a third does so for refreshes with a more telling code. Text from the window is checked for
 * type and length before it reaches the memory manager. The panel's own handlers are registered
 * from here too.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure, IpcResult } from '../../../contract/ipc-result.ts';
import type { MemorySession } from '../../../contract/types/memory.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import type { MemoryReadScope } from '../../memory/contracts.ts';
import { rankMemories } from '../../memory/selection.ts';
import type { MemoryDomainContext } from './memory-context.ts';
import { registerPanelHandlers } from './panel-handlers.ts';
import { parseReadScope } from './read-scope.ts';

const log = createLogger('memory-panel');

const MAX_SESSIONS = 50;
const MAX_QUERY_CHARS = 1_000;
const MAX_DOCUMENT_CHARS = 1024 * 1024;

const refuse = (error: string): IpcFailure => ({ ok: false, error });
/**
 * Length counts UTF-16 units, not bytes: 1,048,576 of them still pass, and the file can be larger
 * on disk. The empty string passes, so a document can be emptied.
 */
const isDocument = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_DOCUMENT_CHARS;
const isQuery = (value: unknown): value is string => typeof value === 'string' && value.length <= MAX_QUERY_CHARS;

/** What the windows show of the memory, and what the user changes in it. */
export function registerMemoryIpc(context: MemoryDomainContext): void {
  const { handle, memoryManager, memorySaveNotices, preferenceRefreshService, memoryConsolidationService } = context;
  const { memory } = CHANNELS;
  const { sessions } = memoryManager;
  registerPanelHandlers(context);

  // Notes

  handle(memory.entriesSearch, {}, (_sender, query, options) =>
    within(options, (scope) => {
      if (!isQuery(query)) return refuse('invalid-input');
      // The ranking returns each entry wrapped; only the entry itself goes to the window.
      const notes = rankMemories(memoryManager.listMemoryEntries(scope), query).map(({ entry }) => entry);
      return { ok: true, notes };
    }),
  );
  handle(memory.entriesDelete, {}, (_sender, filename, options) =>
    within(options, (scope) =>
      changing(async () => {
        const { entry, priorContent } = await memoryManager.deleteMemory(filename, scope, 'user');
        const { sessionId, messageId: anchorMessageId } = entry?.origin ?? {};
        // A note without a recorded session gives no target, but the deletion is still announced.
        // The anchor is added only when the message is known too.
        const target = sessionId === undefined ? undefined : { sessionId, ...(anchorMessageId && { anchorMessageId }) };
        // Runs after the deletion has succeeded, as it needs the removed entry and its prior
        // content. There may be no token, and then the answer has none.
        const undoToken = memorySaveNotices.deleted(target, entry, priorContent);
        return { ok: true, ...(undoToken && { undoToken }) };
      }),
    ),
  );
  handle(memory.undo, {}, (_sender, undoToken) => changing(() => memorySaveNotices.undo(undoToken)));

  // Conversations

  handle(memory.sessionsList, {}, (_sender, options) =>
    within(options, (scope) => {
      const rows = sessions.listSessionsPage(conversationsOf(scope));
      const found = rows.map(({ id, title, modifiedAt, preview }): MemorySession => ({
        sessionId: id,
        title,
        timestamp: modifiedAt.toISOString(),
        matchedMessage: preview,
      }));
      return { ok: true, sessions: found };
    }),
  );
  handle(memory.sessionsSearch, {}, (_sender, query, options) =>
    within(options, (scope) => {
      if (!isQuery(query)) return refuse('invalid-input');
      const found = sessions.searchSessions(query, conversationsOf(scope));
      // Takes sessionKind out of each hit, so the window does not receive it.
      return { ok: true, sessions: found.map(({ sessionKind: _kind, ...session }) => session) };
    }),
  );

  // Documents

  handle(memory.indexGet, {}, () => memoryManager.memoryIndex);
  handle(memory.indexUpdateIfUnchanged, {}, (_sender, expected, next) =>
    changing(async () => {
      if (!isDocument(expected) || !isDocument(next)) return refuse('invalid-content');
      // The window sends the text it started from along with the new one. A false result means
      // that nothing was replaced, and the window hears changed, which is not the same as a failed
      // write.
      return (await memoryManager.updateMemoryIndexIfUnchanged(expected, next)) ? { ok: true } : refuse('changed');
    }),
  );
  handle(memory.indexSectionsUpdate, {}, (_sender, sections) =>
    changing(async () => {
      // Taken apart inside the wrapper, so that a request without sections ends as write-failed
      // and not as a rejected call.
      const { urgentMemory, references } = sections;
      // Both sections must pass before either is written.
      if (!isDocument(urgentMemory) || !isDocument(references)) return refuse('invalid-content');
      await memoryManager.addToMemoryIndexSections({ urgentMemory, references });
      return { ok: true };
    }),
  );
  // Shared by the two documents that are replaced whole and without a comparison: the last write
  // wins.
  const write = (text: unknown, update: (text: string) => Promise<void>): Promise<IpcResult> =>
    changing(async () => {
      if (!isDocument(text)) return refuse('invalid-content');
      await update(text);
      return { ok: true };
    });
  handle(memory.agentsMdGet, {}, () => memoryManager.getAgentsMd());
  handle(memory.agentsMdUpdate, {}, (_sender, text) => write(text, memoryManager.updateAgentsMd));
  handle(memory.userPrefsGet, {}, () => memoryManager.getUserPreferences());
  handle(memory.userPrefsUpdate, {}, (_sender, text) => write(text, memoryManager.updateUserPreferences));

  // What a model writes from the rest

  handle(memory.userPrefsRefresh, {}, () =>
    asking(async () => ({ ok: true, ...(await preferenceRefreshService.refresh({ reason: 'user' })) })),
  );
  handle(memory.longTermRefresh, {}, () =>
    asking(async () => {
      // Read when the refresh is asked for and inside the wrapper, so a failure to find the
      // project is reported like one of the refresh.
      const project = context.conversationLoop.getSessionProjectContext();
      return { ok: true, ...(await memoryConsolidationService.refresh({ reason: 'user', project })) };
    }),
  );
}

/**
 * The answer may be a promise, which is handed on without waiting. Errors thrown in it are not
 * caught here, which is why changes are wrapped in changing as well.
 */
function within<T>(options: unknown, answer: (scope: MemoryReadScope) => T): T | IpcFailure {
  const scope = parseReadScope(options);
  return scope.ok ? answer(scope.options) : scope;
}

/**
 * Only main conversations, at most 50. The flag for unscoped ones is sent only along with a
 * project; without a project neither key is present.
 */
const conversationsOf = ({ projectRoot, includeUnscoped }: MemoryReadScope) => ({
  kind: 'main' as const,
  limit: MAX_SESSIONS,
  ...(projectRoot !== undefined && { projectRoot, includeUnscoped }),
});

async function changing<T>(change: () => Promise<T>): Promise<T | IpcFailure> {
  try {
    // Awaited here, or a rejection would pass the catch by.
    return await change();
  } catch (error) {
    log.warn('the memory could not be changed: %s', errorMessageOf(error));
    return { ok: false, error: 'write-failed', message: errorMessageOf(error) };
  }
}

/** The user asked for it and is told why it did not work. */
async function asking<T>(ask: () => Promise<T>): Promise<T | IpcFailure> {
  try {
    return await ask();
  } catch (error) {
    // A CodedError keeps its own code, so the window can tell the causes apart; other errors share
    // one general code.
    const code = error instanceof CodedError ? error.code : 'memory-refresh-failed';
    log.warn('the memory could not be refreshed: %s', errorMessageOf(error));
    return { ok: false, error: code, message: errorMessageOf(error) };
  }
}
