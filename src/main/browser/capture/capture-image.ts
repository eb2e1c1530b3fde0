/*
 * Measures, cuts and shrinks the PNG pictures of a capture. Each picture made here goes back
 * through measureCapture, so its size is read from the encoded bytes and the pixel limit is
 * checked again. cutCapture turns an area of the page into pixels of a viewport's picture, and
 * fitCaptureBytes lowers the resolution of a finished picture until it meets the byte limit.
 */
import { BROWSER_CAPTURE_LIMITS, type BrowserCaptureClip } from '../../../shared/browser-capture.ts';
import { readImageSize } from '../../ipc/attach/image-size.ts';
import { BrowserActionError } from '../contracts.ts';
import type { CaptureRun } from './capture-run.ts';
import type { CaptureViewport } from './capture-viewport.ts';

/** A PNG with its size. */
export interface CapturedImage {
  readonly bytes: Buffer;
  readonly width: number;
  readonly height: number;
}

export function measureCapture(bytes: Buffer): CapturedImage {
  const size = readImageSize(bytes, 'image/png');
  if (!size) throw new BrowserActionError('screenshot-failed', 'the tab returned an invalid image');
  if (size.width * size.height > BROWSER_CAPTURE_LIMITS.pixels)
    throw new BrowserActionError('screenshot-limit', 'the image exceeds the capture pixel limit');
  return { bytes, ...size };
}

interface Cut {
  /** In pixels of the page, as the viewport is. */
  readonly part: BrowserCaptureClip;
  readonly viewport: CaptureViewport;
  readonly density: number;
  readonly scale: number;
}

/** What the picture of a viewport holds of a part of the page. */
export async function cutCapture(
  image: CapturedImage,
  { part, viewport, density, scale }: Cut,
): Promise<CapturedImage> {
  const cut = (start: number, length: number, limit: number): [number, number] => {
    // At density 2, a part that begins 10 pixels into the view and is 50 wide gives [20, 100]. The
    // start stays inside the picture and the length is at least 1, because sharp refuses an
    // extract that is empty or hangs over the edge.
    const from = Math.min(Math.max(0, Math.round(start * density)), limit - 1);
    return [from, Math.max(1, Math.min(limit - from, Math.round(length * density)))];
  };
  const [left, width] = cut(part.x - viewport.pageX, part.width, image.width);
  const [top, height] = cut(part.y - viewport.pageY, part.height, image.height);
  const { default: sharp } = await import('sharp');
  const picture = sharp(image.bytes).extract({ left, top, width, height });
  // Given only a width, sharp keeps the proportions.
  if (scale < 1) picture.resize({ width: Math.max(1, Math.round(width * scale)) });
  return measureCapture(await picture.png().toBuffer());
}

/** Photographs take many bytes for few pixels. They shrink until they pass. */
export async function fitCaptureBytes({ signal }: CaptureRun, image: CapturedImage): Promise<CapturedImage> {
  let fitting = image;
  while (fitting.bytes.length > BROWSER_CAPTURE_LIMITS.bytes) {
    const { default: sharp } = await import('sharp');
    // Bytes grow roughly with the area, so the side shrinks by the root: at four times the limit
    // the factor is 0.5 * 0.95 = 0.475. Just above the limit the cap of 0.9 applies, so that a
    // round is not spent on a tiny step.
    const factor = Math.min(0.9, Math.sqrt(BROWSER_CAPTURE_LIMITS.bytes / fitting.bytes.length) * 0.95);
    const width = Math.max(1, Math.floor(fitting.width * factor));
    fitting = measureCapture(await sharp(fitting.bytes).resize({ width }).png().toBuffer());
    signal.throwIfAborted();
  }
  return fitting;
}
