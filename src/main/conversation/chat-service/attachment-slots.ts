/*
 * Checks the numbered attachment markers in a message against its parsed references and its real
 * attachments, and throws a coded error when numbers clash or limits are passed. It returns
 * nothing, so passing means no throw.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import {
  FILE_REFERENCE_LIMITS,
  type ParsedFileReference,
  pastedTextRanges,
  type TextRange,
} from '../../../shared/file-references.ts';
import type { ChatAttachment } from '../contracts.ts';

/**
 * Matches the start of markers such as "[Image #2]" or "[Pasted text #3 +12 lines]"; the lookahead
 * leaves the ending unconsumed.
 */
const SLOT = /\[(?<kind>File|Image|Pasted text) #(?<n>\d+)(?=\]| — path:|\s+\+\d+\s+lines\])/g;
const PASTED_START = /^----- (?<kind>Pasted text) #(?<n>\d+)/;

/** In the text of a message each attachment has a number. One number names one thing, and there are only so many. */
export function checkAttachmentSlots(
  input: string,
  references: readonly ParsedFileReference[],
  attachments: readonly ChatAttachment[],
): void {
  const pasted = pastedTextRanges(input);
  const taken: TextRange[] = [...references, ...pasted];
  // The end is exclusive. Markers inside a reference or a pasted block are only quoted text and do
  // not count.
  const isFree = (at: number) => !taken.some(({ start, end }) => at >= start && at < end);
  const found = [
    ...[...input.matchAll(SLOT)].filter(({ index }) => isFree(index)),
    ...pasted.map(({ start }) => PASTED_START.exec(input.slice(start, start + 64))!),
  ];
  if (found.length > FILE_REFERENCE_LIMITS.maxOccurrences) throw new CodedError('file-reference-too-large');

  const slots = new Map(references.map(({ n }) => [n, 'File']));
  for (const { groups } of found) {
    const n = Number(groups!['n']);
    const kind = groups!['kind']!;
    // A number may recur with the same kind, but "[Image #1]" beside a file reference numbered 1
    // is refused.
    if (!Number.isSafeInteger(n) || n < 1 || (slots.get(n) ?? kind) !== kind) {
      throw new CodedError('file-reference-invalid');
    }
    slots.set(n, kind);
  }
  const count = (type: ChatAttachment['type']) => attachments.filter((part) => part.type === type).length;
  const imageSlots = [...slots.values()].filter((kind) => kind === 'Image').length;
  // Images beyond the numbered ones are added, and file parts always are. Slots for one File and
  // one Image with three images and one file part give 2 + 2 + 1 = 5.
  const all = slots.size + Math.max(0, count('image') - imageSlots) + count('file');
  if (all > FILE_REFERENCE_LIMITS.maxCount) throw new CodedError('file-reference-too-large');
}
