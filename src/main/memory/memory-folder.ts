/*
 * Reads, writes and searches the note files in the `memories` folder of a home. Each search lists
 * the names, reads each file within a size limit, parses it and drops what does not qualify, so
 * one damaged note does not spoil the answer. `write` and `remove` take no lock themselves; a
 * caller that changes notes and index together wraps the work in `lock`. Nothing is kept between
 * calls except the two paths.
 */
import { closeSync, constants, fstatSync, mkdirSync, openSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { projectRootEquals } from '../../shared/project-names.ts';
import { noteTitle } from '../../shared/memory-note.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER, writeUtf8FileAtomicSync } from '../files/atomic-write.ts';
import { withFileLock } from '../files/file-lock.ts';
import { isMissing } from '../home/pinned-folder.ts';
import type { MemoryEntry, MemoryMetadata, MemoryMetadataScope, MemoryReadScope } from './contracts.ts';
import { entryOf, type ParsedNote, parseMemoryNote } from './note-format.ts';
import { isSameScope, MEMORY_LIMITS } from './note-rules.ts';

const MEMORY_INDEX_NAME = 'MEMORY.md';

export interface NoteFile {
  filename: string;
  text: string;
  updatedAt: string;
}

/** A note of the application: one that knows who it is. */
export interface ManagedNote extends NoteFile {
  title: string;
  content: string;
  metadata: MemoryMetadata;
}

// The folder that the notes lie in. They are few and small, and people edit them in other programs too, so each question
// is answered from the disk.
export class MemoryFolder {
  readonly path: string;
  readonly indexPath: string;

  constructor(home: string) {
    this.path = join(home, 'memories');
    this.indexPath = join(this.path, MEMORY_INDEX_NAME);
  }

  ensure(): void {
    mkdirSync(this.path, { recursive: true, mode: OWNER_ONLY_FOLDER });
  }

  /** Changes of notes and of their index exclude each other, also those of another process. */
  lock<T>(change: () => T | Promise<T>): Promise<T> {
    // The path of the index stands for the whole folder here, so callers that change different
    // notes also wait for each other.
    return withFileLock(this.indexPath, change);
  }

  names(): string[] {
    try {
      return readdirSync(this.path).filter((name) => name.endsWith('.md') && !isIndexName(name));
    } catch (error) {
      // Before the first note is saved there may be no folder, which counts as no notes. Other
      // errors go on to the caller.
      if (isMissing(error)) return [];
      throw error;
    }
  }

  /**
   * Answers `undefined` for a file that is missing or is not a regular file, and `too-large`
   * without reading its text.
   */
  read(filename: string, maxBytes: number = MEMORY_LIMITS.managedNoteBytes): NoteFile | 'too-large' | undefined {
    let descriptor: number;
    try {
      // A pipe that lies there must not make the host wait for its writer.
      descriptor = openSync(join(this.path, filename), constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
    try {
      // Type, size and time are taken from the open descriptor, so they belong to the file that is
      // read below even if another one takes its name meanwhile.
      const status = fstatSync(descriptor);
      if (!status.isFile()) return undefined;
      if (status.size > maxBytes) return 'too-large';
      return { filename, text: readFileSync(descriptor, 'utf8'), updatedAt: status.mtime.toISOString() };
    } finally {
      closeSync(descriptor);
    }
  }

  write(filename: string, text: string): void {
    writeUtf8FileAtomicSync(join(this.path, filename), text, OWNER_ONLY_FILE);
  }

  remove(filename: string): void {
    // With `force`, a file that is already gone is no error.
    rmSync(join(this.path, filename), { force: true });
  }

  /** Newest first. */
  list(isWanted: (entry: MemoryEntry) => boolean = () => true): MemoryEntry[] {
    return this.names()
      .flatMap((name) => this.#entry(name) ?? [])
      .filter(isWanted)
      .toSorted((a, b) => compare(b.updatedAt, a.updatedAt) || a.filename.localeCompare(b.filename));
  }

  /**
   * Overviews are left out, so a note with the title of an overview never finds it. Titles must
   * match exactly. If several notes share one, the newest wins, and the filename decides between
   * equal times. The times are ISO texts in UTC, so comparing them as text puts them in order of
   * time.
   */
  findByTitle(title: string, scope: MemoryMetadataScope): ManagedNote | undefined {
    return this.#managed()
      .filter(({ metadata }) => !metadata.derivation && isSameScope(metadata.scope, scope))
      .filter((note) => note.title === title)
      .toSorted((a, b) => compare(b.updatedAt, a.updatedAt) || compare(a.filename, b.filename))[0];
  }

  findById(id: string): ManagedNote | undefined {
    return this.#managed().find(({ metadata }) => metadata.id.toLowerCase() === id.toLowerCase());
  }

  /**
   * The counterpart of `findByTitle`: only notes with a `derivation` count, and the first one of
   * the scope is taken.
   */
  findOverview(scope: MemoryMetadataScope): ManagedNote | undefined {
    return this.#managed().find(({ metadata }) => metadata.derivation && isSameScope(metadata.scope, scope));
  }

  #entry(filename: string): MemoryEntry | undefined {
    // The limit for notes of any kind applies here, because the user's own files are listed too.
    // Whether a marked note keeps to its own limit is checked after parsing.
    const file = this.read(filename, MEMORY_LIMITS.noteBytes);
    if (!file || file === 'too-large') return undefined;
    const note = parseMemoryNote(file.text);
    return note.isValid && !exceedsManagedLimit(note, file.text) ? entryOf(filename, note, file.updatedAt) : undefined;
  }

  #managed(): ManagedNote[] {
    return this.names().flatMap((name) => {
      const file = this.read(name);
      // The empty list makes `flatMap` drop a file that is gone, too large or not a managed note.
      return (file && file !== 'too-large' && managedNote(file)) || [];
    });
  }
}

export const isIndexName = (name: string): boolean => name.toLowerCase() === MEMORY_INDEX_NAME.toLowerCase();

/**
 * Counts bytes rather than characters: an `é` counts as two in UTF-8.
 */
export const exceedsManagedLimit = ({ isMarked }: ParsedNote, text: string): boolean =>
  isMarked && Buffer.byteLength(text) > MEMORY_LIMITS.managedNoteBytes;

/** Nothing for a file of the user's, a damaged note, and one whose title somebody took out. */
export function managedNote(file: NoteFile): ManagedNote | undefined {
  const { isValid, metadata, content } = parseMemoryNote(file.text);
  const title = noteTitle(content);
  return isValid && metadata && title !== undefined ? { ...file, title, content, metadata } : undefined;
}

export function matchesMemoryRead(entry: MemoryEntry, scope: MemoryReadScope = {}): boolean {
  // A note of a project is decided by its project alone; `includeUnscoped` does not open it to
  // others. Without a project, a note with an id is seen everywhere, and a file without one only
  // if the caller asks for unscoped files.
  if (entry.projectRoot !== undefined) return projectRootEquals(entry.projectRoot, scope.projectRoot);
  return entry.id !== undefined || scope.includeUnscoped === true;
}

/**
 * Compares code units, so the order does not depend on the language of the system.
 */
const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);
