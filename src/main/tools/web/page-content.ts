// What kind of content an answer has, and the text in its bytes.

export type ContentClass = 'html' | 'pdf' | 'text' | 'binary';

const SNIFFED_BYTES = 1024;
const TEXT_TYPES = new Set([
  ...['application/json', 'application/xml', 'application/javascript', 'application/x-javascript'],
  'application/ecmascript',
]);

export const mimeTypeOf = (contentType: string | null): string =>
  (contentType ?? '').split(';')[0]!.trim().toLowerCase();

/** Servers that do not know what they send say nothing, or this. Then the bytes tell. */
export const saysNothing = (mimeType: string): boolean => mimeType === '' || mimeType === 'application/octet-stream';

export function classifyContentType(mimeType: string, bytesOf: () => Uint8Array): ContentClass {
  if (mimeType === 'text/html' || mimeType === 'application/xhtml+xml') return 'html';
  if (mimeType === 'application/pdf') return 'pdf';
  if (mimeType.startsWith('text/') || TEXT_TYPES.has(mimeType) || /\+(?:json|xml)$/.test(mimeType)) return 'text';
  if (!saysNothing(mimeType)) return 'binary';
  const start = latin1(bytesOf());
  if (start.startsWith('%PDF-')) return 'pdf';
  if (start.includes('\0')) return 'binary';
  return /^\s*(?:<!doctype\s+html|<html[\s>])/i.test(start) ? 'html' : 'text';
}

const latin1 = (bytes: Uint8Array): string => Buffer.from(bytes.subarray(0, SNIFFED_BYTES)).toString('latin1');

/** The mark in front counts most, then what the server says, then what the page says of itself. */
export function decodeBody(bytes: Uint8Array, contentType: string | null, isHtml: boolean): string {
  const named = /;\s*charset\s*=\s*["']?([^\s"';]+)/i.exec(contentType ?? '')?.[1];
  const own = isHtml ? /<meta[^>]*charset\s*=\s*["']?\s*([\w:-]+)/i.exec(latin1(bytes))?.[1] : undefined;
  // A page whose first bytes could be read is not written in two-byte units, whatever it says.
  const declared = named ?? (own && /^utf-?16/i.test(own) ? 'utf-8' : own);
  const charset = charsetOfMark(bytes) ?? declared;
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes); // nobody knows that name
  }
}

function charsetOfMark([first, second, third]: Uint8Array): string | undefined {
  if (first === 0xef && second === 0xbb && third === 0xbf) return 'utf-8';
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  if (first === 0xfe && second === 0xff) return 'utf-16be';
  return undefined;
}
