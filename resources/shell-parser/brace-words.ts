import { literalText, type ParserNode } from './syntax-tree.ts';

/** Whether Bash may make several words of this one. Only the places of the signs count: expanding takes all memory. */
export function hasBraceExpansion(parts: readonly ParserNode[]): boolean {
  const text = parts.map((part) => (part.Type === 'Lit' ? literalText(part).replace(/\\[^]/g, '_') : '_')).join('');
  const open = text.indexOf('{');
  if (open < 0) return false;
  const separators = [text.indexOf(',', open), text.indexOf('..', open)].filter((index) => index > 0);
  return separators.length > 0 && text.lastIndexOf('}') > Math.min(...separators);
}
