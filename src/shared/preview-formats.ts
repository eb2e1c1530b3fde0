// The documents that the application can draw by itself: tables cell by cell, paged ones page by page.
const TABLE_FORMATS = ['csv', 'tsv', 'xlsx', 'xls', 'ods'] as const;
const PAGE_FORMATS = ['pptx', 'pdf', 'docx', 'odt', 'hwp', 'hwpx'] as const;
export type TableFormat = (typeof TABLE_FORMATS)[number];
export type PageFormat = (typeof PAGE_FORMATS)[number];

/** What follows the last dot of the name, in small letters. A name that only begins with a dot has none. */
export function extensionOf(path: string): string | undefined {
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
  const dot = name.lastIndexOf('.');
  return dot > 0 && dot < name.length - 1 ? name.slice(dot + 1).toLowerCase() : undefined;
}

export const previewDocumentFormatOf = (path: string): TableFormat | undefined =>
  TABLE_FORMATS.find((format) => format === extensionOf(path));

export const previewPageFormatOf = (path: string): PageFormat | undefined =>
  PAGE_FORMATS.find((format) => format === extensionOf(path));
