import { pastedTextRanges, parseFileReferences, type TextRange } from '../../../../shared/file-references.ts';
import type { ComposerAttachment } from './composer-attachment.ts';

export interface InlineToken extends TextRange {
  kind: ComposerAttachment['kind'];
  n: number;
}

const KINDS = { Image: 'image', File: 'file', 'Pasted text': 'paste', Resource: 'resource' } as const;
const TOKEN = /\[(?:(Image|File|Resource|Pasted text) #(\d+)|(Pasted text) #(\d+)\s+\+\d+\s+lines)\]/g;

export function inlineTokenOf(attachment: ComposerAttachment): string {
  switch (attachment.kind) {
    case 'image':
      return `[Image #${attachment.n}]`;
    case 'file':
      return `[File #${attachment.n}]`;
    case 'paste':
      return `[Pasted text #${attachment.n} +${attachment.lines} lines]`;
    case 'resource':
      return `[Resource #${attachment.n}]`;
  }
}

/** Every token of the text, in order, wherever it stands. */
export function inlineTokens(text: string): InlineToken[] {
  return [...text.matchAll(TOKEN)].map((match) => {
    const kind = KINDS[(match[1] ?? match[3]) as keyof typeof KINDS];
    return { kind, n: Number(match[2] ?? match[4]), start: match.index, end: match.index + match[0].length };
  });
}

export const hasTokenOf = (tokens: readonly InlineToken[], { kind, n }: ComposerAttachment): boolean =>
  tokens.some((token) => token.kind === kind && token.n === n);

/** The token that Backspace takes as a whole: the caret stands inside it or right behind it. */
export const tokenBefore = (text: string, caret: number): InlineToken | undefined =>
  inlineTokens(text).find(({ start, end }) => caret > start && caret <= end);

/** What would mean something if it stood in the draft. */
export const looksLikeMarker = (text: string): boolean => /\[(?:Image|File|Pasted text|Resource) #\d+/.test(text);

/** Highest number that the text already uses, in tokens and in what came from an earlier message. */
export const highestNumberIn = (text: string): number =>
  Math.max(
    0,
    ...[...text.matchAll(/(?:Image|File|Pasted text|Resource) #(\d{1,9})/g)].map((match) => Number(match[1])),
  );

/** Where a token is only part of something else: a marker, or text that was pasted in an earlier message. */
export function occupiedRanges(text: string): { ranges: TextRange[]; markersHold: boolean } {
  const pasted = pastedTextRanges(text);
  try {
    return { ranges: [...pasted, ...parseFileReferences(text)], markersHold: true };
  } catch {
    return { ranges: pasted, markersHold: false };
  }
}
