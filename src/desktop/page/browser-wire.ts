/*
 * Builds the page's side of the wire with the browser's built-in base64 methods, which the types
 * here declare by hand.
 */
import { createWire } from './wire.ts';

interface BytesOfBrowser extends Uint8Array<ArrayBuffer> {
  toBase64(): string;
}
const { fromBase64 } = Uint8Array as unknown as { fromBase64: (text: string) => Uint8Array<ArrayBuffer> };

export const browserWire = createWire({
  encode: (bytes) => (bytes as BytesOfBrowser).toBase64(),
  decode: (text) => fromBase64(text),
});
