/*
 * Records what the computer plays by running `parec` on the default monitor and handing on its
 * output as mono 32-bit floats. The promise settles on whichever comes first: a chunk of sound
 * resolves it with a way to stop, while a failed start or an early end rejects it. Sound goes to
 * `onSamples` from the first chunk on, and `onEnd` follows when the process closes without having
 * been stopped.
 */
import { createInterface } from 'node:readline';
import { CodedError } from '../../../shared/coded-error.ts';
import { forceKillChild, spawnManagedChild } from '../../managed-children/managed-children.ts';

// What the computer plays. The browser cannot hear it without a display to share; on Linux the sound server can.
export interface SystemAudio {
  stop(): void;
}

export interface SystemAudioOptions {
  readonly sampleRate: number;
  readonly onSamples: (samples: Float32Array) => void;
  readonly onEnd: () => void;
}

/** Answers once the first sound, or silence, has arrived. */
export type OpenSystemAudio = (options: SystemAudioOptions) => Promise<SystemAudio>;

const BYTES = Float32Array.BYTES_PER_ELEMENT;

export const openSystemAudio: OpenSystemAudio = ({ sampleRate, onSamples, onEnd }) => {
  if (process.platform !== 'linux') {
    throw new CodedError(
      'system-audio-unavailable',
      'recording what the computer plays is not possible on this system',
    );
  }
  const { promise, resolve, reject } = Promise.withResolvers<SystemAudio>();
  const recorder = spawnManagedChild(
    'parec',
    [
      '--raw',
      '--format=float32le',
      '--channels=1',
      `--rate=${sampleRate}`,
      '--latency-msec=20',
      '--device=@DEFAULT_MONITOR@',
    ],
    { stdio: ['ignore', 'pipe', 'pipe'] },
    { label: 'audio:system' },
  );
  let isStopped = false;
  let rest: Buffer = Buffer.alloc(0);
  let lastWords = '';
  // Keeps the latest line of complaint, which becomes the error's message if the recording closes
  // before any sound came.
  createInterface(recorder.stderr!).on('line', (line) => (lastWords = line));
  recorder.stdout!.on('data', (chunk: Buffer) => {
    // Called for each chunk, but a promise settles once, so the first chunk decides and the rest
    // are no-ops.
    resolve({
      stop() {
        isStopped = true;
        void forceKillChild(recorder, 'recording stopped');
      },
    });
    // A pipe may cut a float in two, so the odd bytes wait for the next chunk: of 10 bytes, 8
    // become two samples and 2 are kept; 6 more then make another two.
    const bytes = rest.length > 0 ? Buffer.concat([rest, chunk]) : chunk;
    const whole = bytes.length - (bytes.length % BYTES);
    rest = bytes.subarray(whole);
    onSamples(new Float32Array(new Uint8Array(bytes.subarray(0, whole)).buffer)); // a copy, since floats must lie aligned
  });
  recorder.on('error', (error: NodeJS.ErrnoException) => {
    const why = error.code === 'ENOENT' ? 'the program "parec" is not installed' : error.message;
    reject(new CodedError('system-audio-unavailable', why));
  });
  recorder.on('close', () => {
    reject(new CodedError('system-audio-unavailable', lastWords || 'the sound server ended the recording'));
    // Also called when the recording ends before its first sound, in addition to the rejection;
    // after `stop` it stays silent.
    if (!isStopped) onEnd();
  });
  return promise;
};
