import { BROWSER_CAPTURE_LIMITS } from '../../../shared/browser-capture.ts';
import { readImageSize } from '../../ipc/attach/image-size.ts';
import { BrowserActionError } from '../contracts.ts';
import type { CaptureRun } from './capture-run.ts';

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

/** Photographs take many bytes for few pixels. They shrink until they pass. */
export async function fitCaptureBytes({ signal }: CaptureRun, image: CapturedImage): Promise<CapturedImage> {
  let fitting = image;
  while (fitting.bytes.length > BROWSER_CAPTURE_LIMITS.bytes) {
    const { default: sharp } = await import('sharp');
    const factor = Math.min(0.9, Math.sqrt(BROWSER_CAPTURE_LIMITS.bytes / fitting.bytes.length) * 0.95);
    const width = Math.max(1, Math.floor(fitting.width * factor));
    fitting = measureCapture(await sharp(fitting.bytes).resize({ width }).png().toBuffer());
    signal.throwIfAborted();
  }
  return fitting;
}
