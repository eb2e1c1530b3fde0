/*
 * Takes a picture of a tab for the user, of the view, the full page or a marked part, and puts it
 * on the clipboard as well as returning it as a data URL. The request is tied to one guest,
 * document and zoom, which are checked before the work, after it and again when it fails. Turns
 * are taken through the shared picture turns, so that hiding a window or leaving a document can
 * invalidate a capture under way.
 */
import type { BrowserCaptureRequest, BrowserWorkspaceCaptureResult } from '../../../shared/browser-workspace.ts';
import type { BrowserCaptureClip } from '../../../shared/browser-capture.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { captureBrowserPage } from '../capture/capture-page.ts';
import type { CaptureSession } from '../capture/capture-run.ts';
import { type CaptureViewport, readPageLayout } from '../capture/capture-viewport.ts';
import { type LiveTabs, PictureTurns, requireLiveTab, withDebugSession } from './live-tab.ts';

interface CaptureNeeds extends LiveTabs {
  /** What the user captures he can also paste. */
  readonly copyImage: (png: Buffer) => Promise<void>;
  readonly onError: (error: unknown) => void;
}

/** Pictures that the user takes of a tab. */
export class BrowserWorkspaceCapture {
  readonly #needs: CaptureNeeds;
  readonly #turns = new PictureTurns();
  readonly invalidateWindow = (windowId: number) => this.#turns.invalidateWindow(windowId);
  readonly invalidateGuest = (guestId: number) => this.#turns.invalidateGuest(guestId);

  constructor(needs: CaptureNeeds) {
    this.#needs = needs;
  }

  async capture(
    windowId: number,
    request: BrowserCaptureRequest,
    timeoutMs?: number,
  ): Promise<BrowserWorkspaceCaptureResult> {
    const { tabId, documentGeneration, fullPage = false, clip } = request;
    const { guest } = requireLiveTab(this.#needs, windowId, request);
    const zoom = guest.zoom();
    // Fails once the tab shows another document or guest, the zoom has changed, or the window is
    // hidden. The zoom counts because the user's clip was measured at the old size.
    const assertCurrent = () => {
      const live = requireLiveTab(this.#needs, windowId, request);
      if (live.guest !== guest || guest.zoom() !== zoom) throw new CodedError('stale-document');
      if (!this.#needs.isWindowVisible(windowId)) throw new CodedError('window-hidden');
    };
    assertCurrent();
    return this.#turns.take(windowId, guest.id, async (signal) => {
      try {
        // The raw data is split off from the metadata, so the answer holds the picture once,
        // inside its data URL.
        const { mimeType, data, ...metadata } = await withDebugSession(guest, async (session) => {
          const area = clip && (await onPage(session, clip));
          return captureBrowserPage(session, {
            fullPage,
            signal,
            ...area,
            ...(timeoutMs !== undefined && { timeoutMs }),
          });
        });
        // The page may have changed during the capture, and a stale picture must not reach the
        // clipboard either.
        assertCurrent();
        // A clipboard that fails is only reported; the user still gets his picture.
        await this.#needs.copyImage(Buffer.from(data, 'base64')).catch(this.#needs.onError);
        return { tabId, documentGeneration, dataUrl: `data:${mimeType};base64,${data}`, ...metadata };
      } catch (error) {
        assertCurrent(); // then that is why
        // A clip outside the view is the request's own mistake and keeps its code. Other failures
        // are reported and become one general code.
        if (error instanceof CodedError && error.code === 'bad-request') throw error;
        this.#needs.onError(error);
        throw new CodedError('capture-unavailable');
      }
    });
  }
}

/** The user marks a part of what he sees, wherever the page stands. */
async function onPage(
  session: CaptureSession,
  { x, y, width, height }: BrowserCaptureClip,
): Promise<{ clip: BrowserCaptureClip; viewport: CaptureViewport }> {
  const { viewport } = await readPageLayout(session);
  const { pageX, pageY, clientWidth, clientHeight } = viewport;
  // A clip may touch the edge but not cross it: in a view 800 wide, x 500 with width 300 passes,
  // and width 301 does not.
  if (x + width > clientWidth || y + height > clientHeight) throw new CodedError('bad-request');
  // From view to page: with the page scrolled to pageY 1200, a clip at y 50 lies at 1250.
  return { clip: { x: x + pageX, y: y + pageY, width, height }, viewport };
}
