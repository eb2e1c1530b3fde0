import { BROWSER_WORKSPACE_LIMITS, type BrowserPreviewImage } from '../../../shared/browser-workspace.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import type { BrowserGuest } from '../contracts.ts';
import { type StreamedPicture, TabStream } from './tab-stream.ts';

/** Who draws nothing now will not do so for us. */
const PATIENCE_MS = 1_000;

/** What a tab shows, small. A picture that is scaled while it is taken would make the page jump before the user's eyes. */
export async function pictureTab(guest: BrowserGuest, signal: AbortSignal): Promise<BrowserPreviewImage> {
  const taken = Promise.withResolvers<StreamedPicture>();
  const { previewWidth, previewHeight } = BROWSER_WORKSPACE_LIMITS;
  const stream = new TabStream(
    guest,
    { picture: taken.resolve, updating: () => undefined, failed: taken.reject },
    { width: previewWidth, height: previewHeight },
  );
  try {
    const patience = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
    const { data, width, height } = await untilAborted(patience, taken.promise);
    return { dataUrl: `data:image/jpeg;base64,${data}`, width, height };
  } finally {
    await stream.stop();
  }
}
