import type { TableFormat } from '../../../../shared/preview-formats.ts';

/** How much of a table is shown. */
export const TABLE_PREVIEW_LIMITS = { maxRows: 1_000, maxColumns: 200, maxCellChars: 2_000 } as const;

/** One window of one sheet. */
export interface TableSheet {
  rows: readonly (readonly string[])[];
  /** Where the window begins in the sheet. */
  firstRow: number;
  firstColumn: number;
  totalRows: number;
  totalColumns: number;
  rowsTruncated: boolean;
  columnsTruncated: boolean;
  cellsTruncated: boolean;
}

export interface TableDocument {
  format: TableFormat;
  sheetNames: readonly string[];
  totalSheets: number;
  sheetsTruncated: boolean;
  sheet: TableSheet;
}

/** The name of a column: A to Z, then AA and on. */
export function columnLetters(index: number): string {
  let letters = '';
  for (let n = index + 1; n > 0; n = Math.floor((n - 1) / 26)) {
    letters = String.fromCharCode(65 + ((n - 1) % 26)) + letters;
  }
  return letters;
}

export const rowNumberWidth = (lastRow: number): number => Math.max(36, 8 * String(lastRow).length + 16);

/** A table that is written as plain text. `isPart` says that the file goes on behind the text. */
export function parseDelimitedTable(text: string, format: 'csv' | 'tsv', isPart: boolean): TableDocument {
  const { maxRows, maxColumns, maxCellChars } = TABLE_PREVIEW_LIMITS;
  const all = parseRows(text.replace(/^\ufeff/, ''), format === 'tsv' ? '\t' : separatorOf(text));
  if (isPart) all.pop(); // its end is not there
  const totalColumns = all.reduce((most, { length }) => Math.max(most, length), 0);
  const columns = Math.min(totalColumns, maxColumns);
  let cellsTruncated = false;
  const cut = (cell: string) => {
    if (cell.length <= maxCellChars) return cell;
    cellsTruncated = true;
    return cell.slice(0, maxCellChars);
  };
  const rows = all
    .slice(0, maxRows)
    .map((row) => Array.from({ length: columns }, (_, column) => cut(row[column] ?? '')));
  return {
    format,
    sheetNames: [format.toUpperCase()],
    totalSheets: 1,
    sheetsTruncated: false,
    sheet: {
      rows,
      firstRow: 0,
      firstColumn: 0,
      totalRows: all.length,
      totalColumns,
      rowsTruncated: isPart || all.length > maxRows,
      columnsTruncated: totalColumns > maxColumns,
      cellsTruncated,
    },
  };
}

/** Where the comma is the decimal sign, programs write semicolons. */
function separatorOf(text: string): ',' | ';' {
  const [line] = text.split('\n', 1);
  const count = (separator: string) => line!.split(separator).length;
  return count(';') > count(',') ? ';' : ',';
}

function parseRows(text: string, separator: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let at = 0;
  while (at < text.length) {
    const { cell, end } = text[at] === '"' ? quotedCell(text, at) : plainCell(text, at, separator);
    row.push(cell);
    at = end;
    if (text[at] === separator) {
      at += 1;
      if (at < text.length) continue;
      row.push(''); // the last line ends with an empty cell
    }
    rows.push(row);
    row = [];
    at += text.startsWith('\r\n', at) ? 2 : 1;
  }
  return rows;
}

function quotedCell(text: string, start: number): { cell: string; end: number } {
  let end = start + 1;
  while (end < text.length) {
    if (text[end] !== '"') end += 1;
    else if (text[end + 1] === '"') end += 2;
    else break;
  }
  return { cell: text.slice(start + 1, end).replaceAll('""', '"'), end: end + 1 };
}

function plainCell(text: string, start: number, separator: string): { cell: string; end: number } {
  let end = start;
  while (end < text.length && text[end] !== separator && text[end] !== '\n' && text[end] !== '\r') end += 1;
  return { cell: text.slice(start, end), end };
}
