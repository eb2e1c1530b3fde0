// A note of the long-term memory is a text whose first line is its title, as a heading.
const TITLE_LINE = /^#\s+(.*)/;

/** Nothing when the text does not begin with a heading that says something. */
export const noteTitle = (content: string): string | undefined => TITLE_LINE.exec(content)?.[1]!.trim() || undefined;

export const noteBody = (content: string): string => content.replace(/^#\s[^\n]*(?:\n+|$)/, '');

export const withTitle = (title: string, body: string): string => `# ${title}\n\n${body}`;
