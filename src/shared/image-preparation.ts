/*
 * Defines the limits for preparing an image and the schemas that check what passes between the two
 * processes. A job names either a path with its scope or a number of bytes on standard input; both
 * carry the same options, and the answer is one PNG as base64. The schemas are strict, so an
 * unknown field is refused rather than dropped.
 */
import { z } from 'zod';

// Images for the agent's tools are decoded and shrunk in a child process, since a decoder is no safe place for foreign
// bytes. This is what the host and that child tell each other.
const MIB = 1024 * 1024;

export const ImagePreparationLimits = Object.freeze({
  maxInputBytes: 25 * MIB,
  maxInputPixels: 16 * MIB,
  maxInputChannels: 4,
  maxOutputBytes: 5 * MIB,
  defaultMaxDimension: 2048,
  maxDimension: 4096,
  concurrentJobs: 1,
  queuedJobs: 8,
  readChunkBytes: 64 * 1024,
  /** For the fields of the answer beside the image. */
  maxResponseMetadataBytes: 4096,
  maxEncodeAttempts: 13,
});

const limits = ImagePreparationLimits;
/**
 * Whole numbers from 1 to the maximum inclusive; zero is refused.
 */
const upTo = (maximum: number) => z.int().min(1).max(maximum);

export const imagePreparationOptions = z.strictObject({
  maxBytes: upTo(limits.maxOutputBytes).default(limits.maxOutputBytes),
  maxDimension: upTo(limits.maxDimension).default(limits.defaultMaxDimension),
});

const scope = z.strictObject({
  cwd: z.string().min(1),
  extraAllowedDirectories: z.array(z.string().min(1)),
  blockReadsOutsideWorkingDirectories: z.boolean(),
});

export const imagePreparationPathJob = z.strictObject({
  path: z.string().min(1),
  options: imagePreparationOptions,
  scope,
});

export const imagePreparationStdinJob = z.strictObject({
  source: z.literal('stdin'),
  inputBytes: upTo(limits.maxInputBytes),
  options: imagePreparationOptions,
});

/**
 * A side of the original may be as long as the pixel limit, since an image one pixel high can be
 * that wide.
 */
export const preparedImage = z.strictObject({
  data: z
    .string()
    .max(4 * Math.ceil(limits.maxOutputBytes / 3))
    .refine(isBase64),
  mimeType: z.literal('image/png'),
  bytes: upTo(limits.maxOutputBytes),
  width: upTo(limits.maxDimension),
  height: upTo(limits.maxDimension),
  originalWidth: upTo(limits.maxInputPixels),
  originalHeight: upTo(limits.maxInputPixels),
  originalFormat: z.enum(['png', 'jpeg', 'gif', 'webp']),
  inputBytes: upTo(limits.maxInputBytes),
  frame: z.literal(0),
  frameCount: z.int().min(1),
  orientationApplied: z.boolean(),
  resized: z.boolean(),
});

/**
 * Inferred from the parsed output, so both fields are present here even where the input left them
 * to the defaults.
 */
export type ImagePreparationOptions = z.infer<typeof imagePreparationOptions>;
export type ImagePreparationJob = z.infer<typeof imagePreparationPathJob> | z.infer<typeof imagePreparationStdinJob>;
export type PreparedImage = z.infer<typeof preparedImage>;

/**
 * Empty text fails because at least one character must come before the padding. The URL variant
 * with `-` and `_` fails too.
 */
function isBase64(text: string): boolean {
  return text.length % 4 === 0 && /^[A-Za-z0-9+/]+={0,2}$/.test(text);
}
