/*
 * Draws a sheet as a data grid with row numbers and column letters, and lays the agent's changes
 * over its cells. The sheet may be a section of a larger one, so firstRow and firstColumn turn
 * positions in the grid into positions in the whole sheet. Rows and columns are memoized on the
 * sheet and the changes, and an effect reports each new layout. The grid is as high as its rows
 * need, up to the height of its container.
 */
import 'react-data-grid/lib/styles.css';
import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { type Column, DataGrid, type DataGridHandle } from 'react-data-grid';
import { cn } from '../../kit/class-names.ts';
import { columnLetters, rowNumberWidth, type TableSheet } from './table-document.ts';

/**
 * Used both for the grid and for the sum of its height, which must agree or the last row is cut or
 * followed by a gap.
 */
const ROW_HEIGHT = 24;
const HEADER_HEIGHT = 26;

/** A cell that the agent wrote while the user watches. */
export interface CellChange {
  /** In the sheet, from 0. */
  row: number;
  column: number;
  value: string;
  /**
   * The larger, the newer. The change with the highest number is marked as the current one.
   */
  seq: number;
  advisory: boolean;
}

/**
 * One shared array, because a new default on each render would rebuild the columns and report
 * another layout each time.
 */
const noChanges: readonly CellChange[] = [];

export interface TableDocumentGridProps {
  sheet: Pick<TableSheet, 'rows' | 'firstRow' | 'firstColumn'>;
  label: string;
  changes?: readonly CellChange[];
  /** Called when a new sheet or new changes are laid out. */
  onRendered?: () => void;
}

interface Row {
  /**
   * Position within the given rows, from 0, and not within the whole sheet.
   */
  at: number;
  cells: readonly string[];
}

export function TableDocumentGrid({ sheet, label, changes = noChanges, onRendered }: TableDocumentGridProps) {
  const rows = useMemo(() => sheet.rows.map((cells, at): Row => ({ at, cells })), [sheet]);
  const columns = useMemo(() => columnsOf(sheet, changes), [sheet, changes]);
  const grid = useRef<DataGridHandle>(null);
  const scrollBar = useScrollBarHeight(grid);
  const tell = useEffectEvent(() => onRendered?.());
  // An effect runs after React has committed the grid. A changed callback is in the list too, so a
  // new onRendered is also told.
  useEffect(() => tell(), [sheet, changes, onRendered]);
  return (
    <DataGrid
      ref={grid}
      aria-label={label}
      data-testid="chat-side-panel-table-grid"
      columns={columns}
      rows={rows}
      rowKeyGetter={({ at }) => at}
      rowHeight={ROW_HEIGHT}
      headerRowHeight={HEADER_HEIGHT}
      className="w-full border-0! text-meta!"
      style={{ ...LOOK, blockSize: HEADER_HEIGHT + rows.length * ROW_HEIGHT + scrollBar, maxBlockSize: '100%' }}
    />
  );
}

const LOOK = {
  '--rdg-color': 'hsl(var(--foreground))',
  '--rdg-background-color': 'hsl(var(--background))',
  '--rdg-header-background-color': 'hsl(var(--muted))',
  '--rdg-row-hover-background-color': 'hsl(var(--background))',
  '--rdg-border-color': 'hsl(var(--border-subtle))',
  '--rdg-selection-color': 'hsl(var(--focus-ring))',
  '--rdg-font-size': 'var(--type-size-dense)',
  colorScheme: 'inherit',
} as React.CSSProperties;

function columnsOf(
  { rows, firstRow, firstColumn }: TableDocumentGridProps['sheet'],
  changes: readonly CellChange[],
): Column<Row>[] {
  // The sum is the largest number to be shown: from firstRow 90 with 20 rows it is 110, so there
  // is room for three digits.
  const width = rowNumberWidth(firstRow + rows.length);
  // Keyed by position in the whole sheet. When a cell was changed more than once, the last entry
  // in the array wins.
  const byCell = new Map(changes.map((change) => [`${change.row}:${change.column}`, change]));
  // Starts at -Infinity so that an empty list needs no case of its own.
  const latest = changes.reduce((most, { seq }) => Math.max(most, seq), -Infinity);
  const numbers: Column<Row> = {
    key: 'row-number',
    name: '',
    frozen: true,
    resizable: false,
    width,
    minWidth: width,
    cellClass: 'bg-muted! text-right text-muted-foreground tabular-nums',
    // Adds 1 because people count rows from 1: the first row of a section with firstRow 100 shows
    // 101.
    renderCell: ({ row: { at } }) => firstRow + at + 1,
  };
  // The first row decides how many columns there are. Cells beyond its length in later rows would
  // not be shown, and an empty sheet has only the number column.
  const cells = (rows[0] ?? []).map((_, position): Column<Row> => {
    // With firstColumn 26, position 0 is headed AA.
    const column = firstColumn + position;
    return {
      key: String(position),
      name: columnLetters(column),
      resizable: true,
      width: 120,
      minWidth: 48,
      headerCellClass: 'text-center font-medium! text-muted-foreground',
      renderCell({ row: { at, cells: texts } }) {
        // Changes are stored by sheet position, so the offset is added first: row 5 of a section
        // from 100, in column 2, looks up '105:2'.
        const change = byCell.get(`${firstRow + at}:${column}`);
        if (!change) return texts[position];
        // The value of the change covers the text of the sheet. The key mounts a new element for
        // each seq, even if the same cell is written again.
        return <ChangedCell key={change.seq} change={change} isCurrent={change.seq === latest} />;
      },
    };
  });
  return [numbers, ...cells];
}

/**
 * Shows the new value with a tint, stronger and with a badge for the latest change. The data
 * attributes carry its position in the whole sheet.
 */
function ChangedCell({ change, isCurrent }: { change: CellChange; isCurrent: boolean }) {
  const { row, column, value, advisory } = change;
  return (
    <div
      data-testid="document-cell-change"
      data-row={row}
      data-column={column}
      data-advisory={advisory}
      data-current={isCurrent}
      className={cn('relative -mx-2 h-full px-2', isCurrent ? 'bg-agent/25' : 'bg-agent/8')}
    >
      <span data-testid="document-cell-value">{value}</span>
      {isCurrent && (
        <span
          aria-hidden="true"
          className="absolute top-0 right-0 rounded-bl-code border border-agent/25 bg-popover px-1 text-tiny leading-none"
        >
          Qor
        </span>
      )}
    </div>
  );
}

/** The bar takes its height from the rows, unless the grid is made higher by as much. */
function useScrollBarHeight(grid: { readonly current: DataGridHandle | null }): number {
  const [height, setHeight] = useState(0);
  useLayoutEffect(() => {
    const element = grid.current?.element;
    // Without ResizeObserver the height stays 0 and nothing is added to the grid.
    if (!element || typeof ResizeObserver === 'undefined') return undefined;
    const measure = () => {
      const { borderTopWidth, borderBottomWidth } = getComputedStyle(element);
      const borders = Number.parseFloat(borderTopWidth) + Number.parseFloat(borderBottomWidth);
      // What remains of the outer height after the inner height and the borders is the scroll bar:
      // 200 - 183 - 2 gives 15. Borders that cannot be parsed count as 0, and bars that float
      // above the content give 0.
      setHeight(Math.max(0, Math.round(element.offsetHeight - element.clientHeight - (borders || 0))));
    };
    // Measured at once in a layout effect, so the corrected height is applied before the browser
    // paints.
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [grid]);
  return height;
}
