import type { HighlightedNode, HighlightedTree } from '../../chat/transcript/markdown/code-highlight.tsx';

/** A piece of a line in one colour. */
export interface CodeRun {
  text: string;
  className?: string;
}

/** A highlighter colours the text as a whole. Here it becomes lines, each with the colours that it lies in. */
export function linesOfTree({ children }: HighlightedTree): CodeRun[][] {
  const lines: CodeRun[][] = [[]];
  const walk = (node: HighlightedNode, inherited: string | undefined): void => {
    if ('children' in node) {
      const className = coloursOf(node.properties?.className) || inherited;
      for (const child of node.children) walk(child, className);
      return;
    }
    const text = 'value' in node && typeof node.value === 'string' ? node.value : '';
    for (const [index, piece] of text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (piece) lines.at(-1)!.push({ text: piece, ...(inherited && { className: inherited }) });
    }
  };
  for (const child of children) walk(child, undefined);
  return lines;
}

export const linesOfText = (text: string): CodeRun[][] =>
  text.split(/\r\n|\r|\n/).map((line) => (line ? [{ text: line }] : []));

function coloursOf(className: unknown): string {
  const names = Array.isArray(className) ? className : [];
  return names.filter((name) => typeof name === 'string' && name.startsWith('hljs-')).join(' ');
}
