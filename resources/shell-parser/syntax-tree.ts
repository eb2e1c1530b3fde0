/** A node of the syntax tree. Positions are byte offsets; which fields it has depends on its type. */
export interface ParserNode {
  Type?: string;
  Pos?: { Offset: number };
  End?: { Offset: number };
  [field: string]: unknown;
}

export const nodesOf = (value: unknown): ParserNode[] => (Array.isArray(value) ? (value as ParserNode[]) : []);

/** The text of a literal, backslashes included; empty for what is no literal. */
export function literalText(value: unknown): string {
  const text = (value as ParserNode | undefined)?.Value;
  return typeof text === 'string' ? text : '';
}
