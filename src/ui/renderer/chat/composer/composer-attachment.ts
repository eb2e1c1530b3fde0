import type { FileReference } from '../../../../shared/file-references.ts';

// What a message carries beside its text. Each has a number, and a token with that number stands in the draft: the user
// moves and deletes the token, the record holds the data behind it.
export const MAX_ATTACHMENTS = 5;

interface Numbered {
  readonly id: string;
  readonly n: number;
}

export interface ImageAttachment extends Numbered {
  readonly kind: 'image';
  readonly path: string;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
  readonly dataUrl: string;
}

/** Lines that the latest turn changed. */
export type FileLocation = Omit<FileReference, 'path'>;

export interface FileAttachment extends Numbered {
  readonly kind: 'file';
  /** For a reference it lies inside the workspace. */
  readonly path: string;
  readonly name: string;
  readonly ext: string;
  readonly bytes: number;
  readonly reference?: true;
  readonly location?: FileLocation;
}

export interface PasteAttachment extends Numbered {
  readonly kind: 'paste';
  readonly text: string;
  readonly lines: number;
  readonly chars: number;
}

export interface ResourceAttachment extends Numbered {
  readonly kind: 'resource';
  readonly uri: string;
  readonly serverId: string;
  /** As the host fenced it. */
  readonly text: string;
  readonly truncated: boolean;
}

export type ComposerAttachment = ImageAttachment | FileAttachment | PasteAttachment | ResourceAttachment;

export function pasteAttachment(n: number, text: string): PasteAttachment {
  const lines = text.split('\n').length;
  return { kind: 'paste', id: `paste-${Date.now()}-${n}`, n, text, lines, chars: text.length };
}

const baseName = (path: string): string => path.split(/[/\\]/).at(-1) || path;
export const isAbsolutePath = (path: string): boolean => /^(?:[/\\]|[A-Za-z]:[/\\])/.test(path);

export function locationLabel({ path, location }: FileAttachment): string | undefined {
  if (!location) return undefined;
  const { startLine, endLine } = location;
  return `${path}:${startLine}${endLine === startLine ? '' : `–${endLine}`}`;
}

export function attachmentLabel(attachment: ComposerAttachment): string {
  switch (attachment.kind) {
    case 'image':
      return `Image #${attachment.n}`;
    case 'file':
      return (
        locationLabel(attachment) ?? (isAbsolutePath(attachment.path) ? baseName(attachment.path) : attachment.path)
      );
    case 'paste':
      return `Pasted text #${attachment.n}`;
    case 'resource':
      return `Resource #${attachment.n}`;
  }
}
