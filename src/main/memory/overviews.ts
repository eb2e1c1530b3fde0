/*
 * Keeps one summary note for each scope and hands it out only while it matches the notes it was
 * made from. A snapshot lists those notes and hashes them; the caller has a text made from it and
 * gives both back for writing. The hash is computed anew under the folder lock and stored in the
 * overview, and reading compares it with the notes once more. So a changed note silences the
 * overview until a new one is written.
 */
import { definedFields } from '../../shared/defined-fields.ts';
import { projectRootKey } from '../../shared/project-names.ts';
import { SHA256_HEX_PATTERN, sha256Hex } from '../files/digest.ts';
import type { MemoryEntry, MemoryMetadata, MemoryMetadataScope } from './contracts.ts';
import { matchesMemoryRead } from './memory-folder.ts';
import { withoutIndexEntry } from './memory-index.ts';
import type { NoteChanges } from './note-changes.ts';
import { entryOf, parseMemoryNote, renderMemoryNote } from './note-format.ts';
import { assertManagedMemoryInput, createMemoryId, isSameScope } from './note-rules.ts';
import { cutToTokens, isPromptVisible, MEMORY_SEPARATOR, noteForPrompt } from './selection.ts';

// A model sums up the notes of a project, and those that hold everywhere, in one overview each. It goes into every prompt,
// but only while the notes are the ones that it was made from.

export interface MemoryProject {
  projectRoot?: string;
  projectName?: string;
}

export interface ConsolidationSnapshot {
  scope: MemoryMetadataScope;
  sources: MemoryEntry[];
  sourceFingerprint: string;
}

export type OverviewWrite = { status: 'updated'; entry: MemoryEntry } | { status: 'empty' | 'sources-changed' };

const MAX_SOURCES = 60;
/**
 * An overview that stands alone gets 1,200 tokens; where there are two, each gets 700, so 1,400
 * and the separator between them.
 */
const TOKENS = { single: 1_200, part: 700 };
const TITLES = { global: 'Long-term memory overview', project: 'Project memory overview' };

export class MemoryOverviews {
  readonly #changes: NoteChanges;

  constructor(changes: NoteChanges) {
    this.#changes = changes;
  }

  /** Asked for with every request to a model. */
  forPrompt(project: MemoryProject = {}): string {
    const scope = scopeOf(project);
    const everywhere = this.#currentText({ type: 'global' });
    const own = scope.type === 'project' ? this.#currentText(scope) : '';
    // If one of the two is missing, the other gets the larger allowance; if both are, the result
    // is empty.
    if (!everywhere || !own) return cutToTokens(everywhere || own, TOKENS.single);
    return [everywhere, own].map((text) => cutToTokens(text, TOKENS.part)).join(MEMORY_SEPARATOR);
  }

  snapshot(scope: MemoryMetadataScope): ConsolidationSnapshot {
    const project = scope.type === 'project' ? scope : {};
    // Files without an id, the user's own, are not summed up. The scope is compared as well
    // because reading for a project also lets global notes through, and those belong to the other
    // overview.
    const isSource = (entry: MemoryEntry) =>
      entry.id !== undefined &&
      isPromptVisible(entry) &&
      matchesMemoryRead(entry, project) &&
      isSameScope(scopeOf(entry), scope);
    // Notes beyond the first 60 are neither summed up nor hashed, so a change in one of them goes
    // unnoticed unless it moves into that range.
    const sources = this.#changes.folder.list(isSource).slice(0, MAX_SOURCES);
    return { scope: { ...scope }, sources, sourceFingerprint: fingerprint(scope, sources) };
  }

  /** Nothing when there is none, or when the notes are no longer those that it tells of. */
  current(snapshot: ConsolidationSnapshot): MemoryEntry | undefined {
    if (!isSnapshot(snapshot)) return undefined;
    const overview = this.#changes.folder.findOverview(snapshot.scope);
    // The stored hash is compared first, which saves listing the notes when the overview is out of
    // date anyway.
    if (overview?.metadata.derivation?.sourceFingerprint !== snapshot.sourceFingerprint) return undefined;
    // The snapshot may be old by now, so its hash is checked against the present notes too.
    const now = this.snapshot(snapshot.scope);
    if (now.sources.length === 0 || now.sourceFingerprint !== snapshot.sourceFingerprint) return undefined;
    return entryOf(overview.filename, parseMemoryNote(overview.text), overview.updatedAt);
  }

  async upsertIfUnchanged(snapshot: ConsolidationSnapshot, text: string): Promise<OverviewWrite> {
    if (!isSnapshot(snapshot)) throw new Error('upsertConsolidatedMemoryIfUnchanged: invalid snapshot');
    const { scope, sourceFingerprint } = snapshot;
    const { title, content } = assertManagedMemoryInput(TITLES[scope.type], text);
    const { folder } = this.#changes;
    return folder.lock(() => {
      // Notes may have changed while the text was being made. Taken under the lock, this state
      // holds until the overview is written, as far as writers use the same lock.
      const now = this.snapshot(scope);
      if (now.sources.length === 0) return { status: 'empty' };
      if (now.sourceFingerprint !== sourceFingerprint) return { status: 'sources-changed' };
      // An existing overview is overwritten in place: it keeps its id, creation time and file
      // name, and only the rest is new.
      const old = folder.findOverview(scope);
      const at = new Date().toISOString();
      const metadata: MemoryMetadata = {
        v: 1,
        id: old?.metadata.id ?? createMemoryId(),
        scope,
        kind: 'reference',
        state: 'active',
        source: 'assistant',
        createdAt: old?.metadata.createdAt ?? at,
        confirmedAt: at,
        derivation: { v: 1, type: 'consolidated-overview', sourceFingerprint, generatedAt: at },
      };
      const filename = old?.filename ?? this.#changes.newName(title, metadata.id);
      const file = renderMemoryNote(metadata, title, content);
      folder.write(filename, file);
      // Takes the overview out of the index, should an entry for its file stand there.
      this.#changes.changeIndex((index) => withoutIndexEntry(index, filename));
      return { status: 'updated', entry: entryOf(filename, parseMemoryNote(file), at) };
    });
  }

  #currentText(scope: MemoryMetadataScope): string {
    // Most homes have no overview, and then no note needs to be read twice.
    if (!this.#changes.folder.findOverview(scope)) return '';
    const overview = this.current(this.snapshot(scope));
    return overview ? noteForPrompt(overview, TOKENS.single) : '';
  }
}

/**
 * A blank root means global, and the name is then dropped. The root itself is passed on untrimmed.
 */
export const scopeOf = ({ projectRoot, projectName }: MemoryProject): MemoryMetadataScope =>
  projectRoot?.trim() ? definedFields({ type: 'project', projectRoot, projectName }) : { type: 'global' };

/**
 * The order of the notes and their updatedAt count as well, so a file saved again with the same
 * text can already give another hash. Fields that are undefined vanish in the JSON.
 */
function fingerprint(scope: MemoryMetadataScope, sources: readonly MemoryEntry[]): string {
  const place = scope.type === 'project' ? projectRootKey(scope.projectRoot) : 'global';
  const texts = sources.map((entry) => {
    const { filename, title, content, updatedAt, id, kind, state, source } = entry;
    const { createdAt, confirmedAt, expiresAt, pinned, projectName } = entry;
    const projectRoot = projectRootKey(entry.projectRoot);
    return {
      ...{ filename, title, content, updatedAt, id, kind, state, source },
      ...{ createdAt, confirmedAt, expiresAt, pinned, projectRoot, projectName },
    };
  });
  return sha256Hex(JSON.stringify({ v: 1, scope: place, sources: texts }));
}

/**
 * Looks at the form only. The sources are not compared one by one, as the hash is what decides.
 */
const isSnapshot = ({ scope, sources, sourceFingerprint }: ConsolidationSnapshot): boolean =>
  ['global', 'project'].includes(scope.type) && Array.isArray(sources) && SHA256_HEX_PATTERN.test(sourceFingerprint);
