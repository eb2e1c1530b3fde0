import type { TreeRow } from './tree-rows.ts';

/** What each column before a row draws: a line that goes on, a branch from it, its last branch, or nothing. */
export type Guide = 'line' | 'mid' | 'last' | 'blank';

export function treeGuides(rows: readonly TreeRow[]): Guide[][] {
  const goesOn: boolean[] = [];
  const guides = rows.toReversed().map(({ level }) => {
    const columns = Array.from({ length: level - 1 }, (_, column): Guide => {
      const more = goesOn[column + 2] ?? false;
      if (column === level - 2) return more ? 'mid' : 'last';
      return more ? 'line' : 'blank';
    });
    goesOn.length = level;
    goesOn[level] = true;
    return columns;
  });
  return guides.reverse();
}
