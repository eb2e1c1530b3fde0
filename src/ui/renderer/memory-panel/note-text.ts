const EXCERPT_CHARS = 240;

/** A note begins with its own title, which stands above every list entry already. */
export const noteBody = (content: string): string => content.replace(/^#\s+[^\n]*\n+/, '');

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
