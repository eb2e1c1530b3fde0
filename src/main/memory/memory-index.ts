/*
 * Edits the text of the memory index, from text to text, without touching the disk. A section runs
 * from its `## ` heading to the next one; `sectionOf` finds it and `replaceMemoryIndexSection`
 * puts a new body in its place or appends the section. Entries of saved notes are single lines
 * that are recognised by their link, so adding, updating and removing rest on the form that
 * `entryLine` gives them.
 */
import { t, translate } from '../../i18n/runtime.ts';
import { escapeRegExp } from '../../shared/escape-regexp.ts';
import { noteBody } from '../../shared/memory-note.ts';
import { readBoundedTextWindow } from '../../shared/text-window.ts';

// The index is a document that the user writes in, too. The host keeps one section of it and leaves the rest as it is.

const TITLE = '# Qor Memory Index';
const SAVED = 'Saved Memories';
/**
 * The values are message keys. The same keys serve to write a placeholder and later to recognise
 * it.
 */
const PLACEHOLDERS = {
  'Urgent Memory': 'be_memoryManager.urgentMemoryPlaceholder',
  References: 'be_memoryManager.referencesPlaceholder',
} as const;
type UserSection = keyof typeof PLACEHOLDERS;
const SUMMARY_CHARS = 140;

const freshMemoryIndex = (): string => ensureMemoryIndexSections('');

/** A file that was only just made, to be locked, is as good as none. */
export const memoryIndexOrFresh = (text: string): string => (text.trim() === '' ? freshMemoryIndex() : text);

export function ensureMemoryIndexSections(text: string): string {
  // Text without a title on its first line gets one: `My notes` becomes the title, an empty line
  // and `My notes`. Text that starts with another `# ` title keeps it.
  let index = text.trim() === '' ? `${TITLE}\n` : text.startsWith('# ') ? text : `${TITLE}\n\n${text}`;
  for (const [name, placeholder] of Object.entries(PLACEHOLDERS)) {
    if (!sectionOf(index, name)) index = replaceMemoryIndexSection(index, name, t(placeholder));
  }
  return sectionOf(index, SAVED) ? index : replaceMemoryIndexSection(index, SAVED, '');
}

export function withIndexEntry(text: string, filename: string, title: string, content: string): string {
  const index = memoryIndexOrFresh(text);
  const body = sectionOf(index, SAVED)?.body ?? [];
  const line = entryLine(filename, title, content);
  const at = body.findIndex(isEntryOf(filename));
  // A known note keeps its place in the list and only its line changes; a new one goes to the end.
  return withSavedLines(index, at === -1 ? [...body, line] : body.with(at, line));
}

export function withoutIndexEntry(text: string, filename: string): string {
  const body = sectionOf(text, SAVED)?.body ?? [];
  const isEntry = isEntryOf(filename);
  // Without an entry the very same text is returned, so line ends and spacing stay untouched.
  return body.some(isEntry)
    ? withSavedLines(
        text,
        body.filter((line) => !isEntry(line)),
      )
    : text;
}

/** What the user adds stands below what is there. */
export function withSectionText(text: string, name: UserSection, addition: string): string {
  const added = addition.split(/\r?\n/).filter((line) => line.trim() !== '');
  if (added.length === 0) return text;
  const index = ensureMemoryIndexSections(text);
  const before = sectionOf(index, name)!.body.join('\n').trim();
  // Both languages are tried, since the placeholder may have been written while the application
  // spoke the other one. It is replaced by the addition, while real text stays above it.
  const isPlaceholder = (['en', 'ko'] as const).some((locale) => translate(locale, PLACEHOLDERS[name]) === before);
  return replaceMemoryIndexSection(index, name, [isPlaceholder ? '' : before, ...added].filter(Boolean).join('\n'));
}

export function replaceMemoryIndexSection(text: string, name: string, body: string): string {
  const index = text.replaceAll('\r\n', '\n');
  const section = [`## ${name}`, '', ...(body.trim() ? [body.trim()] : [])];
  const found = sectionOf(index, name);
  if (!found) return `${index.trimEnd()}\n\n${section.join('\n')}\n`;
  const lines = index.split('\n');
  const after = lines.slice(found.end);
  const next = [...lines.slice(0, found.start), ...section, '', ...after].join('\n');
  // Runs of four or more newlines shrink to three, which leaves at most two empty lines. This
  // applies to the whole document, not only to the new section.
  return `${next.replaceAll(/\n{4,}/g, '\n\n\n').trimEnd()}\n`;
}

const withSavedLines = (index: string, lines: string[]) => replaceMemoryIndexSection(index, SAVED, lines.join('\n'));

/** Its heading stands in line `start`, and the next section begins in line `end`. */
function sectionOf(text: string, name: string): { start: number; end: number; body: string[] } | undefined {
  const lines = text.split(/\r?\n/);
  // Case and extra spaces do not matter, so `##  urgent memory` is found as well and no second
  // section is made for it.
  const heading = new RegExp(`^##\\s+${escapeRegExp(name)}\\s*$`, 'i');
  const start = lines.findIndex((line) => heading.test(line));
  if (start === -1) return undefined;
  // A `### ` heading does not end the section, because white space must follow the second sign.
  const next = lines.findIndex((line, at) => at > start && /^##\s/.test(line));
  const end = next === -1 ? lines.length : next;
  const body = lines.slice(start + 1, end);
  while (body.at(-1)?.trim() === '') body.pop();
  return { start, end, body };
}

/**
 * The dash and the spaces around it must be the same as in `entryLine`; if one changes alone,
 * saved entries are no longer found and get doubled.
 */
const isEntryOf = (filename: string) => (line: string) =>
  line.startsWith('- [') && line.includes(`](./${filename}) — `);

function entryLine(filename: string, title: string, content: string): string {
  // Brackets and line breaks would break the link or the single line, so they become spaces. If
  // nothing is left, as with the title `[]`, the filename without its ending is shown.
  const label = title.replaceAll(/[\r\n[\]]/g, ' ').trim() || filename.replace(/\.md$/, '');
  const text = noteBody(content).replaceAll(/\s+/g, ' ').trim();
  return `- [${label}](./${filename}) — ${readBoundedTextWindow(text, 0, SUMMARY_CHARS).text}`;
}
