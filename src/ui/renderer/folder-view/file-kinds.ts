/*
 * Sorts files by name into a few kinds, and gives each kind its text key and icon. Nothing is read
 * from the file: the extension decides, through the word lists here and the format and grammar
 * lookups of other modules.
 */
import { extensionOf, previewDocumentFormatOf, previewPageFormatOf } from '../../../shared/preview-formats.ts';
import { grammarIdOf } from '../chat/transcript/markdown/code-grammars.ts';
import type { IconName } from '../kit/icon.tsx';

export type FileKind =
  | 'markdown'
  | 'log'
  | 'image'
  | 'table'
  | 'pdf'
  | 'page'
  | 'database'
  | 'design'
  | 'code'
  | 'text'
  | 'unknown';

/**
 * The record type demands an entry for each kind, so a new one does not compile until it has a
 * label and an icon.
 */
export const FILE_KINDS: Readonly<Record<FileKind, { label: string; icon: IconName }>> = {
  markdown: { label: 'folderView.kindMarkdown', icon: 'document' },
  log: { label: 'folderView.kindLog', icon: 'document' },
  image: { label: 'folderView.kindImage', icon: 'image' },
  table: { label: 'folderView.kindTable', icon: 'table' },
  pdf: { label: 'folderView.kindPdf', icon: 'document' },
  page: { label: 'folderView.kindPage', icon: 'document' },
  database: { label: 'folderView.kindDatabase', icon: 'database' },
  design: { label: 'folderView.kindDesign', icon: 'palette' },
  code: { label: 'folderView.kindCode', icon: 'code' },
  text: { label: 'folderView.kindText', icon: 'document' },
  unknown: { label: 'folderView.kindUnknown', icon: 'file' },
};

const words = (text: string): ReadonlySet<string> => new Set(text.split(' '));
const IMAGES = words('png jpg jpeg gif webp bmp ico avif svg tif tiff heic');
const DATABASES = words('db sqlite sqlite3 db3 mdb accdb');
const DESIGNS = words('fig sketch psd ai xd indd afdesign');
const TEXTS = words('txt text rst adoc lock');

/**
 * The first match wins, so the order matters: svg is an image before a grammar is asked for, and a
 * word of TEXTS counts as text only when no grammar knows it. No extension, or one that nothing
 * knows, gives 'unknown'.
 */
export function fileKindOf(name: string): FileKind {
  const extension = extensionOf(name);
  if (extension === undefined) return 'unknown';
  if (extension === 'md' || extension === 'markdown') return 'markdown';
  if (extension === 'log') return 'log';
  if (IMAGES.has(extension)) return 'image';
  if (previewDocumentFormatOf(name)) return 'table';
  const page = previewPageFormatOf(name);
  if (page) return page === 'pdf' ? 'pdf' : 'page';
  if (DATABASES.has(extension)) return 'database';
  if (DESIGNS.has(extension)) return 'design';
  if (grammarIdOf(extension)) return 'code';
  return TEXTS.has(extension) ? 'text' : 'unknown';
}
