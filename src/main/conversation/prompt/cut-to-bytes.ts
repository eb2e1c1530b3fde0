/** The start of a text that takes no more than `maxBytes` as UTF-8, without half a character at its end. */
export function cutToBytes(text: string, maxBytes: number): string {
  if (text.length * 3 <= maxBytes) return text;
  return decodeStart(Buffer.from(text).subarray(0, Math.max(0, maxBytes)));
}

/** What was cut off in the middle of a character loses that character. */
export const decodeStart = (bytes: Uint8Array): string =>
  new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes, { stream: true });
