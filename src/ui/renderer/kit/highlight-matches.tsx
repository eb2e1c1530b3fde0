import { Fragment, type ReactNode } from 'react';
import { escapeRegExp } from '../../../shared/escape-regexp.ts';

// Marks every match in a text. The search ignores case without changing the text's length, which lower-casing can do.
export function highlightMatches(text: string, query: string, { caseSensitive = false } = {}): ReactNode {
  if (!text || !query) return null;
  const pattern = new RegExp(escapeRegExp(query), caseSensitive ? 'gu' : 'giu');
  const runs: ReactNode[] = [];
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    if (match.index > end) runs.push(text.slice(end, match.index));
    end = match.index + match[0].length;
    runs.push(
      <mark key={match.index} className="rounded-code bg-emphasis/25 text-foreground">
        {match[0]}
      </mark>,
    );
  }
  if (end < text.length) runs.push(text.slice(end));
  return <Fragment>{runs}</Fragment>;
}
