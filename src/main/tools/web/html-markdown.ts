/*
 * Turns a parsed HTML tree into Markdown by rendering each node to a string from the leaves up,
 * and tidies the whole at the end. Indents, quote marks and code blocks travel through the text as
 * control characters, because the tidying would destroy real spaces and change code. The title and
 * base address are read first, since links depend on the base. A budget shared by all nodes pays
 * for the text handled at each level; once it is spent, the page is given as plain text instead.
 */
import { type HtmlElement, type HtmlNode, parseHtmlTree } from './html-tree.ts';

// Pages as Markdown: what an agent needs of a page without what its author needs for the look of it.

/** Stand in the text until all is tidied, and then for a space and for the beginning of a quoted line. */
const INDENT = '\u0001';
/**
 * A control character is not white space to trim, so it survives the tidying of each enclosing
 * block.
 */
const QUOTE = '\u0002';
/** Around the number of a code block, which goes in last, untouched. */
const CODE = '\u0003';

const LEAST_BUDGET = 4_000_000;

interface MarkdownRenderContext {
  readonly baseUrl: URL | undefined;
  readonly codeBlocks: string[];
  /**
   * An object and not a number, so that all nodes draw on the same remainder.
   */
  readonly budget: { left: number };
}

export interface MarkdownPage {
  readonly title?: string;
  readonly markdown: string;
}

const setOf = (names: string): ReadonlySet<string> => new Set(names.split(' '));

const SKIPPED = setOf(
  'script style template svg canvas iframe object embed audio video datalist select textarea noembed noframes',
);
const BLOCKS = setOf(
  'address article aside body center details dialog div dl fieldset figcaption figure footer form header hgroup ' +
    'html legend main menu nav p section summary tr',
);
const EMPHASIS: Readonly<Record<string, string>> = {
  ...{ strong: '**', b: '**', em: '_', i: '_' },
  ...{ s: '~~', del: '~~', strike: '~~' },
};

class BudgetError extends Error {}

export function htmlToMarkdown(html: string, pageUrl?: string): MarkdownPage {
  // oxlint-disable-next-line no-control-regex
  const root = parseHtmlTree(html.replace(/[\x01-\x03]/g, ''));
  // Control characters that serve as marks were removed from the source above, so a page cannot
  // forge them. The title is read before rendering so that the plain-text way out has it too.
  const { title, baseUrl } = headOf(root, pageUrl);
  // Pages below 500,000 characters get the fixed minimum; one of 1,000,000 gets 8,000,000.
  const budget = { left: Math.max(LEAST_BUDGET, 8 * html.length) };
  const page = title ? { title } : {};
  try {
    const context = { baseUrl, codeBlocks: [], budget };
    return { ...page, markdown: finish(renderChildren(root, context), context.codeBlocks) };
  } catch (error) {
    // Only the exhausted budget leads to plain text. Any other error is a real one and goes on to
    // the caller.
    if (!(error instanceof BudgetError)) throw error;
    return { ...page, markdown: htmlPlainText(root) };
  }
}

function headOf(root: HtmlElement, pageUrl: string | undefined): { title?: string; baseUrl: URL | undefined } {
  let title: string | undefined;
  let baseUrl = pageUrl === undefined ? undefined : (URL.parse(pageUrl) ?? undefined);
  for (const node of walk(root)) {
    if (node.kind === 'text') continue;
    const href = node.name === 'base' ? node.attrs.get('href') : undefined;
    // A relative base is resolved against the address known so far, and one that cannot be parsed
    // leaves that address in force.
    if (href !== undefined) baseUrl = URL.parse(href, baseUrl?.href) ?? baseUrl;
    // An empty string is not nullish, so a blank first title still keeps later ones out; the
    // return below then omits it.
    if (node.name === 'title') title ??= inline(textOf(node));
  }
  return { ...(title && { title }), baseUrl };
}

function* walk(root: HtmlElement): Generator<HtmlNode> {
  // An own stack instead of recursion, so deep nesting cannot exhaust the call stack. Children are
  // pushed from last to first and thus come out in document order.
  const left: HtmlNode[] = [root];
  for (let node = left.pop(); node; node = left.pop()) {
    yield node;
    if (node.kind === 'element')
      for (let at = node.children.length - 1; at >= 0; at -= 1) left.push(node.children[at]!);
  }
}

const textOf = (element: HtmlElement): string => {
  let text = '';
  for (const node of walk(element)) if (node.kind === 'text') text += node.text;
  return text;
};

function finish(text: string, codeBlocks: readonly string[]): string {
  // The order matters: block trims lines and merges spaces, so indents put in as spaces before it
  // would be lost.
  const tidy = block(text).replaceAll(QUOTE, '> ').replaceAll(INDENT, ' ');
  // Cuts the blank that an empty quoted line would keep, giving ">" and not "> ". Code goes in
  // only after this, so its own trailing blanks stay.
  const lines = tidy.split('\n').map((line) => line.trimEnd());
  // oxlint-disable-next-line no-control-regex
  return lines.join('\n').replace(/\x03(\d+)\x03/g, (_mark, index: string) => codeBlocks[Number(index)] ?? '');
}

function spend({ budget }: MarkdownRenderContext, work: number): void {
  // The extra 1 makes empty nodes cost something, so a page of nothing but tags uses up the budget
  // too.
  budget.left -= work + 1;
  if (budget.left < 0) throw new BudgetError('The page takes too much work.');
}

/** For text that belongs on one line. */
const inline = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** No spaces around lines, and at most one empty line between two others. */
function block(text: string): string {
  const kept: string[] = [];
  for (const raw of text.split('\n')) {
    const line = raw.trim().replace(/ {2,}/g, ' ');
    // An empty line is kept only after one with text, which drops leading ones and merges runs. At
    // most one can remain at the end, and it is removed below.
    if (line !== '' || (kept.length > 0 && kept.at(-1) !== '')) kept.push(line);
  }
  if (kept.at(-1) === '') kept.pop();
  return kept.join('\n');
}

/**
 * Neighbouring blocks both bring empty lines; the surplus is merged by block later on, so no
 * caller needs to know what stands beside it.
 */
const apart = (text: string): string => (text === '' ? '' : `\n\n${text}\n\n`);

const renderChildren = ({ children }: HtmlElement, context: MarkdownRenderContext): string =>
  children.map((child) => renderHtmlNode(child, context)).join('');

function inlineChildren(node: HtmlElement, context: MarkdownRenderContext): string {
  const text = renderChildren(node, context);
  // The same text is charged again at each level that rescans it. This makes deep nesting, where
  // the work grows with depth times length, run out of budget.
  spend(context, text.length);
  return inline(text);
}

function blockChildren(node: HtmlElement, context: MarkdownRenderContext): string {
  const text = renderChildren(node, context);
  spend(context, text.length);
  return block(text);
}

export function renderHtmlNode(node: HtmlNode, context: MarkdownRenderContext): string {
  if (node.kind === 'text') {
    spend(context, node.text.length);
    // Merged but not trimmed, because a space at the edge may be the only one between this text
    // and its neighbour.
    return node.text.replace(/\s+/g, ' ');
  }
  spend(context, 0);
  const { name } = node;
  if (name === 'title' || SKIPPED.has(name)) return '';
  // Asks for an own property, so that a tag named like an inherited one, such as "constructor",
  // finds no marker.
  const marker = Object.hasOwn(EMPHASIS, name) ? EMPHASIS[name] : undefined;
  if (marker) return renderEmphasis(node, marker, context);
  switch (name) {
    case 'h1':
    case 'h2':
    case 'h3':
    case 'h4':
    case 'h5':
    case 'h6': {
      const text = inlineChildren(node, context);
      // An empty heading yields the empty string and leaves no bare number signs.
      return text && apart(`${'#'.repeat(Number(name[1]))} ${text}`);
    }
    case 'br':
      return '\n';
    case 'hr':
      return apart('---');
    case 'code':
    case 'kbd':
    case 'samp':
    case 'tt':
      // Takes the bare text, because Markdown marks inside code would be shown as they are.
      return renderInlineCode(textOf(node), context);
    case 'pre':
      return renderCodeBlock(node, context);
    case 'a':
      return renderLink(node, context);
    case 'img':
      return renderImage(node, context);
    case 'ul':
    case 'ol':
      return renderHtmlList(node, context);
    case 'li':
      // Only for an item outside a list; items in a list are read by renderHtmlList, which knows
      // their marker.
      return apart(`- ${blockChildren(node, context)}`);
    case 'blockquote': {
      const text = blockChildren(node, context);
      // Marks the start of every line, empty ones included, which keeps the paragraphs in one
      // quote. An inner quote already has its mark and gets another in front: "> > b".
      return text && apart(text.replace(/^/gm, QUOTE));
    }
    case 'table':
      return renderHtmlTable(node, context);
    case 'dt':
      return `\n\n**${inlineChildren(node, context)}**\n`;
    case 'dd':
      // Two placeholders and not two spaces, which the tidying would trim from the start of the
      // line.
      return `\n${INDENT}${INDENT}${inlineChildren(node, context)}\n`;
    default:
      // Unknown and inline tags vanish and leave their content in the running text.
      return BLOCKS.has(name) ? apart(renderChildren(node, context)) : renderChildren(node, context);
  }
}

/** Spaces stay outside the marks, where they separate words. What holds whole blocks cannot be marked. */
function renderEmphasis(node: HtmlElement, marker: string, context: MarkdownRenderContext): string {
  const text = renderChildren(node, context);
  spend(context, text.length);
  const inner = inline(text);
  // Returned with its spaces and line breaks, since they still separate words or blocks around it.
  if (inner === '' || text.includes('\n\n')) return text;
  // In "a<b> bold </b>b" the spaces move outside and give "a **bold** b"; inside the marks they
  // would keep Markdown from seeing emphasis.
  const before = /^\s/.test(text) ? ' ' : '';
  const after = /\s$/.test(text) ? ' ' : '';
  return `${before}${marker}${inner}${marker}${after}`;
}

const longestRun = (text: string): number =>
  (text.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 0);

function renderInlineCode(text: string, context: MarkdownRenderContext): string {
  spend(context, text.length);
  const code = inline(text);
  if (code === '') return '';
  // One backtick longer than any run inside, so the code cannot close it. For "a `b`" the longest
  // run is 1 and the fence has two, with a space because the code ends in a backtick.
  const fence = '`'.repeat(longestRun(code) + 1);
  const space = code.startsWith('`') || code.endsWith('`') ? ' ' : '';
  return `${fence}${space}${code}${space}${fence}`;
}

function renderCodeBlock(node: HtmlElement, context: MarkdownRenderContext): string {
  const text = textOf(node);
  spend(context, text.length);
  // Drops one line break after the opening tag, which HTML ignores there as well, but keeps the
  // indent of the first line.
  const code = text.replace(/^\n/, '').trimEnd();
  if (code === '') return '';
  // At least three backticks; code that holds a run of three gets four.
  const fence = '`'.repeat(Math.max(2, longestRun(code)) + 1);
  // push returns the new length, so one less is the index of this block.
  const index = context.codeBlocks.push(`${fence}${languageOf(node)}\n${code}\n${fence}`) - 1;
  return apart(`${CODE}${index}${CODE}`);
}

/** Highlighters find it in the same place. */
function languageOf(pre: HtmlElement): string {
  const inner = pre.children.find((child) => child.kind === 'element' && child.name === 'code');
  // The class of the pre element comes first, so its language wins over that of the code element
  // inside.
  const classes = [pre, inner].map((node) => (node?.kind === 'element' ? node.attrs.get('class') : undefined));
  return /(?:^|\s)(?:language|lang)-([\w+#.-]{1,30})(?=\s|$)/.exec(classes.join(' '))?.[1] ?? '';
}

const LINKED_PROTOCOLS = new Set(['http:', 'https:', 'mailto:']);

function targetOf(reference: string | undefined, { baseUrl }: MarkdownRenderContext): string | undefined {
  // A relative address without a base cannot be parsed and gives null, so a link keeps its text
  // and loses its target.
  const url = reference === undefined ? null : URL.parse(reference, baseUrl?.href);
  if (!url || !LINKED_PROTOCOLS.has(url.protocol)) return undefined;
  // Brackets and blanks could end the Markdown target early, so "(2)" becomes "%282%29".
  return url.href.replace(/[()<>\s]/g, (character) => `%${character.charCodeAt(0).toString(16).padStart(2, '0')}`);
}

function renderLink(node: HtmlElement, context: MarkdownRenderContext): string {
  const text = inlineChildren(node, context);
  const target = targetOf(node.attrs.get('href'), context);
  if (target === undefined || text === '') return text;
  // The title is written between double quotes, so those inside it become single ones.
  const title = inline(node.attrs.get('title') ?? '').replaceAll('"', "'");
  spend(context, target.length + title.length);
  return `[${text}](${target}${title && ` "${title}"`})`;
}

function renderImage({ attrs }: HtmlElement, context: MarkdownRenderContext): string {
  const alternative = inline(attrs.get('alt') ?? '');
  const target = targetOf(attrs.get('src'), context);
  spend(context, alternative.length + (target?.length ?? 0));
  // Without a usable target the alternative text remains as plain text; without that text the
  // image leaves nothing.
  return alternative && target ? `![${alternative.replace(/[[\]]/g, String.raw`\$&`)}](${target})` : alternative;
}

export function renderHtmlList(list: HtmlElement, context: MarkdownRenderContext): string {
  const first = parseInt(list.attrs.get('start') ?? '', 10);
  // Tested for NaN and not for falsehood, so a list that starts at 0 keeps its number.
  let number = Number.isNaN(first) ? 1 : first;
  const items: string[] = [];
  for (const child of list.children) {
    if (child.kind === 'text') continue;
    const isItem = child.name === 'li';
    // Content placed directly in the list without an item, such as a nested list, is treated as an
    // item of its own.
    const content = isItem ? blockChildren(child, context) : block(renderHtmlNode(child, context));
    if (!isItem && content === '') continue;
    const marker = list.name === 'ol' ? `${number}. ` : '- ';
    number += 1;
    // Later lines are indented by the width of the marker: three for "9. " and four for "10. ". A
    // line break followed by another is passed over, so empty lines stay empty.
    items.push(marker + content.replace(/\n(?!\n)/g, `\n${INDENT.repeat(marker.length)}`));
  }
  return apart(items.join('\n'));
}

interface TableParts {
  caption: string;
  readonly rows: string[][];
  stray: string;
}

export function renderHtmlTable(table: HtmlElement, context: MarkdownRenderContext): string {
  const parts: TableParts = { caption: '', rows: [], stray: '' };
  readTable(table, parts, context);
  const { caption, rows, stray } = parts;
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0);
  if (width === 0) return stray;
  // Charged before the rows are built. One row of 20,000 cells above 20,000 short ones would come
  // to about 1.6 billion, which stops it here.
  spend(context, 4 * width * rows.length); // one long row makes all others as long
  const lineOf = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_none, at) => cells[at] ?? '').join(' | ')} |`;
  // Markdown tables need a header, so the first row serves as one whether or not its cells are
  // header cells.
  const [header, ...others] = rows.map(lineOf);
  const lines = [header, lineOf(Array<string>(width).fill('---')), ...others].join('\n');
  // Text found between rows has no place in a Markdown table and goes in front of it.
  return stray + apart(caption ? `${caption}\n\n${lines}` : lines);
}

function readTable(node: HtmlElement, parts: TableParts, context: MarkdownRenderContext): void {
  for (const child of node.children) {
    const name = child.kind === 'element' ? child.name : '';
    if (child.kind === 'text') readStray(child, parts, context);
    else if (['thead', 'tbody', 'tfoot'].includes(name)) readTable(child, parts, context);
    else if (name === 'caption') parts.caption = inlineChildren(child, context);
    else if (name === 'tr') parts.rows.push(readRow(child, parts, context));
    else if (name !== 'colgroup' && name !== 'col') readStray(child, parts, context);
  }
}

function readRow(row: HtmlElement, parts: TableParts, context: MarkdownRenderContext): string[] {
  const cells: string[] = [];
  for (const child of row.children) {
    if (child.kind === 'element' && (child.name === 'td' || child.name === 'th')) {
      // A cell has to stay on one line, so its blocks are joined by spaces. A bar inside it is
      // escaped, or it would begin another column.
      cells.push(inline(blockChildren(child, context)).replaceAll('|', String.raw`\|`));
    } else readStray(child, parts, context);
  }
  return cells;
}

function readStray(node: HtmlNode, parts: TableParts, context: MarkdownRenderContext): void {
  // White space between the tags of a table is layout of the source and is dropped.
  if (node.kind === 'element' || node.text.trim() !== '') parts.stray += renderHtmlNode(node, context);
}

/** For a page that would take too much work. */
export function htmlPlainText(root: HtmlElement): string {
  let text = '';
  // Visits each node once, without recursion and without the budget, so it can finish the pages on
  // which rendering gave up.
  const left: HtmlNode[] = [root];
  for (let node = left.pop(); node; node = left.pop()) {
    if (node.kind === 'text') text += node.text;
    else if (node.name !== 'title' && !SKIPPED.has(node.name)) {
      // A break before a block is enough to part it from what precedes it; text that follows a
      // block directly joins its last line.
      if (BLOCKS.has(node.name) || node.name === 'br' || node.name === 'li') text += '\n';
      for (let at = node.children.length - 1; at >= 0; at -= 1) left.push(node.children[at]!);
    }
  }
  const lines = text.split('\n').map((line) => line.replace(/[ \t\f\v\r]+/g, ' ').trim());
  // Empty lines are removed first, so each remaining line becomes a paragraph of its own.
  return lines.filter((line) => line !== '').join('\n\n');
}
