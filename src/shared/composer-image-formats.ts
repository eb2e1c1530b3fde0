// The images that the composer takes. What a file is called proves nothing, so its first bytes decide.
export interface ComposerImageFormat {
  readonly extension: string;
  readonly mimeType: string;
}

interface FormatRow extends ComposerImageFormat {
  readonly otherExtension?: string;
  /** The first bytes; where any value will do, undefined stands. */
  readonly signatures: readonly (readonly (number | undefined)[])[];
}

const codes = (text: string) => Array.from(text, (character) => character.charCodeAt(0));
const row = (name: string, signatures: FormatRow['signatures'], otherExtension?: string): FormatRow => ({
  extension: name,
  mimeType: `image/${otherExtension ?? name}`,
  signatures,
  otherExtension,
});

const FORMATS: readonly FormatRow[] = [
  row('png', [[137, ...codes('PNG'), 13, 10, 26, 10]]),
  row('jpg', [[255, 216, 255]], 'jpeg'),
  row('gif', [codes('GIF87a'), codes('GIF89a')]),
  row('webp', [[...codes('RIFF'), ...Array.from({ length: 4 }, () => undefined), ...codes('WEBP')]]),
  row('bmp', [codes('BM')]),
];

const publicFormat = ({ extension, mimeType }: FormatRow): ComposerImageFormat => ({ extension, mimeType });

/** As long as the base64 text of 25 MiB can get. */
export const MAX_COMPOSER_IMAGE_BASE64_CHARS = 4 * Math.ceil((25 * 1024 * 1024) / 3);

export function isComposerImageExtension(extension: string): boolean {
  return FORMATS.some((format) => format.extension === extension || format.otherExtension === extension);
}

export function composerImageFormatForMimeType(mimeType: string): ComposerImageFormat | undefined {
  const format = FORMATS.find((candidate) => candidate.mimeType === mimeType);
  return format && publicFormat(format);
}

export function sniffComposerImageFormat(bytes: Uint8Array): ComposerImageFormat | null {
  const begins = (signature: readonly (number | undefined)[]) =>
    bytes.length >= signature.length && signature.every((byte, at) => byte === undefined || byte === bytes[at]);
  const format = FORMATS.find(({ signatures }) => signatures.some(begins));
  return format ? publicFormat(format) : null;
}
