/*
 * Reverses a save, an update or a deletion of a note, given the digest or the text that the caller
 * kept from it. Names and prior texts are checked before the folder is locked; the comparison with
 * the present state and the writing then happen under one lock, so no other holder of that lock
 * can come between them. A state that has moved on is answered with "changed", whereas input that
 * is no managed note throws.
 */
import { errorMessageOf } from '../../shared/error-message.ts';
import { noteBody } from '../../shared/memory-note.ts';
import { sha256Hex } from '../files/digest.ts';
import { createLogger } from '../logging/logger.ts';
import type { MemoryActor } from './contracts.ts';
import { type ManagedNote, managedNote } from './memory-folder.ts';
import { withoutIndexEntry } from './memory-index.ts';
import { assertMemoryFilename, historyFields, type NoteChanges } from './note-changes.ts';
import { parseMemoryNote } from './note-format.ts';

const log = createLogger('memory');

// Takes back one change of a note, as long as nobody has touched the note since. Where somebody has, what they did stays.
export class NoteUndo {
  readonly #changes: NoteChanges;

  constructor(changes: NoteChanges) {
    this.#changes = changes;
  }

  async deleteIfUnchanged(filename: string, fileDigest: string, actor: MemoryActor): Promise<'deleted' | 'changed'> {
    assertMemoryFilename('deleteMemoryIfUnchanged', filename);
    return this.#changes.folder.lock(async () => {
      const file = this.#unchangedFile(filename, fileDigest);
      if (!file) return 'changed';
      const note = managedNote(file);
      if (!note) throw new Error('deleteMemoryIfUnchanged: not a managed memory');
      await this.#changes.forget(filename, note.metadata, actor);
      return 'deleted';
    });
  }

  async restoreIfUnchanged(
    filename: string,
    fileDigest: string,
    priorContent: string,
    actor: MemoryActor,
  ): Promise<'restored' | 'changed'> {
    assertMemoryFilename('restoreMemoryIfUnchanged', filename);
    // Parsed before the lock, so a text that is no managed note fails with nothing written.
    const prior = priorNote('restoreMemoryIfUnchanged', filename, priorContent);
    const { folder, history } = this.#changes;
    return folder.lock(async () => {
      const file = this.#unchangedFile(filename, fileDigest);
      if (!file) return 'changed';
      // Must be read before the write below, since its body goes into the history as what stood
      // there before.
      const current = parseMemoryNote(file.text);
      const holder = folder.findByTitle(prior.title, prior.metadata.scope);
      // Another note may have taken the old title in that scope meanwhile; restoring would leave
      // two with the same one.
      if (holder && holder.filename !== filename) return 'changed';
      folder.write(filename, priorContent);
      const after = noteBody(prior.content).trim();
      this.#changes.index(filename, prior.metadata, prior.title, after);
      await history.record({
        memoryId: prior.metadata.id,
        op: 'updated',
        actor,
        fields: historyFields(prior.metadata, prior.title, after),
        before: noteBody(current.content).trim(),
        after,
      });
      return 'restored';
    });
  }

  async restoreDeleted(filename: string, priorContent: string, actor: MemoryActor): Promise<'restored' | 'changed'> {
    assertMemoryFilename('restoreDeletedMemory', filename);
    const prior = priorNote('restoreDeletedMemory', filename, priorContent);
    const { metadata, title, content } = prior;
    const { folder, history } = this.#changes;
    return folder.lock(async () => {
      const { id, scope, derivation } = metadata;
      // An overview is looked up by its scope, not by its title.
      const namesake = derivation ? folder.findOverview(scope) : folder.findByTitle(title, scope);
      // The name, the file and the id must all be free. A file too large to read answers with a
      // string, which also counts as taken.
      const isTaken = namesake ?? folder.read(filename) ?? folder.findById(id);
      if (isTaken) return 'changed';
      folder.write(filename, priorContent);
      const body = noteBody(content).trim();
      // The file is already written here. If the index or the history fails, it is removed again,
      // so the caller's error does not leave a half-restored note behind.
      try {
        this.#changes.index(filename, metadata, title, body);
        const fields = historyFields(metadata, title, body);
        await history.record({ memoryId: metadata.id, op: 'created', actor, fields });
      } catch (error) {
        this.#takeBack(filename);
        throw error;
      }
      return 'restored';
    });
  }

  #unchangedFile(filename: string, fileDigest: string) {
    const file = this.#changes.folder.read(filename);
    // An oversized file counts as changed, like a missing one or one whose text gives another
    // digest.
    return file && file !== 'too-large' && sha256Hex(file.text) === fileDigest ? file : undefined;
  }

  #takeBack(filename: string): void {
    // A failure here is only logged, so that the file is still removed and the caller gets the
    // first error, not this one.
    try {
      this.#changes.changeIndex((index) => withoutIndexEntry(index, filename));
    } catch (error) {
      log.warn('restoreDeletedMemory: index entry could not be rolled back: %s', errorMessageOf(error));
    }
    this.#changes.folder.remove(filename);
  }
}

function priorNote(operation: string, filename: string, text: string): ManagedNote {
  const { isValid, metadata } = parseMemoryNote(text);
  if (!isValid || !metadata) throw new Error(`${operation}: not a managed memory`);
  // The callers use only metadata, title and content, so the time can stay empty. As the metadata
  // is known to be valid by now, a refusal is reported as a missing title.
  const note = managedNote({ filename, text, updatedAt: '' });
  if (!note) throw new Error(`${operation}: memory has no title`);
  return note;
}
