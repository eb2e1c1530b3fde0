import {
  BROWSER_WORKSPACE_LIMITS,
  type BrowserPreviewImage,
  parseBrowserPreviewImage,
} from '../../../shared/browser-workspace.ts';
import { readImageSize } from '../../ipc/attach/image-size.ts';
import { type CaptureSession, runBrowserCapture } from './capture-run.ts';
import { readPageLayout } from './capture-viewport.ts';

const { previewWidth, previewHeight } = BROWSER_WORKSPACE_LIMITS;

/** What is seen of the page, small enough for a list of tabs. The browser itself scales and encodes it. */
export const captureBrowserPreview = (
  session: CaptureSession,
  options: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<BrowserPreviewImage | null> =>
  runBrowserCapture(session, options, async (run) => {
    const { viewport } = await readPageLayout(run);
    const { pageX, pageY, clientWidth, clientHeight, zoom } = viewport;
    const { result } = await run.send('Runtime.evaluate', { expression: 'devicePixelRatio', returnByValue: true });
    const density = Number(result.value) || 1; // the page could lie, and gets a picture of another size for it
    const size = { width: clientWidth * density, height: clientHeight * density };
    // The browser rounds up at a half.
    const scale = Math.min(1, (previewWidth + 0.4) / size.width, (previewHeight + 0.4) / size.height);
    const clip = { x: pageX * zoom, y: pageY * zoom, width: clientWidth * zoom, height: clientHeight * zoom, scale };
    const { data } = await run.send('Page.captureScreenshot', { format: 'jpeg', quality: 65, clip });
    const imageSize = readImageSize(Buffer.from(data ?? '', 'base64'), 'image/jpeg');
    return parseBrowserPreviewImage({ dataUrl: `data:image/jpeg;base64,${data}`, ...imageSize });
  });
