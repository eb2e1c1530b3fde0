/*
 * Marks every place where a query occurs in a container, using the browser's CSS highlight
 * registry. Each run of the hook's effect waits a moment, stores its ranges in a shared map under
 * a key of its own, and the one registry entry is rebuilt from the whole map. The cleanup takes
 * the key out and rebuilds again.
 */
import { type RefObject, useEffect } from 'react';
import { escapeRegExp } from '../../../../shared/escape-regexp.ts';

const NAME = 'transcript-search';
const MAX_MARKS = 2_000;
const SETTLE_MS = 60;

/** The look of a mark, for an element around the marked texts. */
export const searchMarksLook =
  '[&::highlight(transcript-search)]:bg-emphasis/25 [&::highlight(transcript-search)]:text-foreground';

const marked = new Map<object, Range[]>();

// Marks matches in drawn answers without touching their elements, which would mean drawing every answer again for each
// letter of a query.
export function useSearchMarks(container: RefObject<HTMLElement | null>, query: string, drawn: unknown): void {
  useEffect(() => {
    if (!query || !globalThis.CSS?.highlights) return undefined;
    // A new object for each run, so the cleanup can remove only what this run found.
    const owner = {};
    const timer = setTimeout(() => {
      if (container.current) marked.set(owner, findRanges(container.current, query));
      showMarks();
    }, SETTLE_MS);
    return () => {
      clearTimeout(timer);
      marked.delete(owner);
      showMarks();
    };
  }, [container, query, drawn]);
}

function showMarks(): void {
  const ranges = [...marked.values()].flat();
  if (ranges.length === 0) CSS.highlights.delete(NAME);
  else CSS.highlights.set(NAME, new Highlight(...ranges));
}

function findRanges(container: HTMLElement, query: string): Range[] {
  const pattern = new RegExp(escapeRegExp(query), 'giu');
  const ranges: Range[] = [];
  for (const area of container.querySelectorAll('[data-search-text]')) {
    // Text nodes are searched one at a time, so a match must lie within a single node.
    const texts = document.createTreeWalker(area, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      for (const match of (texts.currentNode as Text).data.matchAll(pattern)) {
        const range = document.createRange();
        range.setStart(texts.currentNode, match.index);
        range.setEnd(texts.currentNode, match.index + match[0].length);
        // push returns the new length: the search ends at 2,000 ranges for this container.
        if (ranges.push(range) === MAX_MARKS) return ranges;
      }
    }
  }
  return ranges;
}
