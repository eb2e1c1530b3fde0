/*
 * Loads and saves the fixed documents of the memory through one table, `ACCESS`, that holds a
 * name, a reader and a writer for each id. Callers get plain `MemoryDocument` values and hand the
 * same value back when saving, so the writer can be given the text the user began with.
 */
import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { MemoryReadOptions } from '../../../contract/types/memory.ts';
import type { QorApi } from '../qor-api.ts';

// The documents that every conversation begins with. They are there from the first day on, so that lists of notes begin
// with them.
export type MemoryDocumentId = 'agents' | 'preferences' | 'index';

export interface MemoryDocument {
  document: MemoryDocumentId;
  filename: string;
  /** The catalogue text of its name. */
  titleKey: string;
  content: string;
}

type DocumentApi = Pick<
  QorApi,
  | 'memoryGetAgentsMd'
  | 'memoryUpdateAgentsMd'
  | 'memoryGetUserPrefs'
  | 'memoryUpdateUserPrefs'
  | 'memoryGetIndex'
  | 'memoryUpdateIndexIfUnchanged'
>;

/**
 * The id is the key of the table and the content comes from `read`, so both are left out here.
 */
interface Access extends Omit<MemoryDocument, 'document' | 'content'> {
  read: (api: DocumentApi, options: MemoryReadOptions) => Promise<string>;
  /** `before` is what the user saw when they began to write. */
  write: (api: DocumentApi, content: string, before: string) => Promise<IpcResult>;
}

/**
 * The `Record` type demands an entry for each id. The order of the keys is the order in which the
 * documents are listed.
 */
const ACCESS: Readonly<Record<MemoryDocumentId, Access>> = {
  agents: {
    filename: 'AGENTS.md',
    titleKey: 'memorySearchPanel.document.agents',
    read: (api) => api.memoryGetAgentsMd(),
    write: (api, content) => api.memoryUpdateAgentsMd(content),
  },
  preferences: {
    filename: 'user-preferences.md',
    titleKey: 'memorySearchPanel.document.preferences',
    read: (api) => api.memoryGetUserPrefs(),
    write: (api, content) => api.memoryUpdateUserPrefs(content),
  },
  index: {
    filename: 'MEMORY.md',
    titleKey: 'memorySearchPanel.document.index',
    // The index is read for the given options; the other two readers take none.
    read: (api, options) => api.memoryGetIndex(options),
    // The old text goes first here, the reverse of this function's own parameters. Both are
    // strings, so the type checker would not notice a swap.
    write: (api, content, before) => api.memoryUpdateIndexIfUnchanged(before, content),
  },
};

/**
 * The reads run side by side, yet the result keeps the table's order. If one read fails, the whole
 * promise rejects.
 */
export const loadMemoryDocuments = (api: DocumentApi, options: MemoryReadOptions): Promise<MemoryDocument[]> =>
  Promise.all(
    (Object.entries(ACCESS) as [MemoryDocumentId, Access][]).map(async ([document, { filename, titleKey, read }]) => ({
      document,
      filename,
      titleKey,
      content: await read(api, options),
    })),
  );

/**
 * Pass the document as it was loaded, with the new text as the third argument. Its `content`
 * serves as the `before` of the write.
 */
export const saveMemoryDocument = (
  api: DocumentApi,
  { document, content: before }: MemoryDocument,
  content: string,
): Promise<IpcResult> => ACCESS[document].write(api, content, before);
