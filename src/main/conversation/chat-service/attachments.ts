/*
 * Validates untrusted attachment values against a schema for text, image and file parts, and
 * measures the text among them. Invalid items are dropped and counted in a warning; they do not
 * fail the message.
 */
import { z } from 'zod';
import { MAX_COMPOSER_IMAGE_BASE64_CHARS } from '../../../shared/composer-image-formats.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ChatAttachment } from '../contracts.ts';

const log = createLogger('chat-service');

const count = z.number().nonnegative().optional();
const mimeType = z.string().min(1).max(256);
/**
 * The limit applies to the whole string, prefix included.
 */
const dataUrl = z
  .string()
  .max(MAX_COMPOSER_IMAGE_BASE64_CHARS + 512)
  .startsWith('data:');

const attachment = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({ type: z.literal('image'), image: dataUrl, mimeType, width: count, height: count, bytes: count }),
  z.object({ type: z.literal('file'), data: dataUrl, mimeType }),
]);

/** What a model can be sent of the attachments. An address is none of it: nobody here fetches what a message names. */
export function normalizeAttachments(value: unknown): ChatAttachment[] {
  if (!Array.isArray(value)) return [];
  // A failed parse has no data and so adds nothing; the rest keep their order, without keys that
  // the schema does not name.
  const attachments = value.flatMap((item) => attachment.safeParse(item).data ?? []);
  const left = value.length - attachments.length;
  if (left > 0) log.warn('%d of %d attachments were left out of a message: not an attachment', left, value.length);
  return attachments;
}

/**
 * Counts UTF-16 units of text parts; images and files add 0.
 */
export const textLengthOf = (attachments: readonly ChatAttachment[]): number =>
  attachments.reduce((sum, part) => sum + (part.type === 'text' ? part.text.length : 0), 0);
