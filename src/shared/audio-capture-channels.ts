// The hidden window that records audio speaks on channels of its own; no other window knows them.
export const AUDIO_CAPTURE_CHANNELS = {
  getRequest: 'qor-audio-capture:get-request',
  ready: 'qor-audio-capture:ready',
  frame: 'qor-audio-capture:frame',
  ended: 'qor-audio-capture:ended',
  listDevices: 'qor-audio-capture:list-devices',
  devices: 'qor-audio-capture:devices',
} as const;

export interface AudioCaptureRequest {
  /** In Hz. */
  readonly sampleRate: number;
  readonly frameMs: number;
  /** At least one of the two. */
  readonly microphone: boolean;
  readonly systemAudio: boolean;
  readonly microphoneDeviceId: string | null;
}

export interface AudioCaptureOpened {
  readonly microphone: boolean;
  readonly systemAudio: boolean;
}

export interface AudioCaptureReady {
  readonly opened: AudioCaptureOpened;
  /** Why nothing could be opened. */
  readonly error?: string;
}

export interface AudioCaptureFrame {
  readonly seq: number;
  /** Mono, from -1 to 1. */
  readonly samples: Float32Array;
  readonly peak: number;
}

export interface AudioCaptureEnded {
  readonly reason: string;
  readonly detail: string;
}

export interface AudioInputDevice {
  readonly deviceId: string;
  readonly label: string;
}

export interface AudioDevicesAnswer {
  readonly requestId: string;
  readonly devices: readonly AudioInputDevice[];
  readonly error: string | null;
}

export const audioFrameSize = ({ sampleRate, frameMs }: AudioCaptureRequest): number =>
  Math.round((sampleRate * frameMs) / 1000);
