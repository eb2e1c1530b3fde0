// What a reader would read of a page, without its menus and frames.
import { type AccessibilityNode, walkDocument } from './accessibility.ts';

const MAX_CHARS = 200_000;
/** Their text is their name when they have no children of their own. */
const LEAVES = new Set(['heading', 'paragraph', 'link']);

export function readableText(nodes: readonly AccessibilityNode[]): { text: string; truncated: boolean } {
  const reached = new Set<AccessibilityNode>();
  // The first walk only gathers what can be reached. A child outside the walk doesn't count below,
  // so a link whose children are all out of reach still speaks by its own name.
  walkDocument(nodes, null, (node) => (reached.add(node), null));
  const reachedIds = new Set([...reached].map(({ nodeId }) => nodeId));
  const withRole = (role: string) => [...reached].filter((node) => !node.ignored && node.role?.value === role);
  // The first kind found wins, and all its nodes become roots: two articles are both read. Without
  // nodes there are no roots, and the text is empty.
  const roots =
    [withRole('main'), withRole('article'), [...reached].slice(0, 1)].find((found) => found.length > 0) ?? [];

  const lines: string[] = [];
  const read = new Set<AccessibilityNode>();
  for (const root of roots)
    walkDocument(
      nodes,
      null,
      (node) => {
        // Roots can lie within each other, such as an article in an article, so what was read
        // under one is not said again under the next.
        if (read.has(node)) return null;
        read.add(node);
        const role = node.role?.value ?? '';
        const isLeaf = !node.childIds?.some((id) => reachedIds.has(id));
        const speaks = role === 'StaticText' || (LEAVES.has(role) && isLeaf);
        const line = !node.ignored && speaks ? (node.name?.value ?? '').replaceAll(/\s+/g, ' ').trim() : '';
        if (line && line !== lines.at(-1)) lines.push(line);
        return null;
      },
      root,
    );
  const text = lines.join('\n');
  return text.length <= MAX_CHARS ? { text, truncated: false } : { text: cut(text), truncated: true };
}

const cut = (text: string) => {
  // Cutting between the halves of a surrogate pair would leave a broken character, so the cut
  // moves back by one.
  const end = /[\uD800-\uDBFF]/.test(text.charAt(MAX_CHARS - 1)) ? MAX_CHARS - 1 : MAX_CHARS;
  return text.slice(0, end);
};
