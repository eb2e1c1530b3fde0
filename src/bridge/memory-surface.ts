/*
 * Maps the memory operations to their channels and filters the one event that comes back.
 * Functions that accept read options collect them as a rest tuple and pass them through given,
 * which drops an undefined one, so the handler sees a shorter argument list. The others send their
 * arguments unchanged.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { MemoryReadOptions } from '../contract/types/memory.ts';
import { isMemorySaveResultEvent, type MemorySaveResultEvent } from '../shared/memory-save-result.ts';
import type { Channels } from './channels.ts';

const { memory } = CHANNELS;

/**
 * A tuple with one optional element lets the options be spread into a call as either one argument
 * or none.
 */
type Options = [options?: MemoryReadOptions];

/** The notes that the agent keeps, the conversations that they come from, and the documents every prompt begins with. */
export const memorySurface = ({ invoke, subscribe }: Channels) => ({
  // Both memoryGetSummaries() and memoryGetSummaries(undefined) send an empty argument list.
  memoryGetSummaries: (...options: Options) => invoke(memory.summariesGet, ...given(options)),
  memoryGetDetail: (id: string, ...options: Options) => invoke(memory.detailGet, id, ...given(options)),
  memoryDeleteEntry: (filename: string, ...options: Options) =>
    invoke(memory.entriesDelete, filename, ...given(options)),
  memoryUndo: (undoToken: string) => invoke(memory.undo, undoToken),
  onMemorySaveResult: (handler: (event: MemorySaveResultEvent) => void) =>
    subscribe(memory.saveResult, (event: unknown) => {
      // A malformed event is dropped silently; a valid one is handed on whole, with any further
      // fields it has.
      if (isMemorySaveResultEvent(event)) handler(event);
    }),
  // With options, a search for x sends two arguments, the query and the options; without them it
  // sends the query alone.
  memorySearchEntries: (query: string, ...options: Options) => invoke(memory.entriesSearch, query, ...given(options)),
  memoryListSessions: (...options: Options) => invoke(memory.sessionsList, ...given(options)),
  memorySearchSessions: (query: string, ...options: Options) => invoke(memory.sessionsSearch, query, ...given(options)),
  memoryGetIndex: (...options: Options) => invoke(memory.indexGet, ...given(options)),
  // Nothing is compared here: the text the caller last saw travels with the new one. Both are
  // strings, so their order matters.
  memoryUpdateIndexIfUnchanged: (expected: string, next: string) =>
    invoke(memory.indexUpdateIfUnchanged, expected, next),
  memoryUpdateIndexSections: (sections: { urgentMemory: string; references: string }) =>
    invoke(memory.indexSectionsUpdate, sections),
  memoryGetAgentsMd: () => invoke(memory.agentsMdGet),
  memoryUpdateAgentsMd: (content: string) => invoke(memory.agentsMdUpdate, content),
  memoryGetUserPrefs: () => invoke(memory.userPrefsGet),
  memoryUpdateUserPrefs: (content: string) => invoke(memory.userPrefsUpdate, content),
  memoryRefreshUserPrefs: () => invoke(memory.userPrefsRefresh),
  memoryRefreshLongTerm: () => invoke(memory.longTermRefresh),
});

/** A handler tells no options from empty ones by how many arguments it got. */
const given = ([options]: Options): Options => (options === undefined ? [] : [options]);
