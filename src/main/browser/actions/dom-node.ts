/**
 * Holds one node of a DOM tree and turns its flat attribute list into a map by name: `id`, `a`,
 * `href`, `b` gives id=a and href=b.
 */
export interface DomNode {
  readonly nodeName: string;
  readonly nodeType?: number;
  readonly nodeValue?: string;
  readonly backendNodeId?: number;
  /** Names and values in turn. */
  readonly attributes?: readonly string[];
  readonly children?: readonly DomNode[];
}

export function attributesOf({ attributes = [] }: DomNode): ReadonlyMap<string, string> {
  const found = new Map<string, string>();
  for (let i = 0; i < attributes.length; i += 2) found.set(attributes[i] ?? '', attributes[i + 1] ?? '');
  return found;
}
