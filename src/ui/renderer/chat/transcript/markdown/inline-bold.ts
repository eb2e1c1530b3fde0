// Markdown closes bold text only at certain neighbours, which words of languages without spaces between them often miss:
// "**굵게**는" stays as it was typed. What the parser left is mended here.
export interface TextNode {
  type: 'text';
  value: string;
}

export interface StrongNode {
  type: 'strong';
  children: TextNode[];
}

const MARKER = '**';

export function splitInlineBold(text: string): (TextNode | StrongNode)[] {
  const nodes: (TextNode | StrongNode)[] = [];
  const addText = (start: number, end: number) => {
    if (end > start) nodes.push({ type: 'text', value: text.slice(start, end) });
  };
  let from = 0;
  let hasBold = false;
  for (;;) {
    const open = text.indexOf(MARKER, from);
    const inside = open + MARKER.length;
    const close = open === -1 ? -1 : text.indexOf(MARKER, inside);
    if (close === -1) break;
    const inner = text.slice(inside, close);
    if (inner === '' || inner !== inner.trim()) {
      addText(from, inside); // the second marker can still open a pair
      from = inside;
      continue;
    }
    addText(from, open);
    nodes.push({ type: 'strong', children: [{ type: 'text', value: inner }] });
    hasBold = true;
    from = close + MARKER.length;
  }
  if (!hasBold) return [{ type: 'text', value: text }];
  addText(from, text.length);
  return nodes;
}

interface TreeNode {
  type: string;
  value?: string;
  children?: TreeNode[];
  position?: { start: { offset?: number }; end: { offset?: number } };
}

export const repairInlineBold = () => repair;

function repair(node: TreeNode): void {
  if (!node.children) return;
  if (node.children.some(hasMarkers)) {
    node.children = node.children.flatMap((child): TreeNode[] =>
      hasMarkers(child) ? splitInlineBold(child.value!) : [child],
    );
  }
  node.children.forEach(repair);
}

/** A text that is shorter than its source held escapes: its markers are meant to be seen. */
function hasMarkers({ type, value, position }: TreeNode): boolean {
  if (type !== 'text' || !value?.includes(MARKER)) return false;
  return !position || position.end.offset! - position.start.offset! === value.length;
}
