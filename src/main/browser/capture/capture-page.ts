// Pictures of pages, for the user and for agents. The browser pictures only what a tab shows: a larger area is scrolled
// through and put together.
import { BROWSER_CAPTURE_LIMITS, type BrowserCaptureClip } from '../../../shared/browser-capture.ts';
import type { BrowserPicture } from '../actions/types.ts';
import { BrowserActionError } from '../contracts.ts';
import { type CapturedImage, cutCapture, fitCaptureBytes, measureCapture } from './capture-image.ts';
import { type CaptureRun, type CaptureSession, runBrowserCapture } from './capture-run.ts';
import { openCaptureWorld } from './capture-scroll.ts';
import { type CaptureViewport, contains, type PageLayout, readPageLayout, shownArea } from './capture-viewport.ts';
import { stitchPage } from './stitch-page.ts';

export interface CaptureOptions {
  fullPage?: boolean;
  /** In pixels of the page, from its beginning. */
  clip?: BrowserCaptureClip;
  /** What the clip was measured against: the page must still show it. */
  viewport?: CaptureViewport;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** What is seen of the page, unless more or less is asked for. Throws a BrowserActionError. */
export const captureBrowserPage = (session: CaptureSession, options: CaptureOptions = {}): Promise<BrowserPicture> =>
  runBrowserCapture(session, options, async (run) => {
    const layout = await readPageLayout(run, options.viewport);
    const area = areaOf(layout, options);
    const { density, scroll } = await openCaptureWorld(run);
    const wanted = { width: area.width * density, height: area.height * density };
    const scale = Math.min(1, Math.sqrt(BROWSER_CAPTURE_LIMITS.pixels / (wanted.width * wanted.height)) * 0.999);
    const shoot = async (part: BrowserCaptureClip, viewport: CaptureViewport) =>
      cutCapture(await screenshot(run), { part, viewport, density, scale });

    const isShown = contains(shownArea(layout.viewport), area);
    const taken = isShown
      ? { image: await shoot(area, layout.viewport), truncated: false }
      : await stitchPage({ session, run, layout, area, scroll, shoot });
    if (isShown) await readPageLayout(run, layout.viewport); // it may have scrolled under the picture
    const image = await fitCaptureBytes(run, taken.image);
    const original = { width: Math.max(1, Math.round(wanted.width)), height: Math.max(1, Math.round(wanted.height)) };
    return {
      data: image.bytes.toString('base64'),
      mimeType: 'image/png',
      width: image.width,
      height: image.height,
      bytes: image.bytes.length,
      originalWidth: original.width,
      originalHeight: original.height,
      scale: Math.min(1, image.width / original.width),
      truncated: taken.truncated || (options.fullPage === true && layout.content.width > Math.ceil(area.width)),
      ...(!isShown && { captureMethod: 'scroll-and-stitch', stickyHeadersDeduplicated: false }),
    };
  });

function areaOf({ viewport, content }: PageLayout, { fullPage, clip }: CaptureOptions): BrowserCaptureClip {
  const shown = shownArea(viewport);
  if (clip) {
    const width = Math.min(clip.width, Math.max(content.width, shown.x + shown.width) - clip.x);
    const height = Math.min(clip.height, Math.max(content.height, shown.y + shown.height) - clip.y);
    if (width > 0 && height > 0) return { ...clip, width, height };
    throw new BrowserActionError('screenshot-unavailable', 'the page ends before the area that was asked for');
  }
  return fullPage ? { x: 0, y: 0, width: shown.width, height: Math.max(content.height, shown.height) } : shown;
}

/** Of all that the tab shows. Asked for a part, the browser would move the page under the user's eyes to picture it. */
async function screenshot(run: CaptureRun): Promise<CapturedImage> {
  const { data } = await run.send('Page.captureScreenshot', { format: 'png' });
  if (!data) throw new BrowserActionError('screenshot-failed', 'the tab returned no image');
  return measureCapture(Buffer.from(data, 'base64'));
}
