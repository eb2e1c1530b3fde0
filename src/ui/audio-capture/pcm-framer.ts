import type { AudioCaptureFrame } from '../../shared/audio-capture-channels.ts';

// Cuts the blocks of the audio thread into frames of one length. Each frame has a buffer of its own, since the last one
// may still be on its way. A block that ends in the next frame counts for the loudness of the one it began in.
export class PcmFramer {
  readonly #size: number;
  readonly #send: (frame: AudioCaptureFrame) => void;
  #seq = 0;
  #samples: Float32Array;
  #filled = 0;
  #peak = 0;

  constructor(size: number, send: (frame: AudioCaptureFrame) => void) {
    this.#size = size;
    this.#send = send;
    this.#samples = new Float32Array(size);
  }

  push(block: Float32Array, peak: number): void {
    this.#peak = Math.max(this.#peak, peak);
    for (let rest = block; rest.length > 0;) {
      const part = rest.subarray(0, this.#size - this.#filled);
      this.#samples.set(part, this.#filled);
      this.#filled += part.length;
      rest = rest.subarray(part.length);
      if (this.#filled === this.#size) this.#finish();
    }
  }

  #finish(): void {
    this.#send({ seq: this.#seq, samples: this.#samples, peak: this.#peak });
    this.#seq += 1;
    this.#samples = new Float32Array(this.#size);
    this.#filled = 0;
    this.#peak = 0;
  }
}
