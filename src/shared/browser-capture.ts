// What the agent and the user may ask of a picture of a page, and how large it may become.
import { filledText, flag, type Parser, recordOf } from './record-parser.ts';

export const BROWSER_CAPTURE_LIMITS = Object.freeze({ pixels: 32_000_000, bytes: 10_485_760 });

/** In CSS pixels of the page. */
export interface BrowserCaptureClip {
  x: number;
  y: number;
  width: number;
  height: number;
}

const finite: Parser<number> = (value) => (Number.isFinite(value) ? (value as number) : undefined);
const parseClip = recordOf<BrowserCaptureClip>({ x: finite, y: finite, width: finite, height: finite });

export function parseBrowserCaptureClip(value: unknown): BrowserCaptureClip | null {
  const clip = parseClip(value);
  if (!clip) return null;
  const { x, y, width, height } = clip;
  const isInside = x >= 0 && y >= 0 && width > 0 && height > 0;
  return isInside && Math.max(x + width, y + height) <= Number.MAX_SAFE_INTEGER ? clip : null;
}

/** The visible part of the page when nothing is asked for. */
export interface BrowserScreenshotOptions {
  fullPage?: boolean;
  /** An element, by the name that the last snapshot gave it. */
  ref?: string;
  clip?: BrowserCaptureClip;
}

const elementRef: Parser<string> = (value) => {
  const ref = filledText(value);
  return ref && ref.length <= 100 && /^e\d+$/.test(ref) ? ref : undefined;
};
const parseOptions = recordOf<BrowserScreenshotOptions>(
  { fullPage: flag, ref: elementRef, clip: (clip) => parseBrowserCaptureClip(clip) ?? undefined },
  ['fullPage', 'ref', 'clip'],
);

export function parseBrowserScreenshotOptions(value: unknown): BrowserScreenshotOptions | null {
  const options = parseOptions(value);
  const wanted = [options?.fullPage, options?.ref, options?.clip].filter(Boolean);
  return !options || wanted.length > 1 ? null : options;
}
