/*
 * Builds the object by which the recording page talks to the main process over a host link. The
 * page fetches its request, reports that it is ready, sends frames and finally reports the end;
 * apart from that it answers questions about the audio devices.
 */
import {
  AUDIO_CAPTURE_CHANNELS,
  type AudioCaptureEnded,
  type AudioCaptureFrame,
  type AudioCaptureReady,
  type AudioCaptureRequest,
  type AudioDevicesAnswer,
  type AudioInputDevice,
} from '../shared/audio-capture-channels.ts';
import { errorMessageOf } from '../shared/error-message.ts';
import type { HostLink } from '../shared/host-link.ts';

// All that the hidden recording window has of the main process.
export type QorCapture = ReturnType<typeof buildQorCapture>;

export function buildQorCapture(link: HostLink) {
  const { getRequest, ready, frame, ended, listDevices, devices } = AUDIO_CAPTURE_CHANNELS;
  const answer = (message: AudioDevicesAnswer) => link.send(devices, message);
  return {
    getRequest: () => link.invoke(getRequest) as Promise<AudioCaptureRequest | null>,
    enableLoopback: () => link.invoke('enable-loopback-audio'),
    disableLoopback: () => link.invoke('disable-loopback-audio'),
    ready: (report: AudioCaptureReady) => link.invoke(ready, report),
    // Sent without waiting for an answer, unlike ready, whose invoke gives the caller a promise.
    frame: (captured: AudioCaptureFrame) => link.send(frame, captured),
    ended: (report: AudioCaptureEnded) => link.send(ended, report),
    onListDevices: (list: () => Promise<AudioInputDevice[]>) =>
      link.on(listDevices, (requestId: string) => {
        // Starting from a resolved promise turns an exception thrown directly by list into a
        // rejection, so it is answered like a failed promise. Either way one answer is built, with
        // the requestId of its question: the devices and a null error, or an empty list and the
        // message.
        Promise.resolve()
          .then(list)
          .then(
            (found) => answer({ requestId, devices: found, error: null }),
            (error: unknown) => answer({ requestId, devices: [], error: errorMessageOf(error) }),
          );
      }),
  };
}
