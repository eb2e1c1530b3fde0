import type { BrowserCaptureClip } from '../../../shared/browser-capture.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError } from '../contracts.ts';
import { type CapturedImage, measureCapture } from './capture-image.ts';
import type { CaptureRun, CaptureSession } from './capture-run.ts';
import type { CaptureWorld } from './capture-scroll.ts';
import {
  assertSameSize,
  type CaptureViewport,
  contains,
  type PageLayout,
  readPageLayout,
  shownArea,
} from './capture-viewport.ts';

interface Stitching {
  session: CaptureSession;
  run: CaptureRun;
  layout: PageLayout;
  area: BrowserCaptureClip;
  scroll: CaptureWorld['scroll'];
  /** Pictures a part that the page shows at this moment. */
  shoot: (part: BrowserCaptureClip, viewport: CaptureViewport) => Promise<CapturedImage>;
}

// The rest of the time is for putting the parts together. A page that is longer than that ends where it has come to.
const SCROLLING_SHARE = 0.6;

/** Pictures an area that is larger than the tab, or lies beside what it shows. The page is back in its place afterwards. */
export async function stitchPage({ session, run, layout, area, scroll, shoot }: Stitching): Promise<{
  image: CapturedImage;
  truncated: boolean;
}> {
  const parts: { input: Buffer; left: number; top: number }[] = [];
  const [right, bottom] = [area.x + area.width, area.y + area.height];
  let [width, height, y] = [0, 0, area.y];
  try {
    while (y < bottom - 0.5 && (parts.length === 0 || run.elapsed() < SCROLLING_SHARE)) {
      let [left, rowHeight, nextY] = [0, 0, y];
      for (let x = area.x; x < right - 0.5;) {
        await scroll(run, x, y);
        const { viewport } = await readPageLayout(run);
        assertSameSize(viewport, layout.viewport);
        const shown = shownArea(viewport);
        const part = {
          x,
          y,
          width: Math.min(right, shown.x + shown.width) - x,
          height: Math.min(bottom, shown.y + shown.height) - y,
        };
        if (part.width < 0.5 || part.height < 0.5 || !contains(shown, part)) break; // the page ends before the area does
        const image = await shoot(part, viewport);
        await readPageLayout(run, viewport);
        parts.push({ input: image.bytes, left, top: height });
        left += image.width;
        rowHeight = Math.max(rowHeight, image.height);
        nextY = y + part.height;
        x += part.width;
      }
      if (nextY === y) break;
      width = Math.max(width, left);
      height += rowHeight;
      y = nextY;
    }
  } finally {
    // Also after the deadline, when `run` sends nothing any more.
    const { pageX, pageY } = layout.viewport;
    await untilAborted(AbortSignal.timeout(1000), scroll(session, pageX, pageY)).catch(() => {});
  }
  if (parts.length === 0)
    throw new BrowserActionError('screenshot-unavailable', 'the page did not scroll to the next capture area');
  const { default: sharp } = await import('sharp');
  const canvas = sharp({ create: { width, height, channels: 3, background: 'white' } });
  const image = measureCapture(await canvas.composite(parts).png().toBuffer());
  run.signal.throwIfAborted();
  return { image, truncated: y < bottom - 0.5 };
}
