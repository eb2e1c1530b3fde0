/*
 * Reads HTML text from left to right in one pass and builds a tree of elements and text under one
 * root. The scan jumps from one "<" to the next; what lies between becomes text, and each piece of
 * markup tells where the scan goes on. A stack of open elements holds the state: its last entry
 * takes the next node, a start tag may first end some of them, and an end tag cuts the stack back.
 * A tag that cannot be read stays in the tree as text.
 */
import { decodeHtmlEntities } from './html-entities.ts';

// A page as a tree, whatever its author left open or closed wrongly. The work grows with the length of the page and not
// faster: pages are written by strangers.

export interface HtmlElement {
  readonly kind: 'element';
  readonly name: string;
  readonly attrs: ReadonlyMap<string, string>;
  readonly children: HtmlNode[];
}

export interface HtmlText {
  readonly kind: 'text';
  /**
   * Grows while parsing: the pieces of "a < b" arrive one by one and end up in one node.
   */
  text: string;
}

export type HtmlNode = HtmlElement | HtmlText;

/** Deeper elements stand beside each other, so that a walk may go down the tree by calling itself. */
const MAX_DEPTH = 200;
/** How many times its own length a page may have searched for the ends of its tags; what is left then is text. */
const TAG_SCANS_PER_CHARACTER = 8;

const setOf = (names: string): ReadonlySet<string> => new Set(names.split(' '));

/**
 * A start tag outside this set ends an open head; text does not.
 */
const HEAD_ELEMENTS = setOf('head base basefont bgsound link meta noframes noscript script style template title');
const CLOSES_PARAGRAPH = setOf(
  'address article aside blockquote center details dialog dir div dl fieldset figcaption figure footer form ' +
    'h1 h2 h3 h4 h5 h6 header hgroup hr main menu nav ol p pre section summary table ul',
);
/**
 * Markup inside these is not read. They run to their own end tag and are not put on the stack.
 */
const RAW_TEXT = setOf('title textarea script style xmp iframe noembed noframes');
const VOID = setOf('area base br col embed hr img input link meta param source track wbr');

/**
 * Ends the nearest open element of the first name, unless a barrier is met on the way up. An li in
 * a nested ul meets that ul first, so the outer li stays open.
 */
type ImplicitEnd = readonly [closed: string, ...barriers: string[]];

/**
 * A tr needs no rule for the cells in it: ending the old tr drops them from the stack as well.
 */
const IMPLICIT_ENDS: Readonly<Record<string, readonly ImplicitEnd[]>> = {
  li: [['li', 'ul', 'ol', 'table']],
  dt: [
    ['dt', 'dl'],
    ['dd', 'dl'],
  ],
  dd: [
    ['dt', 'dl'],
    ['dd', 'dl'],
  ],
  tr: [['tr', 'table']],
  td: [
    ['td', 'tr', 'table'],
    ['th', 'tr', 'table'],
  ],
  th: [
    ['td', 'tr', 'table'],
    ['th', 'tr', 'table'],
  ],
};

export function parseHtmlTree(html: string): HtmlElement {
  return new TreeBuilder(html).build();
}

const element = (name: string, attrs: ReadonlyMap<string, string> = new Map()): HtmlElement => ({
  kind: 'element',
  name,
  attrs,
  children: [],
});

class TreeBuilder {
  readonly #html: string;
  readonly #root = element('#root');
  /**
   * The root keeps index 0 and is not closed, so there is a last entry to add to. No tag can take
   * its name, as tag names start with a letter.
   */
  readonly #open: HtmlElement[] = [this.#root];
  #scansLeft: number;

  constructor(html: string) {
    this.#html = html;
    this.#scansLeft = TAG_SCANS_PER_CHARACTER * html.length;
  }

  build(): HtmlElement {
    const html = this.#html;
    let at = 0;
    while (at < html.length) {
      const start = html.indexOf('<', at);
      // The budget is looked at between tags and not within one, so the last search may overdraw
      // it. Without it, a page full of tags with no end would be searched to its end from each of
      // them.
      if (start === -1 || this.#scansLeft <= 0) {
        this.#addText(html.slice(at));
        break;
      }
      this.#addText(html.slice(at, start));
      at = this.#readMarkup(start);
    }
    return this.#root;
  }

  /** Answers where the scan goes on. */
  #readMarkup(start: number): number {
    const html = this.#html;
    // Has to come before the next check, which would end a comment at its first ">". A comment
    // that is not closed takes the rest of the page.
    if (html.startsWith('<!--', start)) return this.#behind('-->', start + 4);
    if (html[start + 1] === '!' || html[start + 1] === '?') return this.#behind('>', start + 2);
    TAG_NAME.lastIndex = start;
    const match = TAG_NAME.exec(html);
    const end = match ? this.#tagEnd(start + match[0].length) : -1;
    const attributes = match && end !== -1 ? html.slice(start + match[0].length, end) : undefined;
    // Only the "<" becomes text, and what follows it is scanned again. A quote without "=" before
    // it does not hold up the search for the end, so a tag with the attribute it's finds its ">"
    // and fails only here.
    if (!match || attributes === undefined || !hasWholeStrings(attributes)) {
      this.#addText('<');
      return start + 1;
    }
    const name = match[2]!.toLowerCase();
    if (match[1]) {
      this.#close(name);
      return end + 1;
    }
    return this.#start(name, attributes, end + 1);
  }

  #behind(mark: string, from: number): number {
    const at = this.#html.indexOf(mark, from);
    return at === -1 ? this.#html.length : at + mark.length;
  }

  /**
   * A search that fails has walked to the end of the page and is charged for all of it.
   */
  #tagEnd(from: number): number {
    const end = findTagEnd(this.#html, from);
    this.#scansLeft -= (end === -1 ? this.#html.length : end) - from;
    return end;
  }

  #start(name: string, attributes: string, next: number): number {
    // Implied ends come first, since the parent is whatever element is last on the stack after
    // them.
    if (!HEAD_ELEMENTS.has(name)) this.#close('head');
    if (CLOSES_PARAGRAPH.has(name)) this.#close('p', ['table', 'li', 'blockquote', 'td', 'th']);
    for (const [closed, ...barriers] of IMPLICIT_ENDS[name] ?? []) this.#close(closed, barriers);

    const started = element(name, parseAttributes(attributes));
    this.#open.at(-1)!.children.push(started);
    if (RAW_TEXT.has(name)) return this.#readRawText(started, next);
    // The root counts in the length, so up to 200 elements are open below it. One that is not
    // pushed gets no children, and what follows goes to its parent.
    const isClosed = VOID.has(name) || attributes.trimEnd().endsWith('/') || this.#open.length > MAX_DEPTH;
    if (!isClosed) this.#open.push(started);
    return next;
  }

  /**
   * The name is one of RAW_TEXT, so it needs no escaping in the pattern. Without an end tag the
   * rest of the page is the text. Only a title has its entities decoded.
   */
  #readRawText({ name, children }: HtmlElement, from: number): number {
    const endTag = new RegExp(`</${name}`, 'gi');
    endTag.lastIndex = from;
    const end = endTag.exec(this.#html)?.index ?? this.#html.length;
    const text = this.#html.slice(from, end);
    if (text !== '') children.push({ kind: 'text', text: name === 'title' ? decodeHtmlEntities(text) : text });
    return end === this.#html.length ? end : this.#behind('>', end);
  }

  /** Together with everything that was opened in it. */
  #close(name: string, barriers: readonly string[] = []): void {
    // With root, div, b and i open, closing div leaves the root alone. An end tag that matches
    // nothing open changes nothing.
    for (let at = this.#open.length - 1; at > 0; at -= 1) {
      const open = this.#open[at]!.name;
      if (open === name) {
        this.#open.length = at;
        return;
      }
      if (barriers.includes(open)) return;
    }
  }

  #addText(raw: string): void {
    if (raw === '') return;
    const text = decodeHtmlEntities(raw);
    const { children } = this.#open.at(-1)!;
    // Also joins what a comment or a stray end tag had parted.
    const last = children.at(-1);
    if (last?.kind === 'text') last.text += text;
    else children.push({ kind: 'text', text });
  }
}

/** Where the tag is closed, or -1. A ">" in the value of an attribute does not close it. */
export function findTagEnd(html: string, from: number): number {
  let isValue = false;
  for (let at = from; at < html.length; at += 1) {
    const character = html[at]!;
    if (character === '>') return at;
    // A quote opens a string only behind "=", with or without space between. In b="x>y"> the quote
    // at 2 jumps to its mate at 6, and the ">" at 7 is the end.
    if (isValue && (character === '"' || character === "'")) {
      at = html.indexOf(character, at + 1);
      if (at === -1) return -1;
      isValue = false;
    } else if (character === '=') isValue = true;
    else if (!isSpace(character)) isValue = false;
  }
  return -1;
}

/**
 * Sticky: it matches only at lastIndex, which has to be set before each use.
 */
const TAG_NAME = /<(\/?)([a-zA-Z][a-zA-Z0-9:-]*)/y;

const isSpace = (character: string): boolean => character <= ' ';

/** Each quote has its mate. */
function hasWholeStrings(attributes: string): boolean {
  const quote = /["']/g;
  for (let opening = quote.exec(attributes); opening; opening = quote.exec(attributes)) {
    const closing = attributes.indexOf(opening[0], quote.lastIndex);
    if (closing === -1) return false;
    quote.lastIndex = closing + 1;
  }
  return true;
}

const ATTRIBUTE = /([^\s=/"'<>]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/g;

/**
 * The first of two equal names wins, compared in lower case; an attribute without a value gets an
 * empty one.
 */
function parseAttributes(text: string): ReadonlyMap<string, string> {
  const attrs = new Map<string, string>();
  for (const [, name, ...values] of text.matchAll(ATTRIBUTE)) {
    const key = name!.toLowerCase();
    if (!attrs.has(key)) attrs.set(key, decodeHtmlEntities(values.find((value) => value !== undefined) ?? ''));
  }
  return attrs;
}
