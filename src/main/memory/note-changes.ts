import { readFileSync } from 'node:fs';
import { noteBody, withTitle } from '../../shared/memory-note.ts';
import { OWNER_ONLY_FILE, writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { sha256Hex } from '../files/digest.ts';
import { isMissing } from '../home/pinned-folder.ts';
import type {
  DeletedMemory,
  HistoryContext,
  MemoryActor,
  MemoryMetadata,
  MemoryReadScope,
  MemorySaveOptions,
  MemorySaveResult,
  MemoryUpdateOptions,
} from './contracts.ts';
import type { MemoryHistory, MemoryHistoryRead } from './history.ts';
import {
  exceedsManagedLimit,
  isIndexName,
  type ManagedNote,
  matchesMemoryRead,
  type MemoryFolder,
} from './memory-folder.ts';
import { memoryIndexOrFresh, withIndexEntry, withoutIndexEntry } from './memory-index.ts';
import { entryOf, parseMemoryNote, renderMemoryNote } from './note-format.ts';
import { createMemoryMetadata, mergedMetadata } from './note-metadata.ts';
import { assertManagedMemoryInput, isSameScope, isValidMemoryId, MEMORY_KINDS, MEMORY_LIMITS } from './note-rules.ts';

const SLUG_CHARS = 48;

// Everything that changes a note: the file, its line in the index and its history change together, under one lock.
export class NoteChanges {
  readonly folder: MemoryFolder;
  readonly history: MemoryHistory;

  constructor(folder: MemoryFolder, history: MemoryHistory) {
    this.folder = folder;
    this.history = history;
  }

  async save(
    givenTitle: string,
    givenContent: string,
    options: MemorySaveOptions,
    actor: MemoryActor,
    context: HistoryContext = {},
  ): Promise<MemorySaveResult> {
    const { title, content } = assertManagedMemoryInput(givenTitle, givenContent);
    const fresh = createMemoryMetadata(options);
    return this.folder.lock(async () => {
      const old = this.folder.findByTitle(title, fresh.scope);
      if (!old)
        return this.#write(
          { filename: this.newName(title, fresh.id), title, content, metadata: fresh },
          actor,
          context,
        );
      // What somebody said themselves is not replaced by what was learned by the way.
      const isAddition = fresh.source === 'capture' && old.metadata.source !== 'capture';
      const body = isAddition
        ? assertManagedMemoryInput(title, addedTo(noteBody(old.content), content)).content
        : content;
      const metadata = isAddition ? old.metadata : mergedMetadata(old.metadata, fresh, options);
      return this.#write({ filename: old.filename, title, content: body, metadata, old }, actor, context);
    });
  }

  async updateById(
    id: string,
    givenTitle: string,
    givenContent: string,
    options: MemoryUpdateOptions,
    actor: MemoryActor,
    context: HistoryContext = {},
  ): Promise<MemorySaveResult> {
    const refuse = (reason: string) => new Error(`updateMemoryById: ${reason}`);
    if (!isValidMemoryId(id)) throw refuse('memory not found');
    const { title, content } = assertManagedMemoryInput(givenTitle, givenContent);
    const { source, kind } = options;
    if (source !== 'user' && source !== 'assistant') throw refuse('invalid memory source');
    if (kind !== undefined && !MEMORY_KINDS.includes(kind)) throw refuse('invalid memory kind');
    return this.folder.lock(async () => {
      const old = this.folder.findById(id);
      if (!old || old.metadata.derivation || !isVisible(old, options)) throw refuse('memory not found');
      const scope = options.scope === 'global' ? ({ type: 'global' } as const) : old.metadata.scope;
      const holder =
        title !== old.title || !isSameScope(scope, old.metadata.scope)
          ? this.folder.findByTitle(title, scope)
          : undefined;
      if (holder && holder.filename !== old.filename) throw refuse('title-conflict');
      const { capture: _capture, ...kept } = old.metadata;
      const metadata: MemoryMetadata = { ...kept, scope, source, ...(kind && { kind }) };
      return this.#write({ filename: old.filename, title, content, metadata, old }, actor, context);
    });
  }

  async delete(filename: string, scope: MemoryReadScope, actor: MemoryActor): Promise<DeletedMemory> {
    assertMemoryFilename('deleteMemory', filename);
    const refuse = (reason: string) => new Error(`deleteMemory: ${reason}`);
    return this.folder.lock(async () => {
      const file = this.folder.read(filename, MEMORY_LIMITS.noteBytes);
      if (!file) return { priorContent: null };
      if (file === 'too-large') throw refuse('memory file exceeds the supported size');
      const note = parseMemoryNote(file.text);
      if (exceedsManagedLimit(note, file.text)) throw refuse('managed memory file exceeds the supported size');
      if (!note.isValid) throw refuse('invalid memory metadata');
      const entry = entryOf(filename, note, file.updatedAt);
      if (!matchesMemoryRead(entry, scope)) throw refuse('memory does not belong to the selected scope');
      await this.forget(filename, note.metadata, actor);
      return { priorContent: file.text, entry };
    });
  }

  async deleteById(id: string, scope: MemoryReadScope, actor: MemoryActor): Promise<DeletedMemory> {
    const note = this.#visibleById('deleteMemoryById', id, scope);
    return this.delete(note.filename, scope, actor);
  }

  async readHistory(id: string, scope: MemoryReadScope): Promise<MemoryHistoryRead> {
    return this.history.read(this.#visibleById('getMemoryHistory', id, scope).metadata.id);
  }

  /** Under the lock. The texts go first: a note whose history still tells it is not forgotten. */
  async forget(filename: string, metadata: MemoryMetadata | undefined, actor: MemoryActor): Promise<void> {
    if (metadata) await this.history.scrub(metadata.id);
    this.folder.remove(filename);
    this.changeIndex((index) => withoutIndexEntry(index, filename));
    if (!metadata) return;
    // What a model made of the notes of this scope may still say what this one said.
    const overview = metadata.derivation ? undefined : this.folder.findOverview(metadata.scope);
    if (overview) this.folder.remove(overview.filename);
    if (!metadata.derivation) await this.history.record({ memoryId: metadata.id, op: 'deleted', actor });
  }

  /** Notes that hold everywhere have a line in the index, and no others. */
  index(filename: string, { scope, derivation }: MemoryMetadata, title: string, content: string): void {
    const isListed = scope.type === 'global' && !derivation;
    this.changeIndex((index) =>
      isListed ? withIndexEntry(index, filename, title, content) : withoutIndexEntry(index, filename),
    );
  }

  readIndex(): string {
    try {
      return memoryIndexOrFresh(readFileSync(this.folder.indexPath, 'utf8'));
    } catch (error) {
      if (isMissing(error)) return memoryIndexOrFresh('');
      throw error;
    }
  }

  changeIndex(change: (index: string) => string): void {
    const index = this.readIndex();
    const next = change(index);
    if (next !== index) writeUtf8FileAtomicSync(this.folder.indexPath, next, OWNER_ONLY_FILE);
  }

  async #write(
    note: { filename: string; title: string; content: string; metadata: MemoryMetadata; old?: ManagedNote },
    actor: MemoryActor,
    { sessionId }: HistoryContext,
  ): Promise<MemorySaveResult> {
    const { filename, title, content, metadata, old } = note;
    const text = renderMemoryNote(metadata, title, content);
    this.folder.write(filename, text);
    this.index(filename, metadata, title, content);
    const op = old ? 'updated' : 'created';
    await this.history.record({
      memoryId: metadata.id,
      op,
      actor,
      fields: historyFields(metadata, title, content),
      ...(old && { before: noteBody(old.content).trim(), after: content }),
      ...(sessionId && { sessionId }),
    });
    const parsed = { isValid: true, isMarked: true, project: {}, metadata, content: withTitle(title, content) };
    return {
      op,
      entry: entryOf(filename, parsed, new Date().toISOString()),
      fileDigest: sha256Hex(text),
      ...(old && { priorContent: old.text }),
    };
  }

  #visibleById(operation: string, id: string, scope: MemoryReadScope): ManagedNote {
    const note = isValidMemoryId(id) ? this.folder.findById(id) : undefined;
    if (!note || !isVisible(note, scope)) throw new Error(`${operation}: memory not found`);
    return note;
  }

  /** The id keeps notes of one title apart, and the name from being that of the index. */
  newName(title: string, id: string): string {
    const words =
      title
        .normalize('NFKC')
        .toLowerCase()
        .match(/[\p{L}\p{N}]+/gu) ?? [];
    const slug = Array.from(words.join('-')).slice(0, SLUG_CHARS).join('') || 'note';
    const name = `${slug}-${id.slice(0, 8)}.md`;
    return this.folder.names().includes(name) ? `${slug}-${id}.md` : name;
  }
}

export const historyFields = ({ scope }: MemoryMetadata, title: string, content: string) => ({
  title,
  contentDigest: sha256Hex(content),
  scope: scope.type,
});

export function assertMemoryFilename(operation: string, filename: unknown): asserts filename is string {
  const isName = typeof filename === 'string' && !/[/\\\0]/.test(filename) && /.\.md$/.test(filename);
  if (!isName) throw new Error(`${operation}: invalid memory filename`);
  if (isIndexName(filename)) {
    throw new Error(`${operation}: MEMORY.md is an index file and cannot be deleted as a memory entry`);
  }
}

const isVisible = (note: ManagedNote, scope: MemoryReadScope) =>
  matchesMemoryRead(entryOf(note.filename, parseMemoryNote(note.text), note.updatedAt), scope);

const addedTo = (body: string, content: string): string =>
  body.includes(content) ? body : `${body.trim()}\n\n${content}`;
