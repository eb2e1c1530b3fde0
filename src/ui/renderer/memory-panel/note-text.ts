import { noteBody } from '../../../shared/memory-note.ts';

const EXCERPT_CHARS = 240;

/** The beginning of a note in one line, or what stands around the words that were looked for. */
export function noteExcerpt(content: string, query = ''): string {
  const text = noteBody(content)
    .replaceAll(/\*\*|`/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim();
  const found = query ? text.toLowerCase().indexOf(query.toLowerCase()) : -1;
  const start = found > EXCERPT_CHARS / 2 ? text.indexOf(' ', found - EXCERPT_CHARS / 4) + 1 : 0;
  const excerpt = text.slice(start, start + EXCERPT_CHARS).toWellFormed();
  return start > 0 ? `…${excerpt}` : excerpt;
}
