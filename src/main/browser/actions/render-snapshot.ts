// A page as text: one line for each thing in it, with a name for what an agent can act on.
import { type AccessibilityNode, walkDocument } from './accessibility.ts';
import { type BrowserRefTable, type PageIdentity, pageUrlOf } from './ref-table.ts';
import type { SelectOption } from './select-options.ts';

const DEFAULT_MAX_CHARS = 30_000;

/**
 * A few roles, such as gridcell and img, are also in the next list. Whether a node is shown is
 * asked first, so these get a ref only when they have a name.
 */
const INTERACTIVE = new Set(
  `button Canvas checkbox combobox DisclosureTriangle gridcell group image img link listbox menuitem menuitemcheckbox
  menuitemradio option radio scrollbar searchbox slider spinbutton switch tab textbox treeitem Video Audio`.split(
    /\s+/,
  ),
);
/** Without a name they are mere boxes. */
const NAMED_ONLY = new Set(
  `article banner cell complementary contentinfo figure generic gridcell image img LayoutTable LayoutTableCell
  LayoutTableRow LineBreak LabelText Legend list listitem ListMarker main navigation none paragraph presentation region row rowgroup
  section Section sectionfooter sectionheader strong emphasis table`.split(/\s+/),
);
const SHOWN_PROPERTIES = new Set(
  `busy checked disabled expanded focused haspopup hasPopup invalid level modal pressed readonly required selected`.split(
    ' ',
  ),
);

export interface SnapshotOptions {
  readonly interactive?: boolean | undefined;
  /** Only what has changed since the last one of the kind. */
  readonly delta?: boolean | undefined;
  readonly maxChars?: number | undefined;
  readonly selectOptions?: ReadonlyMap<number, readonly SelectOption[]>;
  /** Nothing stands for a frame that has none. */
  readonly frameOrigins?: readonly (string | null)[];
}

export interface RenderedSnapshot {
  text: string;
  truncated: boolean;
  refCount: number;
  delta: boolean;
}

/** On one line, and told from what is not the page's. */
export const quote = (text: string): string =>
  JSON.stringify(text.replaceAll(/\s+/g, ' ').trim()).replaceAll(/[\u0085\u2028\u2029]/g, ' ');

export function renderSnapshot(
  refs: BrowserRefTable,
  tabId: string,
  page: PageIdentity,
  nodes: readonly AccessibilityNode[],
  {
    interactive = false,
    delta = false,
    maxChars = DEFAULT_MAX_CHARS,
    selectOptions,
    frameOrigins = [],
  }: SnapshotOptions,
): RenderedSnapshot {
  // The mark is taken off the address, so a jump within the page keeps its refs. Another address,
  // loader or document starts with an empty state, and its elements get new refs.
  const state = refs.tabState(tabId, { ...page, pageUrl: pageUrlOf(page.pageUrl) });
  const lines: string[] = [];
  const used = new Set<string>();
  walkDocument(nodes, 0, (node, depth) => {
    // A hidden node hands on its own depth, so its children move up to its level instead of
    // vanishing: a button in an ignored box is still listed.
    if (!isShown(node)) return depth;
    const ref = isInteractive(node) ? refs.refFor(state, node) : undefined;
    if (interactive && ref === undefined) return depth;
    if (ref !== undefined) used.add(ref);
    lines.push(`${'  '.repeat(depth)}- ${lineOf(node, ref, selectOptions?.get(node.backendDOMNodeId ?? -1))}`);
    // The depth never grows in an interactive snapshot, which makes it a flat list without
    // indentation.
    return interactive ? depth : depth + 1;
  });
  for (const origin of frameOrigins)
    lines.push(`- iframe ${origin === null ? 'opaque origin' : quote(origin)} [contents omitted; no refs]`);

  const kind = interactive ? 'interactive' : 'full';
  const previous = state.lastLines[kind];
  // The full list is kept on every call, with or without delta and before the text is cut, so the
  // next comparison covers the whole page. Each kind is compared only with its own kind.
  state.lastLines[kind] = lines;
  const shown = delta && previous ? changesBetween(previous, lines) : lines;
  const { text, truncated } = cutAtLine(shown.join('\n'), maxChars);
  // The first snapshot of a kind has nothing to compare with: it gives the whole page and says
  // delta is false, even when changes were asked for.
  return { text, truncated, refCount: used.size, delta: delta && previous !== undefined };
}

function isShown({ ignored, role, name }: AccessibilityNode): boolean {
  const kind = role?.value ?? '';
  if (ignored || !kind || kind === 'InlineTextBox') return false;
  // A name is enough to show any other role. Without one, text and the roles that are mere boxes
  // drop out, while an unnamed button stays, since it can still be used.
  return Boolean(name?.value) || !(kind === 'StaticText' || NAMED_ONLY.has(kind));
}

const isTrue = (value: unknown) => value === true || value === 'true';

// What can have the keyboard is meant to be used, whatever its author made it of.
const isInteractive = ({ role, properties }: AccessibilityNode): boolean =>
  INTERACTIVE.has(role?.value ?? '') ||
  (role?.value !== 'RootWebArea' &&
    (properties ?? []).some(({ name, value }) => name === 'focusable' && isTrue(value.value)));

function lineOf(node: AccessibilityNode, ref?: string, options?: readonly SelectOption[]): string {
  const name = node.name?.value ?? '';
  const parts = [node.role?.value ?? ''];
  if (name) parts.push(quote(name));
  for (const { name: property, value } of node.properties ?? []) {
    if (!SHOWN_PROPERTIES.has(property)) continue;
    // A true property is a bare mark, such as [focused], and others carry their value, such as
    // [level=1]. False, null and undefined are left out, also when false comes as a string.
    if (isTrue(value.value)) parts.push(`[${property}]`);
    else if (value.value !== false && value.value !== 'false' && (value.value ?? undefined) !== undefined)
      parts.push(`[${property}=${String(value.value)}]`);
  }
  if (ref !== undefined) parts.push(`[ref=${ref}]`);
  // The escape means the same to a JSON parser, but no literal < from an option gets into the
  // text.
  if (options) parts.push(`options=${JSON.stringify(options).replaceAll('<', '\\u003c')}`);
  const given = node.value?.value;
  const value = typeof given === 'string' || typeof given === 'number' ? String(given) : '';
  // A value that only repeats the name is left out. The number 0 is shown, because it has become
  // the string "0" by then.
  return parts.join(' ') + (value && value !== name ? `: ${quote(value)}` : '');
}

/**
 * Lines are compared with their indentation, which is trimmed only for display, so an element that
 * moved to another depth appears as both removed and added. Order and repetition play no part.
 * What is gone comes before what is new.
 */
function changesBetween(before: readonly string[], now: readonly string[]): string[] {
  const [old, fresh] = [new Set(before), new Set(now)];
  const changes = [
    ...before.filter((line) => !fresh.has(line)).map((line) => `- ${line.trimStart()}`),
    ...now.filter((line) => !old.has(line)).map((line) => `+ ${line.trimStart()}`),
  ];
  return changes.length > 0 ? changes : ['(no changes since the previous snapshot)'];
}

/** A line that is cut in the middle could name another element. */
function cutAtLine(text: string, maxChars: number): { text: string; truncated: boolean } {
  // The search starts at maxChars itself, so a last line that fits exactly is kept. When not even
  // the first line fits, no line break is found and the text is empty.
  if (text.length <= maxChars) return { text, truncated: false };
  return { text: text.slice(0, Math.max(0, text.lastIndexOf('\n', maxChars))), truncated: true };
}
