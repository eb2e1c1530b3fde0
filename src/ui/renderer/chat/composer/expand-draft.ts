import { formatFileReference } from '../../../../shared/file-references.ts';
import type { ComposerAttachment, FileAttachment, PasteAttachment } from './composer-attachment.ts';
import { inlineTokens, occupiedRanges } from './inline-tokens.ts';

/**
 * The message that a draft stands for. The draft is read once from start to end, so nothing that a token brings in is
 * ever taken for a token itself.
 */
export function expandDraft(draft: string, attachments: readonly ComposerAttachment[], mentionFiles = true): string {
  const { ranges, markersHold } = occupiedRanges(draft);
  let message = '';
  let copied = 0;
  for (const { start, end, kind, n } of inlineTokens(draft)) {
    if (ranges.some((range) => start >= range.start && start < range.end)) continue;
    const attachment = attachments.find((candidate) => candidate.kind === kind && candidate.n === n);
    let text: string | undefined;
    if (attachment?.kind === 'paste') text = pastedTextBlock(attachment);
    // The main process refuses a message with a broken marker, whatever else it says.
    else if (attachment?.kind === 'file' && markersHold) text = fileMention(attachment, mentionFiles);
    if (text === undefined) continue;
    message += draft.slice(copied, start) + text;
    copied = end;
  }
  return message + draft.slice(copied);
}

function fileMention({ n, path, location }: FileAttachment, mentionFiles: boolean): string | undefined {
  if (location) return formatFileReference(n, { path, ...location });
  return mentionFiles ? `[File #${n} — path: ${path}]` : undefined;
}

const pastedTextBlock = ({ n, lines, text }: PasteAttachment): string =>
  `\n\n----- Pasted text #${n} (${lines} lines) -----\n${text}\n----- end Pasted text #${n} -----\n\n`;

export type SentAttachment =
  | { type: 'image'; image: string; mimeType: string; width: number; height: number; bytes: number }
  | { type: 'text'; text: string };

/** What travels beside the text. Files and pasted text live in it. */
export function sentAttachments(attachments: readonly ComposerAttachment[]): SentAttachment[] {
  const images = attachments.filter((attachment) => attachment.kind === 'image');
  const resources = attachments.filter((attachment) => attachment.kind === 'resource');
  return [
    ...images.map(({ dataUrl: image, mimeType, width, height, bytes }) => {
      return { type: 'image' as const, image, mimeType, width, height, bytes };
    }),
    ...resources.map(({ text }) => ({ type: 'text' as const, text })),
  ];
}
