/*
 * Opens the requested sound sources, mixes them into one channel and hands the samples on in
 * frames of equal length. Samples run from the media streams through a gain each into the recorder
 * on the audio thread, come back as messages, and pass through the framer to the bridge. One
 * source that fails does not stop the other; the bridge is told which ones opened.
 */
import type { QorCapture } from '../../bridge/audio-capture-surface.ts';
import {
  type AudioCaptureRequest,
  type AudioInputDevice,
  audioFrameSize,
} from '../../shared/audio-capture-channels.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { PcmFramer } from './pcm-framer.ts';
import { loadPcmWorklet, PCM_WORKLET, type PcmBlock } from './pcm-worklet.ts';

interface Source {
  name: 'microphone' | 'system audio';
  gain: number;
  stream: MediaStream;
}

export async function listMicrophones(): Promise<AudioInputDevice[]> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.filter(({ kind }) => kind === 'audioinput').map(({ deviceId, label }) => ({ deviceId, label }));
}

/** Opens what was asked for, mixes it and sends it in frames until the page is closed. */
export async function startCapture(request: AudioCaptureRequest, bridge: QorCapture): Promise<void> {
  const context = new AudioContext({ sampleRate: request.sampleRate });
  const failures: string[] = [];
  // Turns a failure into undefined and keeps its reason, so the next source is still tried. A
  // stream without sound also ends as undefined.
  const open = async (
    name: Source['name'],
    gain: number,
    ask: () => Promise<MediaStream | undefined>,
  ): Promise<Source | undefined> => {
    try {
      const stream = await ask();
      return stream && { name, gain, stream };
    } catch (error) {
      failures.push(`${name}: ${reasonOf(error)}`);
      return undefined;
    }
  };
  // The sources are opened one after the other, which also fixes the order of the reasons in the
  // report.
  const systemAudio = request.systemAudio ? await open('system audio', 0.7, () => openSystemAudio(bridge)) : undefined;
  const microphone = request.microphone
    ? await open('microphone', 0.9, () => openMicrophone(request.microphoneDeviceId))
    : undefined;
  const opened = { microphone: microphone !== undefined, systemAudio: systemAudio !== undefined };
  const sources = [systemAudio, microphone].filter((source) => source !== undefined);
  // With no source there is nothing to record, so the report carries the reasons and no recorder
  // is made.
  if (sources.length === 0) {
    await bridge.ready({ opened, error: failures.join('; ') || 'no source was requested' });
    return;
  }

  // The node below can only be made once the module has registered its processor under this name.
  await loadPcmWorklet(context);
  // All sources connect to the one input, where the browser adds them up. The explicit single
  // channel mixes stereo down first, since the processor reads only the first channel.
  const recorder = new AudioWorkletNode(context, PCM_WORKLET, {
    numberOfInputs: 1,
    numberOfOutputs: 0,
    channelCount: 1,
    channelCountMode: 'explicit',
    channelInterpretation: 'speakers',
  });
  const framer = new PcmFramer(audioFrameSize(request), bridge.frame);
  recorder.port.onmessage = ({ data: { samples, peak } }: MessageEvent<PcmBlock>) => framer.push(samples, peak);
  for (const { name, gain, stream } of sources) {
    context.createMediaStreamSource(stream).connect(new GainNode(context, { gain })).connect(recorder);
    // One lost track is reported even while the other source goes on, and the detail names it.
    for (const track of stream.getAudioTracks()) {
      track.onended = () => bridge.ended({ reason: 'sources-lost', detail: `${name} track ended` });
    }
  }
  // A context that began before the page could hear anything waits to be started.
  void context.resume();
  // Sent last, when the graph is connected. Frames may therefore reach the bridge before this
  // report does.
  await bridge.ready({ opened });
}

/** Some errors of the browser have a name and no words. */
const reasonOf = (error: unknown): string => errorMessageOf(error) || (error as Error).name;

/** A microphone that is named and gone is a failure: another one might hear what the user did not mean to share. */
async function openMicrophone(deviceId: string | null): Promise<MediaStream | undefined> {
  // With exact, the browser rejects the request when the device is absent. A plain id would be a
  // mere wish and could open another microphone.
  const audio = deviceId === null ? true : { deviceId: { exact: deviceId } };
  return withAudio(await navigator.mediaDevices.getUserMedia({ audio, video: false }));
}

async function openSystemAudio({ enableLoopback, disableLoopback }: QorCapture): Promise<MediaStream | undefined> {
  try {
    await enableLoopback();
    const stream = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
    // Only the sound is wanted. The picture is stopped at once, so that the screen is not captured
    // for as long as the recording runs.
    for (const track of stream.getVideoTracks()) {
      track.stop();
      stream.removeTrack(track);
    }
    return withAudio(stream);
  } finally {
    // Runs after success and failure alike. A refusal here is swallowed, because throwing from
    // finally would replace the stream or the first error.
    await disableLoopback().catch(() => {});
  }
}

const withAudio = (stream: MediaStream): MediaStream | undefined =>
  stream.getAudioTracks().length > 0 ? stream : undefined;
