// The page as screen readers get it, which is how agents read it too.
import type { PageSession } from './page-session.ts';

interface Value {
  readonly value?: unknown;
}

export interface AccessibilityNode {
  readonly nodeId: string;
  readonly parentId?: string;
  readonly childIds?: readonly string[];
  readonly backendDOMNodeId?: number;
  readonly ignored?: boolean;
  readonly role?: { readonly value?: string };
  readonly name?: { readonly value?: string };
  readonly value?: Value;
  readonly properties?: readonly { readonly name: string; readonly value: Value }[];
}

/** Of the main document alone: frames of the page have trees of their own. */
export async function readAccessibilityTree(session: Pick<PageSession, 'send'>): Promise<readonly AccessibilityNode[]> {
  const { nodes } = await session.send('Accessibility.getFullAXTree');
  return nodes;
}

const isOtherDocument = (node: AccessibilityNode, root: AccessibilityNode): boolean => {
  const role = node.role?.value ?? '';
  return role.toLowerCase() === 'iframe' || (role === 'RootWebArea' && node !== root);
};

/** Visits each node of the document once, parents first. What the visit answers is passed on to the children. */
export function walkDocument<Depth>(
  nodes: readonly AccessibilityNode[],
  start: Depth,
  visit: (node: AccessibilityNode, from: Depth) => Depth,
  from = rootOf(nodes),
): void {
  const root = rootOf(nodes);
  if (!root || !from) return;
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const seen = new Set<AccessibilityNode>();
  const open: [AccessibilityNode, Depth][] = [[from, start]];
  for (let next = open.pop(); next; next = open.pop()) {
    const [node, depth] = next;
    if (seen.has(node) || isOtherDocument(node, root)) continue;
    seen.add(node);
    const inner = visit(node, depth);
    for (const id of (node.childIds ?? []).toReversed()) {
      const child = byId.get(id);
      if (child) open.push([child, inner]);
    }
  }
}

export const rootOf = (nodes: readonly AccessibilityNode[]): AccessibilityNode | undefined =>
  nodes.find(({ parentId }) => parentId === undefined);
