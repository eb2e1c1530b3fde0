// A file gets into a page only by the user's own choice. The page keeps what it was given until it shows something else.
import type { AgentPage } from './agent-page.ts';
import { BrowserActionError } from '../contracts.ts';
import { browserOrigin } from '../tabs/browser-origin.ts';
import {
  type BrowserUploadDestination,
  type BrowserUploadSelection,
  stageBrowserUpload,
} from '../uploads/upload-selection.ts';
import type { BrowserUploadResult } from './types.ts';

/**
 * After any of these the page may no longer hold the input that was given the files, so the
 * selection need not be kept.
 */
const ENDS_SELECTION = new Set(['Page.frameNavigated', 'Page.frameDetached', 'DOM.documentUpdated']);
const CANCELLED = { status: 'cancelled', files: [], count: 0, bytes: 0 } as const;

export class FileUploads {
  readonly #pickFiles: (destination: BrowserUploadDestination) => Promise<readonly string[]>;
  /** One for each element. */
  readonly #current = new Map<string, BrowserUploadSelection>();

  constructor(pickFiles: (destination: BrowserUploadDestination) => Promise<readonly string[]>) {
    this.#pickFiles = pickFiles;
  }

  async upload(page: AgentPage, ref: string): Promise<BrowserUploadResult> {
    const { nodeId } = await page.resolve(ref);
    const node = await page.describe(nodeId);
    const attributes = await page.attributes(nodeId);
    const isFileInput =
      node.nodeName === 'INPUT' && attributes.get('type')?.toLowerCase() === 'file' && !attributes.has('disabled');
    if (!isFileInput) throw new BrowserActionError('not-file-input', 'upload requires an enabled native file input');

    const destination = destinationOf(page, ref, attributes.has('multiple'));
    // Handed to the staging so that it can stop when the page's signal is aborted while the user
    // is still choosing.
    const assertCurrent = () => page.signal.throwIfAborted();
    const selection = await stageBrowserUpload(destination, this.#pickFiles, assertCurrent);
    if (!selection) return CANCELLED;
    try {
      // From here on the selection is owned by this method: each failure before it is retained has
      // to release it.
      if (selection.result.count !== 1 && !attributes.has('multiple'))
        throw new BrowserActionError('single-file-input', 'this input accepts only one file; choose again');
      // Choosing takes as long as the user likes, and the page may have replaced the input
      // meanwhile. The files must not go to another node than the one that was checked.
      if ((await page.resolve(ref)).nodeId !== nodeId)
        throw new BrowserActionError('stale-ref', 'the upload input changed after file selection');
      // The destination is built again from the present state instead of reusing the first, so a
      // new origin, document or control generation shows up in it.
      await selection.dispatch(destinationOf(page, ref, attributes.has('multiple')), async (files) => {
        await page.send('DOM.setFileInputFiles', { backendNodeId: nodeId, files });
      });
      this.#retain(page, selection);
    } catch (error) {
      // A failed release normally takes the place of the first error. Only a refused upload stays
      // the error that is thrown, with the failed release as its cause.
      await selection.release().catch((failure: unknown) => {
        if (!(error instanceof BrowserActionError && error.code === 'upload-refused')) throw failure;
        error.cause = failure;
      });
      throw error;
    }
    const key = `${page.tab.handle} ${ref}`;
    const previous = this.#current.get(key);
    // The new selection takes its place before the old one is released, so the map never points at
    // a released one in between. The key joins tab and ref, since one instance serves several
    // pages.
    this.#current.set(key, selection);
    await previous?.release();
    return selection.result;
  }

  /**
   * Ties the selection's life to the page: a navigation, a detached frame, a new document or the
   * end of the guest releases it. The function handed back takes all the listeners off again.
   */
  #retain({ session, guest }: AgentPage, selection: BrowserUploadSelection): void {
    selection.retainUntil((release) => {
      const end = () => void release().catch(() => {}); // told when uploads are put away
      const leave = [
        session.onEvent((method) => ENDS_SELECTION.has(method) && end()),
        guest.on('did-navigate', end),
        guest.on('destroyed', end),
      ];
      return () => leave.forEach((off) => off());
    });
  }
}

const destinationOf = (
  { tab, guest, signal }: AgentPage,
  ref: string,
  multiple: boolean,
): BrowserUploadDestination => ({
  windowId: tab.windowId,
  sessionId: tab.lease?.actor.sessionId ?? '',
  tabId: tab.handle,
  origin: browserOrigin(guest.url()) ?? '',
  documentId: tab.documentId,
  controlGeneration: tab.controlGeneration,
  ref,
  multiple,
  signal,
});
