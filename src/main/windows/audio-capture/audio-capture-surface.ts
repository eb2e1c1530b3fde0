import {
  type AudioCaptureEnded,
  type AudioCaptureOpened,
  type AudioCaptureRequest,
  type AudioInputDevice,
  audioFrameSize,
} from '../../../shared/audio-capture-channels.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type CapturePage, type CapturePageEvents, openCapturePage, type StartCaptureBrowser } from './capture-page.ts';
import { peakOf, SystemSamples, toPcm } from './samples.ts';
import { type OpenSystemAudio, openSystemAudio, type SystemAudio } from './system-audio.ts';

// Records what the microphone hears and what the computer plays, mixed, in frames of equal length. One recording at a
// time; devices can be listed meanwhile.
export interface AudioFrame {
  readonly seq: number;
  readonly pcm: Int16Array;
  readonly peak: number;
}

export interface AudioCaptureOptions {
  readonly request: AudioCaptureRequest;
  readonly onFrame: (frame: AudioFrame) => void;
  readonly onEnd: (end: AudioCaptureEnded) => void;
}

export interface DesktopAudioCaptureSurface {
  open(options: AudioCaptureOptions): Promise<AudioCaptureOpened>;
  /** `onEnd` is not called for it. */
  close(): Promise<void>;
  listInputDevices(): Promise<readonly AudioInputDevice[]>;
}

const START_MS = 15_000;
const DEVICES_MS = 10_000;

interface Capture {
  readonly options: AudioCaptureOptions;
  page?: Promise<CapturePage>;
  systemAudio?: SystemAudio;
  closing?: Promise<void>;
}

interface Listing {
  readonly page: Promise<CapturePage>;
  users: number;
}

export class AudioCaptureSurface implements DesktopAudioCaptureSurface {
  readonly #startBrowser: StartCaptureBrowser;
  readonly #openSystemAudio: OpenSystemAudio;
  #capture: Capture | undefined;
  #listing: Listing | undefined;
  #free: Promise<void> = Promise.resolve();

  constructor(startBrowser: StartCaptureBrowser, openSystem: OpenSystemAudio = openSystemAudio) {
    this.#startBrowser = startBrowser;
    this.#openSystemAudio = openSystem;
  }

  async open(options: AudioCaptureOptions): Promise<AudioCaptureOpened> {
    if (this.#capture) throw new Error('a capture surface is already open');
    const capture: Capture = { options };
    this.#capture = capture;
    try {
      return await this.#start(capture);
    } catch (error) {
      await this.#end(capture);
      throw error;
    }
  }

  async close(): Promise<void> {
    if (this.#capture) await this.#end(this.#capture);
  }

  async listInputDevices(): Promise<readonly AudioInputDevice[]> {
    const recording = this.#capture?.page;
    if (recording) return (await recording).listDevices(DEVICES_MS);
    const listing = (this.#listing ??= { page: this.#openPage(null), users: 0 });
    listing.users++;
    try {
      return await (await listing.page).listDevices(DEVICES_MS);
    } finally {
      if (--listing.users === 0) {
        this.#listing = undefined;
        await (await listing.page).close();
      }
    }
  }

  // Its browser can run once only, so one page waits for the end of the other.
  #openPage(request: AudioCaptureRequest | null, events?: CapturePageEvents): Promise<CapturePage> {
    const page = this.#free.then(() => openCapturePage(this.#startBrowser, request, events));
    this.#free = page.then(
      ({ ended }) => ended,
      () => undefined,
    );
    return page;
  }

  async #start(capture: Capture): Promise<AudioCaptureOpened> {
    const { request, onFrame, onEnd } = capture.options;
    const { microphone, systemAudio, sampleRate } = request;
    const frameSize = audioFrameSize(request);
    const system = new SystemSamples(Math.max(2 * frameSize, sampleRate / 5));
    const failures: string[] = [];
    let seq = 0;
    let hasMicrophone = microphone;
    let isStarted = false;
    const send = (samples: Float32Array) => {
      if (this.#capture === capture) onFrame({ seq: seq++, pcm: toPcm(samples), peak: peakOf(samples) });
    };
    const end = (reason: AudioCaptureEnded) => {
      if (isStarted && this.#capture === capture && !capture.closing) onEnd(reason);
    };

    if (systemAudio) {
      const open = async () =>
        this.#openSystemAudio({
          sampleRate,
          onSamples: (samples) => {
            system.push(samples);
            // With a microphone its frames set the pace.
            while (!hasMicrophone && system.count >= frameSize) send(system.mixInto(new Float32Array(frameSize)));
          },
          onEnd: () => end({ reason: 'sources-lost', detail: 'system audio track ended' }),
        });
      capture.systemAudio = await open().catch((error: unknown) => {
        failures.push(`system audio: ${errorMessageOf(error)}`);
        return undefined;
      });
    }
    if (microphone) {
      capture.page = this.#openPage(
        { ...request, systemAudio: false },
        { onFrame: ({ samples }) => send(system.mixInto(samples)), onEnded: end },
      );
      const page = await capture.page;
      const lost = page.closed.then(() => {
        end({ reason: 'surface-lost', detail: 'capture window closed' });
        if (!capture.closing) void this.#end(capture);
        throw new Error('capture window closed');
      });
      lost.catch(() => {}); // heard by whoever still waits for the start
      const { opened, error } = await withinStart(Promise.race([page.ready, lost]));
      hasMicrophone = opened.microphone;
      system.clear(); // else it would be heard late for ever
      if (error !== undefined) failures.push(error);
    }
    const opened = { microphone: hasMicrophone, systemAudio: capture.systemAudio !== undefined };
    if (!opened.microphone && !opened.systemAudio) throw new Error(failures.join('; ') || 'no source was requested');
    isStarted = true;
    return opened;
  }

  #end(capture: Capture): Promise<void> {
    capture.closing ??= (async () => {
      capture.systemAudio?.stop();
      const page = await capture.page?.catch(() => undefined);
      await page?.close();
      if (this.#capture === capture) this.#capture = undefined;
    })();
    return capture.closing;
  }
}

async function withinStart<T>(started: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => late.reject(new Error(`capture did not start within ${START_MS}ms`)), START_MS);
  return Promise.race([started, late.promise]).finally(() => clearTimeout(timer));
}
