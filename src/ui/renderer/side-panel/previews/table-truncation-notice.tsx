/*
 * Turns the truncation flags of a parsed table into one status line, or into nothing when no flag
 * is set. Each flag that is set adds one translated text, with its numbers written in the user's
 * locale, and the texts are joined by a dot.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { TABLE_PREVIEW_LIMITS, type TableDocument } from './table-document.ts';

/** Says what of a table is not shown. */
export function TableTruncationNotice({ document }: { document: TableDocument }) {
  const { t, locale } = useI18n();
  const { format, sheetNames, totalSheets, sheetsTruncated, sheet } = document;
  const { rows, totalRows, totalColumns, rowsTruncated, columnsTruncated, cellsTruncated } = sheet;
  const isPart = (format === 'csv' || format === 'tsv') && rowsTruncated; // only the beginning of the file was read
  const part = (name: string, shown: number, total: number) =>
    t(`chatPreviewRail.table${name}Truncated`, {
      shown: shown.toLocaleString(locale),
      total: total.toLocaleString(locale),
    });
  // A flag that is not set leaves false here, which the filter drops. The shown columns are
  // counted on the first row, which is enough because parseDelimitedTable pads its rows to one
  // width; without rows the count is 0.
  const parts = [
    sheetsTruncated && part('Sheets', sheetNames.length, totalSheets),
    rowsTruncated && part(isPart ? 'PrefixRows' : 'Rows', rows.length, totalRows),
    columnsTruncated && part(isPart ? 'PrefixColumns' : 'Columns', rows[0]?.length ?? 0, totalColumns),
    cellsTruncated &&
      t('chatPreviewRail.tableCellsTruncated', { chars: TABLE_PREVIEW_LIMITS.maxCellChars.toLocaleString(locale) }),
  ].filter((text) => text !== false);
  if (parts.length === 0) return null;
  return (
    <p
      role="status"
      data-testid="chat-side-panel-table-truncated"
      className="shrink-0 border-b border-warning/25 bg-warning/8 px-3 py-1 text-meta"
    >
      {parts.join(' · ')}
    </p>
  );
}
