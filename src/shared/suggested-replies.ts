// The model may close its answer with a block that proposes the user's next message. The chat offers the proposal by
// itself; nobody should see the block, not even the first letters of its tag while the answer streams.
const OPEN_TAG = /<\s*suggested_replies\s*>/;
const CLOSE_TAG = /<\s*\/\s*suggested_replies\s*>/;
const PLAIN_OPEN_TAG = '<suggested_replies>';
const MAX_HELD_BACK = 64;
const MAX_REPLY_CHARS = 80;
/** What the model copies from the example instead of filling it in. */
const PLACEHOLDER = /^(?:\{[^{}]*\}|<[^<>]*>|\.\.\.|…)$/;

export interface SuggestedRepliesFilter {
  /** Answers what of the text so far may be shown now. */
  feed(chunk: string): string;
  finish(): { trailing: string; suggestedReply: string | null };
}

export function createStreamingFilter(): SuggestedRepliesFilter {
  let pending = '';
  let captured: string | undefined;
  return {
    feed(chunk) {
      if (captured !== undefined) {
        captured += chunk;
        return '';
      }
      const text = pending + chunk;
      const tag = OPEN_TAG.exec(text);
      if (tag) {
        captured = text.slice(tag.index);
        pending = '';
        return withoutTrailingLineFeeds(text.slice(0, tag.index));
      }
      const released = text.length - partialOpenTagLength(text);
      pending = text.slice(released);
      return text.slice(0, released);
    },
    finish: () =>
      captured === undefined
        ? { trailing: pending, suggestedReply: null }
        : { trailing: '', suggestedReply: parseSuggestedReply(captured) },
  };
}

export function couldGrowIntoOpenTag(text: string): boolean {
  return text.startsWith('<') && PLAIN_OPEN_TAG.startsWith(text.replace(/\s+/g, ''));
}

export function partialOpenTagLength(text: string): number {
  const end = text.slice(-MAX_HELD_BACK);
  for (let at = end.indexOf('<'); at !== -1; at = end.indexOf('<', at + 1)) {
    if (couldGrowIntoOpenTag(end.slice(at))) return end.length - at;
  }
  return 0;
}

export function parseSuggestedReply(text: string): string | null {
  const block = nextBlock(text);
  if (block?.content === undefined) return null;
  const lines = block.content.split('\n').map((line) => line.replace(/^[\s\-•*]+/, '').trim());
  return lines.find((line) => line !== '' && line.length <= MAX_REPLY_CHARS && !PLACEHOLDER.test(line)) ?? null;
}

export function stripSuggestedReplies(text: string): string {
  let kept = '';
  let rest = text;
  for (let block = nextBlock(rest); block; block = nextBlock(rest)) {
    kept += withoutTrailingLineFeeds(block.before);
    rest = block.after.trimStart();
  }
  return (kept + rest).trimEnd();
}

/** An unclosed block has no content, and nothing comes after it. */
function nextBlock(text: string): { before: string; content?: string; after: string } | undefined {
  const open = OPEN_TAG.exec(text);
  if (!open) return undefined;
  const before = text.slice(0, open.index);
  const inside = text.slice(open.index + open[0].length);
  const close = CLOSE_TAG.exec(inside);
  if (!close) return { before, after: '' };
  return { before, content: inside.slice(0, close.index), after: inside.slice(close.index + close[0].length) };
}

function withoutTrailingLineFeeds(text: string): string {
  let end = text.length;
  while (text[end - 1] === '\n') end -= 1;
  return text.slice(0, end);
}
