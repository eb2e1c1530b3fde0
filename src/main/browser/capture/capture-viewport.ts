/*
 * Reads where a page stands and how large it is, and throws when the answer is unusable or no
 * longer what it was. readPageLayout asks the browser and passes the answer through
 * assertCaptureViewport, so a caller that hands in an earlier viewport gets a layout only if the
 * page has not moved since. assertSameSize is the looser check for use between scrolls. shownArea
 * and contains then tell, in the same page pixels, whether an area lies within what is seen.
 */
import type { BrowserCaptureClip } from '../../../shared/browser-capture.ts';
import { BrowserActionError } from '../contracts.ts';
import type { CaptureSession } from './capture-run.ts';

/** What a page shows of itself, in its own pixels. */
export interface CaptureViewport {
  readonly pageX: number;
  readonly pageY: number;
  readonly clientWidth: number;
  readonly clientHeight: number;
  readonly zoom: number;
  readonly scale: number;
}

const unavailable = (message: string) => new BrowserActionError('screenshot-unavailable', message);

/** Throws when the page shows nothing, or something else than before. */
export function assertCaptureViewport(
  viewport: CaptureViewport | undefined,
  expected?: CaptureViewport,
): asserts viewport is CaptureViewport {
  const { pageX, pageY, clientWidth = 0, clientHeight = 0 } = viewport ?? {};
  // A missing viewport leaves pageX undefined and the sizes 0, so it fails here too.
  // Number.isFinite converts nothing, so a number in a string is refused as well.
  const isValid =
    [pageX, pageY, clientWidth, clientHeight].every(Number.isFinite) && clientWidth > 0 && clientHeight > 0;
  if (!viewport || !isValid) throw unavailable('the page has no valid viewport');
  const keys = ['pageX', 'pageY', 'clientWidth', 'clientHeight', 'zoom', 'scale'] as const;
  // Compared exactly: a scroll by a fraction of a pixel already counts as a change.
  if (expected && keys.some((key) => viewport[key] !== expected[key])) throw viewportChanged();
}

const viewportChanged = () => unavailable('the viewport changed during capture');

/** While a page is scrolled, only its place may change. */
export function assertSameSize(viewport: CaptureViewport, { clientWidth, clientHeight }: CaptureViewport): void {
  if (viewport.clientWidth !== clientWidth || viewport.clientHeight !== clientHeight) throw viewportChanged();
}

export interface PageLayout {
  readonly viewport: CaptureViewport;
  readonly content: { readonly width: number; readonly height: number };
}

/**
 * Without an expected viewport only its validity is checked. The content size is passed on as the
 * browser gave it.
 */
export async function readPageLayout(session: CaptureSession, expected?: CaptureViewport): Promise<PageLayout> {
  const { cssVisualViewport, cssContentSize } = await session.send('Page.getLayoutMetrics');
  assertCaptureViewport(cssVisualViewport, expected);
  return { viewport: cssVisualViewport, content: cssContentSize };
}

export const shownArea = ({ pageX, pageY, clientWidth, clientHeight }: CaptureViewport): BrowserCaptureClip => ({
  x: pageX,
  y: pageY,
  width: clientWidth,
  height: clientHeight,
});

/** With half a pixel to spare: pages lie at fractions of one. */
export const contains = (outer: BrowserCaptureClip, { x, y, width, height }: BrowserCaptureClip): boolean =>
  x >= outer.x - 0.5 &&
  y >= outer.y - 0.5 &&
  x + width <= outer.x + outer.width + 0.5 &&
  y + height <= outer.y + outer.height + 0.5;
