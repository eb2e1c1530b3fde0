import { definedFields } from '../../shared/defined-fields.ts';
import { noteTitle, withTitle } from '../../shared/memory-note.ts';
import type { MemoryEntry, MemoryMetadata } from './contracts.ts';
import { decodeMemoryMetadata, encodeMemoryMetadata } from './note-metadata.ts';
import { MEMORY_LIMITS } from './note-rules.ts';

// A note is a Markdown file that people may open and edit. What the application knows about it stands in comments above
// the text; a file without them is the user's own.

const KIND_LINE = '<!-- qor:kind=memory -->';
const KIND = /^<!--\s*qor:kind=memory\s*-->\s*$/i;
const METADATA_START = /^<!--\s*qor:memory-meta:/;
const METADATA = /^<!--\s*qor:memory-meta:([\w-]+)\s*-->$/;
const MARKER_START = /^<!--\s*qor:/;
/** Earlier versions named the project of a note in lines of their own. */
const PROJECT_LINE = /^<!--\s*qor:project-(root|name)=(.*?)\s*-->$/;

export interface ParsedNote {
  isValid: boolean;
  /** The application, not the user, has written the lines above the text. */
  isMarked: boolean;
  metadata?: MemoryMetadata;
  project: { root?: string; name?: string };
  content: string;
}

export function parseMemoryNote(text: string): ParsedNote {
  const lines = text.replace(/^\uFEFF/, '').split(/\r?\n/);
  const note: ParsedNote = { isValid: true, isMarked: false, project: {}, content: '' };
  let at = 0;
  for (; at < lines.length; at += 1) {
    const line = lines[at]!;
    if (!MARKER_START.test(line) && !KIND.test(line)) break;
    note.isMarked = true;
    note.isValid = note.isValid && takeMarker(note, line);
  }
  note.content = lines.slice(at).join('\n');
  if (note.metadata) note.project = {};
  return note;
}

/** Answers whether the line may stand there. */
function takeMarker(note: ParsedNote, line: string): boolean {
  if (KIND.test(line)) return true;
  if (METADATA_START.test(line)) {
    const isFirst = note.metadata === undefined;
    note.metadata = decodeMemoryMetadata(METADATA.exec(line)?.[1] ?? '');
    return isFirst && note.metadata !== undefined;
  }
  const [, field, value = ''] = PROJECT_LINE.exec(line) ?? [];
  if (field !== 'root' && field !== 'name') return false;
  const limit = field === 'root' ? MEMORY_LIMITS.projectRootChars : MEMORY_LIMITS.projectNameChars;
  const isFirst = note.project[field] === undefined;
  note.project[field] = value;
  return isFirst && value !== '' && value.length <= limit;
}

export function renderMemoryNote(metadata: MemoryMetadata, title: string, body: string): string {
  const encoded = encodeMemoryMetadata(metadata);
  if (encoded.length > MEMORY_LIMITS.metadataChars) throw new Error('saveMemory: the project has too long a path');
  return `${KIND_LINE}\n<!-- qor:memory-meta:${encoded} -->\n${withTitle(title, body)}\n`;
}

export function entryOf(filename: string, { metadata, project, content }: ParsedNote, updatedAt: string): MemoryEntry {
  const common = { filename, title: noteTitle(content) ?? filename.replace(/\.md$/, ''), content, updatedAt };
  if (!metadata) return definedFields({ ...common, projectRoot: project.root, projectName: project.name });
  const { v: _v, scope, ...known } = structuredClone(metadata);
  const { projectRoot, projectName } = scope.type === 'project' ? scope : {};
  return definedFields({ ...common, ...known, projectRoot, projectName });
}
