// The hidden window that records audio speaks on channels of its own; no other window knows them.
export const AUDIO_CAPTURE_CHANNELS = {
  getRequest: 'qor-audio-capture:get-request',
  ready: 'qor-audio-capture:ready',
  frame: 'qor-audio-capture:frame',
  ended: 'qor-audio-capture:ended',
  listDevices: 'qor-audio-capture:list-devices',
  devices: 'qor-audio-capture:devices',
} as const;
