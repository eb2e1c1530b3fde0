/*
 * Answers the memory panel's two requests: a summary of the notes in a scope, and the detail of
 * one note. Both check their input first, then join what the memory manager returns with the tail
 * of the usage log and with the conversations the notes came from. Each request builds its own
 * origin lookup, so titles are shared within an answer but not between answers. Failed system
 * calls come back as an error result, while other exceptions reach the caller.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { MemoryDetail, MemoryNoteSummary } from '../../../contract/types/memory.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { isValidMemoryId } from '../../memory/note-rules.ts';
import { getDefaultWorkspaceRoot } from '../../workspace/authorized-projects.ts';
import type { MemoryDomainContext } from './memory-context.ts';
import { NoteOrigins } from './note-origins.ts';
import { parseReadScope } from './read-scope.ts';
import { readUsageTail, type UsageTail } from './usage-tail.ts';

const log = createLogger('memory-panel');

const MAX_USES = 100;

/** The notes with what became of them, and one of them with its whole story. */
export function registerPanelHandlers(context: MemoryDomainContext): void {
  const { handle, memoryManager, sideChatMemoryManager, subAgentMemoryManager } = context;
  const { memory } = CHANNELS;
  const stores = [memoryManager, sideChatMemoryManager, subAgentMemoryManager].map(({ sessions }) => sessions);

  handle(memory.summariesGet, {}, async (_sender, options) => {
    const scope = parseReadScope(options);
    if (!scope.ok) return scope;
    return reading('summaries', async () => {
      const { notes, scopeCounts } = memoryManager.readMemoryPanelCatalog(scope.options, getDefaultWorkspaceRoot());
      // The flags of the tail are passed on with the answer, so the window can tell that the
      // counts may be too low.
      const { entries: uses, ...gaps } = await readUsageTail(memoryManager.getDir());
      const counts = countUses(uses);
      const origins = new NoteOrigins(stores);
      const entries = notes.flatMap(({ id, kind, origin, createdAt, updatedAt }): MemoryNoteSummary[] => {
        // A note without an id gets no entry, as its uses could not be matched; it is still in
        // notes.
        if (id === undefined) return [];
        const { useCount = 0, lastUsedAt } = counts.get(id.toLowerCase()) ?? {};
        const known = { id, kind, useCount, lastUsedAt, createdAt, updatedAt };
        return [definedFields({ ...known, origin: origins.recorded(origin) })];
      });
      return { ok: true, notes, entries, scopeCounts, ...gaps };
    });
  });

  handle(memory.detailGet, {}, async (_sender, id, options) => {
    if (!isValidMemoryId(id)) return { ok: false, error: 'invalid-input' };
    const scope = parseReadScope(options);
    if (!scope.ok) return scope;
    return reading('detail', async () => {
      // Ids are compared in lower case here, just as countUses does, so the list and the detail
      // agree on which uses belong to a note.
      const isIt = (other: string | undefined) => other?.toLowerCase() === id.toLowerCase();
      // Looked up within the scope, so a note outside it is answered as not found before its
      // history or uses are read.
      const note = memoryManager.listMemoryEntries(scope.options).find((entry) => isIt(entry.id));
      if (!note) return { ok: false, error: 'not-found' };
      const [history, tail] = await Promise.all([
        memoryManager.getMemoryHistory(id, scope.options),
        readUsageTail(memoryManager.getDir()),
      ]);
      const origins = new NoteOrigins(stores);
      const usage = usesOf(tail, (use) => isIt(use), origins);
      return { ok: true, history, usage, origin: origins.resolved(note.origin) };
    });
  });
}

/** Failures of the disk are told; anything else is a bug and stays one. */
async function reading<T>(step: string, read: () => Promise<T>): Promise<T | IpcFailure> {
  try {
    // The await keeps a rejected read inside this try; returning the bare promise would skip the
    // catch.
    return await read();
  } catch (error) {
    // Node sets syscall on the errors of failed system calls, which sets them apart from a
    // TypeError and the like.
    if (!(error instanceof Error && 'syscall' in error)) throw error;
    log.warn({ step, reason: errorMessageOf(error) }, 'The memory could not be read');
    return { ok: false, error: 'read-failed' };
  }
}

function countUses(uses: UsageTail['entries']): Map<string, { useCount: number; lastUsedAt: string }> {
  const counts = new Map<string, { useCount: number; lastUsedAt: string }>();
  for (const { memoryId, at } of uses) {
    const id = memoryId.toLowerCase();
    const { useCount, lastUsedAt } = counts.get(id) ?? { useCount: 0, lastUsedAt: at };
    // The latest time wins whatever the order of the records: uses at 10:00, 12:00 and 11:00 give
    // a count of 3 and 12:00 as the last use.
    const isLater = Date.parse(at) >= Date.parse(lastUsedAt);
    counts.set(id, { useCount: useCount + 1, lastUsedAt: isLater ? at : lastUsedAt });
  }
  return counts;
}

function usesOf(
  { entries, incomplete, limited }: UsageTail,
  isIt: (memoryId: string) => boolean,
  origins: NoteOrigins,
): MemoryDetail['usage'] {
  // Sorted newest first before the cut, so the oldest uses are the ones that fall away. With 101
  // uses, 100 are returned and limited is set, even if the log itself was read whole.
  const uses = entries.filter(({ memoryId }) => isIt(memoryId)).toSorted((a, b) => Date.parse(b.at) - Date.parse(a.at));
  return {
    entries: uses.slice(0, MAX_USES).map(({ at, via, sessionId, store, anchorMessageId }) => {
      // Looked up after the cut, so no conversation is opened for a use that is not returned.
      const title = origins.conversation({ sessionId, store })?.title;
      return definedFields({ at, via, sessionId, anchorMessageId, title });
    }),
    ...(incomplete && { incomplete }),
    ...((limited || uses.length > MAX_USES) && { limited: true }),
  };
}
