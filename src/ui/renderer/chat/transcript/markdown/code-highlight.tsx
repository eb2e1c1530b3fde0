/*
 * Colours code in the page with lowlight, fetching the highlighter and each grammar when a block
 * first needs them. useCodeHighlight finds the shared LazyPart of a language, waits for its
 * highlight function and runs it in idle time, keeping the tree in state. highlightedToViews then
 * turns such a tree into React spans. Whatever fails or is missing on the way yields undefined,
 * which means plain text.
 */
import { Fragment, type ReactNode, useEffect, useState } from 'react';
import { grammarIdOf, loadGrammar } from './code-grammars.ts';
import { LazyPart, useLazyPart } from './lazy-part.ts';

export interface HighlightedText {
  type: 'text';
  value?: unknown;
}

export interface HighlightedElement {
  type: 'element';
  properties?: { className?: unknown };
  children: readonly HighlightedNode[];
}

export type HighlightedNode = HighlightedText | HighlightedElement | { type: string };

export interface HighlightedTree {
  children: readonly HighlightedNode[];
}

const MAX_HIGHLIGHTED_CHARS = 100_000;

const core = new LazyPart(async () => (await import('./highlighter-core.ts')).createLowlight());
const grammars = new Map<string, LazyPart<(text: string) => HighlightedTree>>();

/**
 * Each id keeps one LazyPart for the page, so blocks in "ts" and "tsx" share a grammar. The hook
 * also needs the same object at each drawing, or it would subscribe and request anew.
 */
function grammarOf(language: string | undefined) {
  const id = grammarIdOf(language);
  if (!id) return undefined;
  if (!grammars.has(id)) grammars.set(id, new LazyPart(() => register(id)));
  return grammars.get(id);
}

async function register(id: string) {
  // A failed request of the core does not reject, as LazyPart swallows it; hence the check below.
  // Throwing there makes the grammar's own LazyPart forget the attempt, so a later view can try
  // again.
  const [, grammar] = await Promise.all([core.request(), loadGrammar(id)]);
  const highlighter = core.current();
  if (!highlighter) throw new Error('The highlighter could not be loaded.');
  highlighter.register(id, grammar);
  return (text: string) => highlighter.highlight(id, text) as HighlightedTree;
}

// Colours come after the text: a long block costs more than a frame, so it waits until the page has nothing to do.
export function useCodeHighlight(language: string | undefined, text: string): HighlightedTree | undefined {
  const grammar = grammarOf(text.length > MAX_HIGHLIGHTED_CHARS ? undefined : language);
  const highlight = useLazyPart(grammar);
  const [done, setDone] = useState<{ text: string; highlight: unknown; tree: HighlightedTree | undefined }>();
  useEffect(() => {
    if (!highlight) return undefined;
    return whenIdle(() => setDone({ text, highlight, tree: attempt(() => highlight(text)) }));
  }, [highlight, text]);
  // The state may still hold the tree of an earlier text or grammar. It counts only if both match,
  // so old code is never shown under new text.
  return highlight && done?.highlight === highlight && done.text === text ? done.tree : undefined;
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined; // a grammar that fails on this text leaves it plain
  }
}

function whenIdle(work: () => void): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(work);
    return () => clearTimeout(timer);
  }
  // On a busy page the work runs after a second at the latest. Cancelling matters when the text
  // changes first: the outdated run is dropped.
  const request = requestIdleCallback(work, { timeout: 1000 });
  return () => cancelIdleCallback(request);
}

/** Nothing but text and spans with colour classes can come out of a highlighter. */
export function highlightedToViews(nodes: readonly HighlightedNode[], keyPrefix = 'h'): ReactNode[] {
  return nodes.map((node, index) => {
    const key = `${keyPrefix}-${index}`;
    if (!isElement(node)) return <Fragment key={key}>{plainText(node)}</Fragment>;
    return (
      <span key={key} className={colourClasses(node.properties?.className)}>
        {highlightedToViews(node.children, key)}
      </span>
    );
  });
}

const isElement = (node: HighlightedNode): node is HighlightedElement => node.type === 'element';

/**
 * Keeps only classes that start with "hljs-", so a tree cannot bring in other styles of the page.
 */
function colourClasses(className: unknown): string | undefined {
  if (!Array.isArray(className)) return undefined;
  const colours = className.filter((name) => typeof name === 'string' && name.startsWith('hljs-'));
  return colours.join(' ') || undefined;
}

/**
 * A string value wins over children; a node with neither, or with a value such as 7, gives an
 * empty string.
 */
export function plainText(node: unknown): string {
  const { value, children } = node as { value?: unknown; children?: readonly unknown[] };
  if (typeof value === 'string') return value;
  return children?.map(plainText).join('') ?? '';
}
