// The system prompt lets the model add two marks to an answer: a title for the conversation, and the hint that this is
// a good moment to compact it. Both are meant for the host, so nobody gets to read them.
const CHECKPOINT_MARKER = '[[checkpoint]]';
const TITLE_DIRECTIVE = /\[\[title:([^[\]\n]*)\]\]/gi;

const MIN_TITLE_CHARS = 10;
const MAX_TITLE_CHARS = 20;

export interface OutputDirectives {
  cleanedText: string;
  newTitle: string | null;
  checkpointSuggested: boolean;
}

export function cleanAssistantText(text: string): OutputDirectives {
  const checkpointSuggested = text.includes(CHECKPOINT_MARKER);
  const directive = [...text.matchAll(TITLE_DIRECTIVE)].at(-1);
  if (!directive && !checkpointSuggested) return { cleanedText: text, newTitle: null, checkpointSuggested };

  const untitled = directive
    ? text.slice(0, directive.index) + text.slice(directive.index + directive[0].length)
    : text;
  const cleanedText = untitled
    .replaceAll(CHECKPOINT_MARKER, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  const title = directive?.[1]?.trim() ?? '';
  return {
    cleanedText,
    newTitle: title.length >= MIN_TITLE_CHARS ? title.slice(0, MAX_TITLE_CHARS) : null,
    checkpointSuggested,
  };
}
