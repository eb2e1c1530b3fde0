/*
 * Takes a picture of a page, or of one element when a ref is given. The options are parsed first,
 * and bad ones are refused before anything is asked of the page. An element is measured and
 * captured within a single capture run: its border box becomes a rectangle in page coordinates,
 * which is then captured with the viewport it was measured in. The ref is resolved before and
 * after measuring, so an element that was replaced meanwhile fails instead of giving a picture of
 * something else.
 */
import { type BrowserScreenshotOptions, parseBrowserScreenshotOptions } from '../../../shared/browser-capture.ts';
import { captureBrowserPage } from '../capture/capture-page.ts';
import { type CaptureRun, runBrowserCapture } from '../capture/capture-run.ts';
import { type CaptureViewport, readPageLayout } from '../capture/capture-viewport.ts';
import { BrowserActionError } from '../contracts.ts';
import type { AgentPage } from './agent-page.ts';
import type { BrowserPicture } from './types.ts';

const unavailable = (message: string) => new BrowserActionError('screenshot-unavailable', message);

export async function takePicture(page: AgentPage, given: BrowserScreenshotOptions): Promise<BrowserPicture> {
  const options = parseBrowserScreenshotOptions(given);
  if (!options)
    throw new BrowserActionError(
      'invalid-capture',
      'use one capture mode; clip requires finite non-negative x/y and positive width/height',
    );
  const { ref, ...area } = options;
  const { signal } = page;
  if (ref === undefined) return captureBrowserPage(page.session, { ...area, signal });
  return runBrowserCapture(page.session, { signal }, async (run) => {
    const element = await boxOf(page, ref, run);
    return captureBrowserPage(run, { ...element, signal: run.signal });
  });
}

/** Where the element is, for as long as neither it nor the page moves. */
async function boxOf(page: AgentPage, ref: string, run: CaptureRun) {
  const { nodeId } = await page.resolve(ref);
  const { viewport } = await readPageLayout(run);
  const { model } = await run.send('DOM.getBoxModel', { backendNodeId: nodeId }).catch((error: unknown) => {
    // A cancelled run also makes the command fail. Checking the signal first keeps that from being
    // reported as a stale ref.
    run.signal.throwIfAborted();
    if (error instanceof BrowserActionError) throw error;
    throw new BrowserActionError('stale-ref', 'the element has no capture bounds; take a new browser_snapshot');
  });
  const quad: unknown = model?.border;
  if (!Array.isArray(quad) || quad.length !== 8 || !quad.every(Number.isFinite))
    throw unavailable('the element has no visible capture bounds');
  await readPageLayout(run, viewport);
  const clip = clipOf(quad as number[], viewport);
  if ((await page.resolve(ref)).nodeId !== nodeId)
    throw new BrowserActionError('stale-ref', 'the element changed during capture; take a new browser_snapshot');
  return { clip, viewport };
}

function clipOf(quad: readonly number[], { pageX, pageY }: CaptureViewport) {
  const [xs, ys] = [quad.filter((_, i) => i % 2 === 0), quad.filter((_, i) => i % 2 === 1)];
  // The border's x and y alternate over four corners, so the extremes also enclose a rotated
  // element. What lies left of or above the page is cut off: from -10 to 90 with no scrolling
  // gives x 0 and width 90.
  const [left, top] = [Math.max(0, Math.min(...xs) + pageX), Math.max(0, Math.min(...ys) + pageY)];
  const [width, height] = [Math.max(...xs) + pageX - left, Math.max(...ys) + pageY - top];
  if (width <= 0 || height <= 0) throw unavailable('the element has no visible capture bounds');
  return { x: left, y: top, width, height };
}
