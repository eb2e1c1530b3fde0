/*
 * Opens the page that hears the microphone and turns its messages into promises and callbacks. A
 * browser is started first and its message handlers are set, then the window is opened; the page
 * fetches its request, reports that it is ready, and from then on sends frames and at last its
 * end. Device listings go the other way: a question with an id is sent to the page, and the answer
 * carrying that id settles it. The caller has to call `close`, since the browser outlives the
 * page.
 */
import { randomUUID } from 'node:crypto';
import { APP_PAGE_PATHS } from '../../../contract/app-pages.ts';
import type { DesktopShell } from '../../../desktop/shell.ts';
import {
  AUDIO_CAPTURE_CHANNELS as CHANNELS,
  type AudioCaptureEnded,
  type AudioCaptureFrame,
  type AudioCaptureReady,
  type AudioCaptureRequest,
  type AudioDevicesAnswer,
  type AudioInputDevice,
} from '../../../shared/audio-capture-channels.ts';
import { resolveBridgeScript } from '../../host-resources/runtime-paths.ts';

// The page that hears the microphone. It has a browser of its own, which allows every page the microphone and runs
// without a display; nothing else is ever loaded there.
export interface CapturePage {
  readonly ready: Promise<AudioCaptureReady>;
  /** The page is gone, in whatever way. */
  readonly closed: Promise<void>;
  /** Its browser has ended too, which only `close` does. */
  readonly ended: Promise<void>;
  listDevices(timeoutMs: number): Promise<readonly AudioInputDevice[]>;
  close(): Promise<void>;
}

export interface CapturePageEvents {
  onFrame(frame: AudioCaptureFrame): void;
  onEnded(end: AudioCaptureEnded): void;
}

export type StartCaptureBrowser = () => Promise<DesktopShell>;

/** Without a request the page only lists devices. */
export async function openCapturePage(
  startBrowser: StartCaptureBrowser,
  request: AudioCaptureRequest | null,
  events?: CapturePageEvents,
): Promise<CapturePage> {
  const shell = await startBrowser();
  const { messages } = shell;
  const ready = Promise.withResolvers<AudioCaptureReady>();
  const closed = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<void>();
  const listings = new Map<string, (answer: AudioDevicesAnswer) => void>();
  // Handlers are in place before the window opens, because the page may ask for its request while
  // it is still loading.
  messages.handle(CHANNELS.getRequest, () => request);
  messages.handle(CHANNELS.ready, (_sender, report: AudioCaptureReady) => ready.resolve(report));
  messages.on(CHANNELS.frame, (_sender, frame: AudioCaptureFrame) => events?.onFrame(frame));
  messages.on(CHANNELS.ended, (_sender, end: AudioCaptureEnded) => events?.onEnded(end));
  messages.on(CHANNELS.devices, (_sender, answer: AudioDevicesAnswer) => listings.get(answer.requestId)?.(answer));
  try {
    const window = await shell.openWindow({
      page: APP_PAGE_PATHS.audioCapture,
      bridge: resolveBridgeScript('audioCapture').path,
      // Hooked up while the window is being prepared: a listener added after the await would miss
      // a page that went before `openWindow` answered.
      prepare: (early) => early.on('closed', closed.resolve),
    });
    return {
      ready: ready.promise,
      closed: closed.promise,
      async listDevices(timeoutMs) {
        const requestId = randomUUID();
        const answer = Promise.withResolvers<AudioDevicesAnswer>();
        const late = () => answer.reject(new Error(`device enumeration timed out after ${timeoutMs}ms`));
        const timer = setTimeout(late, timeoutMs);
        // Without this, a listing on a page that has gone would wait out its whole timeout. Once
        // the answer has settled, a later rejection changes nothing.
        void closed.promise.then(() => answer.reject(new Error('capture window closed')));
        listings.set(requestId, answer.resolve);
        window.contents.send(CHANNELS.listDevices, requestId);
        try {
          const { devices, error } = await answer.promise;
          if (error !== null) throw new Error(error);
          return devices ?? [];
        } finally {
          // Runs on success, timeout and closing alike, so no timer or entry is left behind; an
          // answer that comes after this finds no entry and is dropped.
          clearTimeout(timer);
          listings.delete(requestId);
        }
      },
      ended: ended.promise,
      // `ended` resolves even when stopping fails, while the caller of `close` still gets the
      // failure.
      close: () => shell.stop().finally(ended.resolve),
    };
  } catch (error) {
    // No page is handed out here, so nobody else could end the browser.
    await shell.stop();
    throw error;
  }
}
