import { USAGE_COST_COLUMNS } from '../../../shared/models/usage-summary.ts';

const COLUMNS = ['date', 'vendor', 'model', ...USAGE_COST_COLUMNS] as const;

/** The table as the window shows it, row by row. */
export function usageCsv(rows: readonly Readonly<Record<string, unknown>>[]): string {
  return [COLUMNS.join(','), ...rows.map((row) => COLUMNS.map((column) => cell(row[column])).join(','))].join('\n');
}

function cell(value: unknown): string {
  const text = JSON.stringify(value ?? '') ?? '""';
  // A table knows no escapes: there a quote is written twice.
  return text.startsWith('"')
    ? `"${text.slice(1, -1).replace(/\\(.)/g, (escape, char) => (char === '"' ? '""' : escape))}"`
    : text;
}
