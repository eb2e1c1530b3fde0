import type { ReactNode } from 'react';
import { projectSlug } from '../projects/project-slug.ts';
import type { RowRange } from './row-window.ts';
import type { TreeRow } from './tree-rows.ts';

interface Drawing {
  rows: readonly TreeRow[];
  /** In rem, where each row begins. */
  offsets: readonly number[];
  range: RowRange;
  /** Rows that are drawn wherever they are: the one with the focus, the title of the section in sight. */
  kept: readonly number[];
  draw: (index: number) => ReactNode;
}

/** The rows in sight, with room for all others. What belongs to a project, page or terminal stands in a group. */
export function drawRows(drawing: Drawing, start = 0, end = drawing.rows.length): ReactNode[] {
  const { rows, offsets, range, kept, draw } = drawing;
  const isDrawn = (from: number, to: number) =>
    (range.from < to && from < range.to) || kept.some((index) => from <= index && index < to);
  const drawn: ReactNode[] = [];
  let room = 0;
  const flush = (before: string) => {
    if (room > 0) drawn.push(<div key={`room:${before}`} role="presentation" style={{ height: `${room}rem` }} />);
    room = 0;
  };
  const add = (from: number, to: number, key: string, node: () => ReactNode) => {
    if (isDrawn(from, to)) {
      flush(key);
      drawn.push(node());
    } else {
      room += offsets[to]! - offsets[from]!;
    }
  };
  for (let index = start; index < end;) {
    const row = rows[index]!;
    const first = index + 1;
    const next = groupEnd(rows, index, end);
    add(index, first, row.key, () => draw(index));
    if (next > first) {
      add(first, next, `${row.key}:group`, () => (
        <div key={`${row.key}:group`} role="group" data-testid={groupTestId(row)}>
          {drawRows(drawing, first, next)}
        </div>
      ));
    }
    index = next;
  }
  flush('end');
  return drawn;
}

const isSurface = (row: TreeRow) => row.type === 'entry' && row.entry.kind === 'surface';

function groupEnd(rows: readonly TreeRow[], index: number, end: number): number {
  const { type, level } = rows[index]!;
  let next = index + 1;
  if (type !== 'group' && !isSurface(rows[index]!)) return next;
  while (next < end && rows[next]!.level > level) next += 1;
  return next;
}

function groupTestId(row: TreeRow): string | undefined {
  if (row.type === 'group') return `sidebar-project-group-${projectSlug(row.project.projectRoot)}`;
  return row.type === 'entry' && row.entry.kind === 'surface'
    ? `sidebar-surface-chats-${row.entry.surface.tabId}`
    : undefined;
}
