/*
 * Turns untrusted content parts and image attachments into checked copies, by two routes with
 * different manners. Content parts are filtered: a bad part is dropped, and undefined comes back
 * when nothing is left or the list or its text is too big. Attachments are all or nothing: the
 * first bad one throws a coded error. Both routes copy each item before looking at it, take a data
 * URL apart if there is one, and rest on the same strict Base64 decoder.
 */
import { CodedError } from '../../shared/coded-error.ts';
import type { UserContentPart } from '../../shared/chat-message.ts';
import { isRecord } from '../../shared/is-record.ts';

// What goes to a subscription runtime leaves the host's hands whole, so images and files are checked to the byte
// before they are passed on.
export interface SubscriptionAttachmentLimits {
  maxCount: number;
  maxBytesPerImage: number;
  maxTotalBytes: number;
}

/**
 * The data is bare Base64 without a data URL prefix, and the type is the one found in the bytes.
 */
export interface SubscriptionImageAttachment {
  readonly data: string;
  readonly mimeType: string;
}

const DEFAULT_SUBSCRIPTION_ATTACHMENT_LIMITS: SubscriptionAttachmentLimits = Object.freeze({
  maxCount: 5,
  maxBytesPerImage: 10 * 1024 * 1024,
  maxTotalBytes: 20 * 1024 * 1024,
});

const MAX_DECODED_BYTES = 20 * 1024 * 1024;
/**
 * Base64 spends four characters on every three bytes, rounded up: 20,971,520 bytes need 27,962,028
 * characters. Checking the length first keeps an oversized text from being decoded at all.
 */
const MAX_BASE64_CHARS = Math.ceil(MAX_DECODED_BYTES / 3) * 4;
const MAX_PARTS = 64;
/**
 * Images and files count together here.
 */
const MAX_BINARY_PARTS = 5;
const MAX_TEXT_PARTS = 32;
const MAX_TEXT_CHARS = 1_000_000;

export function decodeStrictBase64(text: unknown): { readonly data: string; readonly bytes: Buffer } | null {
  if (typeof text !== 'string' || text === '' || text.length > MAX_BASE64_CHARS || text.length % 4 !== 0) return null;
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0;
  // The exact byte count follows from the length: "aGk=" has 4 / 4 * 3 - 1 = 2 bytes. Decoding
  // must then yield just as many.
  const size = (text.length / 4) * 3 - padding;
  if (size <= 0 || size > MAX_DECODED_BYTES) return null;
  const bytes = Buffer.from(text, 'base64');
  // Node skips what it cannot decode; only a text that comes back unchanged was all Base64.
  if (bytes.length !== size || bytes.toString('base64') !== text) return null;
  return Object.freeze({ data: text, bytes });
}

/**
 * Too much text refuses the whole list, while images and files past their limit are merely left
 * out. The order of the parts that stay is kept.
 */
export function normalizeSubscriptionContentParts(value: unknown): UserContentPart[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_PARTS) return undefined;
  const parts: UserContentPart[] = [];
  let binary = 0;
  let texts = 0;
  let chars = 0;
  for (const candidate of value as unknown[]) {
    const part = readable(candidate);
    if (part?.type === 'text' && typeof part.text === 'string' && part.text !== '') {
      texts += 1;
      chars += part.text.length;
      if (texts > MAX_TEXT_PARTS || chars > MAX_TEXT_CHARS) return undefined;
      parts.push({ type: 'text', text: part.text });
    } else if ((part?.type === 'image' || part?.type === 'file') && binary < MAX_BINARY_PARTS) {
      const normalized = part.type === 'image' ? imagePart(part) : filePart(part);
      // A part that fails is skipped before the count goes up, so it takes no place from a good
      // one.
      if (!normalized) continue;
      binary += 1;
      parts.push(normalized);
    }
  }
  return parts.length > 0 ? parts : undefined;
}

/**
 * Works on a shallow copy, so that a getter cannot show one value to the check and another to the
 * use. One that throws makes the item unreadable instead of ending the whole call.
 */
function readable(value: unknown): Record<string, unknown> | undefined {
  try {
    return isRecord(value) ? { ...value } : undefined; // reads every member once, here
  } catch {
    return undefined;
  }
}

function imagePart(part: Record<string, unknown>): UserContentPart | undefined {
  const image = decodeImage(part.image, part.mimeType);
  if (!image) return undefined;
  // The result is a data URL even if bare Base64 came in. A width or height that is not a positive
  // safe integer is left out, and the image stays.
  return {
    type: 'image',
    image: `data:${image.mimeType};base64,${image.data}`,
    mimeType: image.mimeType,
    ...(isSide(part.width) && { width: part.width }),
    ...(isSide(part.height) && { height: part.height }),
  };
}

const isSide = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;

function filePart(part: Record<string, unknown>): UserContentPart | undefined {
  const { mediaType, base64 } = splitDataUrl(part.data);
  // For files the part's own mimeType goes before the one in the data URL, and the bytes are not
  // compared with it. A type with parameters, such as "text/plain; charset=utf-8", does not match
  // the pattern and refuses the file.
  const mimeType = typeof part.mimeType === 'string' ? part.mimeType : mediaType;
  if (!mimeType || !/^[\w.+-]+\/[\w.+-]+$/.test(mimeType)) return undefined;
  const decoded = decodeStrictBase64(base64);
  return decoded ? { type: 'file', data: `data:${mimeType};base64,${decoded.data}`, mimeType } : undefined;
}

function splitDataUrl(value: unknown): { mediaType?: string; base64: unknown } {
  // Anything without this exact head is handed on unchanged, strings or not; the decoder refuses
  // what is not Base64.
  const head = typeof value === 'string' ? /^data:([\w.+-]+\/[\w.+-]+);base64,/.exec(value) : null;
  return head ? { mediaType: head[1], base64: (value as string).slice(head[0].length) } : { base64: value };
}

/** The bytes decide what an image is; a named type that says otherwise is a mistake or a trick. */
function decodeImage(value: unknown, hint: unknown): { data: string; mimeType: string; size: number } | undefined {
  // The hint counts only when the data URL names no type.
  const { mediaType = hint, base64 } = splitDataUrl(value);
  const decoded = decodeStrictBase64(base64);
  const mimeType = decoded && imageTypeOf(decoded.bytes);
  // "image/jpg" passes for JPEG bytes. No named type at all is fine too, since the bytes settle
  // it.
  if (!mimeType || (typeof mediaType === 'string' && mediaType.replace('/jpg', '/jpeg') !== mimeType)) return undefined;
  return { data: decoded.data, mimeType, size: decoded.bytes.length };
}

function imageTypeOf(bytes: Buffer): string | undefined {
  // Latin-1 turns each byte into one character, so signatures compare byte by byte; UTF-8 would
  // mangle "\x89" and "\xff". A buffer that is too short gives a shorter string and does not
  // match.
  const starts = (signature: string, at = 0) => bytes.toString('latin1', at, at + signature.length) === signature;
  if (starts('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (starts('\xff\xd8\xff')) return 'image/jpeg';
  if (starts('GIF87a') || starts('GIF89a')) return 'image/gif';
  return starts('RIFF') && starts('WEBP', 8) ? 'image/webp' : undefined;
}

/**
 * Nothing given means an empty list, but a value that is no array is refused with the same code as
 * too many items.
 */
export function checkSubscriptionAttachments(
  attachments: unknown,
  limits: SubscriptionAttachmentLimits = DEFAULT_SUBSCRIPTION_ATTACHMENT_LIMITS,
): readonly SubscriptionImageAttachment[] {
  if (attachments === undefined || attachments === null) return Object.freeze([]);
  if (!Array.isArray(attachments) || attachments.length > limits.maxCount) throw tooLarge();
  let total = 0;
  const checked = attachments.map((attachment: unknown) => {
    const part = readable(attachment);
    const image = part && decodeImage(part.data, part.mimeType);
    if (!image) throw new CodedError('subscription-attachment-not-supported');
    // Sizes are decoded bytes, not Base64 characters. The total runs along with the map, so the
    // first image that goes over a limit ends the check.
    total += image.size;
    if (image.size > limits.maxBytesPerImage || total > limits.maxTotalBytes) throw tooLarge();
    return Object.freeze({ data: image.data, mimeType: image.mimeType });
  });
  return Object.freeze(checked);
}

const tooLarge = () => new CodedError('subscription-attachment-too-large');

export const normalizeSubscriptionImageAttachments = checkSubscriptionAttachments;
