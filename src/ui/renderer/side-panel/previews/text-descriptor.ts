import { extensionOf } from '../../../../shared/preview-formats.ts';

export interface TextDescriptor {
  text: string;
  /** Its extension says what language the text is in. */
  filename?: string;
  /** The text is the first part of a longer file. */
  truncated?: boolean;
}

export const isMarkdown = ({ filename }: TextDescriptor): boolean =>
  /^(?:md|markdown)$/.test((filename && extensionOf(filename)) || '');

const LABELS: Readonly<Record<string, string>> = {
  xlsx: 'Excel',
  xls: 'Excel',
  pptx: 'PowerPoint',
  ts: 'TypeScript',
  tsx: 'TypeScript',
  js: 'JavaScript',
  jsx: 'JavaScript',
  md: 'Markdown',
  txt: 'Text',
  py: 'Python',
  rs: 'Rust',
  go: 'Go',
  yml: 'YAML',
};

export function documentFormatLabel(name: string): string {
  const extension = extensionOf(name);
  if (extension === undefined) return 'Text';
  return Object.hasOwn(LABELS, extension) ? LABELS[extension]! : extension.toUpperCase();
}
