import { BrowserActionError } from '../contracts.ts';
import type { CaptureSession } from './capture-run.ts';

// Runs in the page, in a world of its own, where no script of the page can answer in its place.
const SCROLL = `async (x, y) => {
  scrollTo({ left: x, top: y, behavior: 'instant' });
  const painted = () => new Promise((resolve) => {
    if (document.hidden) return resolve();
    document.addEventListener('visibilitychange', resolve, { once: true });
    requestAnimationFrame(resolve);
  });
  await painted();
  await painted();
}`;

export interface CaptureWorld {
  /** Device pixels for each pixel of the page. */
  readonly density: number;
  /** Answers once the page has painted there. */
  readonly scroll: (session: CaptureSession, x: number, y: number) => Promise<void>;
}

export async function openCaptureWorld(session: CaptureSession): Promise<CaptureWorld> {
  const { frameTree } = await session.send('Page.getFrameTree');
  const frameId = frameTree?.frame?.id;
  if (!frameId) throw new BrowserActionError('screenshot-unavailable', 'the page has no capture frame');
  const { executionContextId } = await session.send('Page.createIsolatedWorld', {
    frameId,
    worldName: 'qor-browser-capture',
  });
  const { result } = await session.send('Runtime.evaluate', {
    expression: 'devicePixelRatio',
    contextId: executionContextId,
    returnByValue: true,
  });
  return {
    density: result.value,
    async scroll(by, x, y) {
      const { exceptionDetails } = await by.send('Runtime.callFunctionOn', {
        executionContextId,
        functionDeclaration: SCROLL,
        arguments: [{ value: x }, { value: y }],
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails)
        throw new BrowserActionError('screenshot-unavailable', 'the page could not scroll for capture');
    },
  };
}
