const OPEN = '<summary>';
const CLOSE = '</summary>';

// A routine ends its answer with a summary for its own records. People who read the conversation don't see it.

/** Where the block begins, or -1. With `partial`, one that is still being written counts too. */
export function finalSummaryStart(text: string, partial = false): number {
  const start = text.lastIndexOf(OPEN);
  if (start === -1) return -1;
  const before = text.slice(0, start);
  const isInFence = (before.match(/^[^\S\n]*```/gm)?.length ?? 0) % 2 === 1;
  if (isInFence || /<details[^>]*>\s*$/i.test(before)) return -1;
  const end = text.indexOf(CLOSE, start);
  if (end === -1) return partial ? start : -1;
  return text.slice(end + CLOSE.length).trim() === '' ? start : -1;
}

export function routineSummaryOf(text: string): string | null {
  const start = finalSummaryStart(text);
  return start === -1 ? null : text.slice(start + OPEN.length, text.indexOf(CLOSE, start)).trim();
}

export function stripRoutineSummary(text: string, { partial = false }: { partial?: boolean } = {}): string {
  const start = finalSummaryStart(text, partial);
  return start === -1 ? text : text.slice(0, start).trimEnd();
}
