// A process of its own for each picture: it reads one, answers one, and takes a fault of the decoder with it.
import { constants, realpathSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { z } from 'zod';
import { sniffComposerImageFormat } from '../../../shared/composer-image-formats.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import {
  ImagePreparationLimits,
  type ImagePreparationOptions,
  imagePreparationPathJob,
  imagePreparationStdinJob,
  type PreparedImage,
} from '../../../shared/image-preparation.ts';
import { ensureFileAccess } from '../../shell-analysis/paths/file-admission.ts';

const limits = ImagePreparationLimits;
const FORMATS: Readonly<Record<string, PreparedImage['originalFormat']>> = {
  ...{ 'image/png': 'png', 'image/jpeg': 'jpeg', 'image/gif': 'gif', 'image/webp': 'webp' },
};

async function readFileOf({ path, scope }: z.infer<typeof imagePreparationPathJob>): Promise<Buffer> {
  // The file behind a link must be within reach, too.
  const file = realpathSync(path);
  // Access is judged by the resolved file, so a link within reach does not open up a target
  // outside it.
  const refused = ensureFileAccess(file, scope, 'read');
  if (refused) throw new Error(`image-access-denied: ${refused.output}`);
  // If a link takes the place of the resolved file before it is opened, the open fails instead of
  // following it. Without `O_NONBLOCK`, opening a named pipe that has no writer would hang.
  // Windows gets neither flag.
  const noFollow = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  // Asking the open handle for its type, not the path, makes sure that the check and the read
  // concern the same file. The handle closes when the function ends, so the `return await` below
  // has to stay: without it the file would close while still being read.
  await using handle = await open(file, constants.O_RDONLY | noFollow);
  if (!(await handle.stat()).isFile()) throw new Error('invalid-image: Image source must be a regular file.');
  return await collect(handle.createReadStream({ highWaterMark: limits.readChunkBytes, autoClose: false }));
}

async function collect(stream: AsyncIterable<Buffer>, expected?: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of stream) {
    length += chunk.length;
    // Stops reading at the first excess. The chunk that went over is counted but not kept, so the
    // checks below still see that there was too much.
    if (length > (expected ?? limits.maxInputBytes)) break;
    chunks.push(chunk);
  }
  if (length === 0 || length > limits.maxInputBytes) {
    throw new Error(`image-input-limit: Image source must contain 1-${limits.maxInputBytes} bytes.`);
  }
  if (expected !== undefined && length !== expected) throw new Error('invalid-image: Image bytes arrived incomplete.');
  return Buffer.concat(chunks);
}

async function prepare(source: Buffer, options: ImagePreparationOptions): Promise<PreparedImage> {
  // The format is told from the bytes themselves; neither a file name nor a claimed type plays a
  // part.
  const originalFormat = FORMATS[sniffComposerImageFormat(source)?.mimeType ?? ''];
  if (!originalFormat) throw new Error('unsupported-image-format: Only PNG, JPEG, GIF and WebP images can be read.');
  const { default: sharp } = await import('sharp');
  // Every attempt starts again from the source, so a smaller picture is not scaled from one that
  // was already scaled.
  const decode = () => sharp(source, { limitInputPixels: limits.maxInputPixels, sequentialRead: true });
  const { width, height, channels, orientation = 1, pages = 1 } = await decode().metadata();
  if (width * height > limits.maxInputPixels || channels > limits.maxInputChannels) {
    throw new Error(`image-pixel-limit: Image source must have at most ${limits.maxInputPixels} pixels.`);
  }

  // Starts no larger than the picture itself, so that the first shrinking step takes effect on
  // small pictures, too.
  let side = Math.min(options.maxDimension, Math.max(width, height));
  for (let attempt = 0; attempt < limits.maxEncodeAttempts; attempt += 1) {
    const { data, info } = await decode()
      .autoOrient()
      .resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true })
      .toColourspace('srgb')
      .png()
      .toBuffer({ resolveWithObject: true });
    if (data.length <= options.maxBytes) {
      return {
        data: data.toString('base64'),
        mimeType: 'image/png',
        bytes: data.length,
        width: info.width,
        height: info.height,
        originalWidth: width,
        originalHeight: height,
        originalFormat,
        inputBytes: source.length,
        frame: 0,
        frameCount: pages,
        orientationApplied: orientation > 1,
        resized: Math.max(info.width, info.height) < Math.max(width, height),
      };
    }
    // Nothing smaller than one pixel is left to try.
    if (side === 1) break;
    // The size of the output grows roughly with the area, so the side shrinks with the square
    // root. At four times the allowed bytes the factor is 0.5 × 0.95 = 0.475, and a side of 2000
    // becomes 950. A near miss still shrinks by a tenth, so that the few attempts are not spent on
    // tiny steps.
    const byArea = Math.sqrt(options.maxBytes / data.length) * 0.95;
    side = Math.max(1, Math.floor(side * Math.min(byArea, 0.9)));
  }
  throw new Error(`image-output-limit: The image does not fit into ${options.maxBytes} bytes. Ask for more bytes.`);
}

async function run(): Promise<{ ok: true; image: PreparedImage } | { ok: false; error: string }> {
  try {
    const job = z.union([imagePreparationPathJob, imagePreparationStdinJob]).parse(JSON.parse(process.argv[2] ?? ''));
    const source = 'path' in job ? await readFileOf(job) : await collect(process.stdin, job.inputBytes);
    return { ok: true, image: await prepare(source, job.options) };
  } catch (error) {
    const message = errorMessageOf(error);
    // Messages that already start with a hyphenated code, such as `image-access-denied: `, pass
    // unchanged; anything else, such as a system error, is put under `invalid-image`.
    return { ok: false, error: /^[a-z]+(?:-[a-z]+)+: /.test(message) ? message : `invalid-image: ${message}` };
  }
}

// `run` turns failures into answers, so a refused picture, too, ends in one JSON object on
// standard output.
void run().then((answer) => process.stdout.write(JSON.stringify(answer)));
