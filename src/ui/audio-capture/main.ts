import type { QorCapture } from '../../bridge/audio-capture-surface.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { listMicrophones, startCapture } from './capture.ts';

// A page that nobody sees: it only hears. What it was opened for, the main process says.
const { __qorCapture: bridge } = globalThis as unknown as { __qorCapture: QorCapture };

bridge.onListDevices(listMicrophones);
const request = await bridge.getRequest();
if (request) {
  try {
    await startCapture(request, bridge);
  } catch (error) {
    await bridge.ready({ opened: { microphone: false, systemAudio: false }, error: errorMessageOf(error) });
  }
}
