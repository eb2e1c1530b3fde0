import type { SessionStoreName } from '../../shared/session-rows.ts';

// What the long-term memory hands out and takes in. Types alone, for whoever works with notes.

export type MemoryKind = 'note' | 'reference' | 'preference' | 'fact' | 'decision' | 'procedure';
export type MemorySource = 'user' | 'assistant' | 'capture';
export type MemoryActor = MemorySource;

export type MemoryMetadataScope = { type: 'global' } | { type: 'project'; projectRoot: string; projectName?: string };

/** How a captured note came about. */
export interface CaptureProvenance {
  v: 1;
  method: 'llm-refined';
  trigger: 'automatic' | 'explicit';
  sourceDigest: string;
  capturedAt: string;
}

/** The conversation that a note comes from. */
export interface MemoryNoteOrigin {
  v: 1;
  sessionId: string;
  messageId?: string;
  store?: SessionStoreName;
}

/** A model wrote the note from others, which had this fingerprint. */
export interface OverviewDerivation {
  v: 1;
  type: 'consolidated-overview';
  sourceFingerprint: string;
  generatedAt: string;
}

/** What a note says about itself, kept within its file. */
export interface MemoryMetadata {
  v: 1;
  id: string;
  scope: MemoryMetadataScope;
  kind: MemoryKind;
  state: 'active';
  source: MemorySource;
  createdAt: string;
  confirmedAt?: string;
  expiresAt?: string;
  pinned?: true;
  derivation?: OverviewDerivation;
  capture?: CaptureProvenance;
  origin?: MemoryNoteOrigin;
}

/** Files that the user put into the memory themselves have no id, nor anything else that is in the metadata. */
export interface MemoryEntry extends Partial<Omit<MemoryMetadata, 'v' | 'scope'>> {
  filename: string;
  title: string;
  /** Begins with the title as a heading. */
  content: string;
  updatedAt: string;
  projectRoot?: string;
  projectName?: string;
}

/** Whose notes somebody may see: those that hold everywhere, and those of this project. */
export interface MemoryReadScope {
  projectRoot?: string;
  projectName?: string;
  /** Also files that belong to no project. They show in the application's own. */
  includeUnscoped?: boolean;
}

export interface MemorySaveOptions {
  /** Without it the note holds everywhere. */
  projectRoot?: string;
  projectName?: string;
  kind?: MemoryKind;
  source?: MemorySource;
  confirmedAt?: string;
  expiresAt?: string;
  pinned?: boolean;
  capture?: CaptureProvenance;
  origin?: MemoryNoteOrigin;
}

export interface MemoryUpdateOptions extends MemoryReadScope {
  source: 'user' | 'assistant';
  kind?: MemoryKind;
  /** Moves a note of a project to where it holds everywhere. */
  scope?: 'global';
}

export interface HistoryContext {
  sessionId?: string;
}

export interface MemorySaveResult {
  op: 'created' | 'updated';
  entry: MemoryEntry;
  fileDigest: string;
  /** The whole file as it was before. */
  priorContent?: string;
}

export interface DeletedMemory {
  priorContent: string | null;
  entry?: MemoryEntry;
}
