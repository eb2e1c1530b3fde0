// Sound as numbers from -1 to 1.
const SYSTEM_AUDIO_GAIN = 0.7;

/** Keeps what the computer plays until there is a frame to hold it. */
export class SystemSamples {
  readonly #most: number;
  #waiting: Float32Array[] = [];
  #count = 0;

  /** What is later than this is lost rather than heard. */
  constructor(most: number) {
    this.#most = most;
  }

  get count(): number {
    return this.#count;
  }

  push(samples: Float32Array): void {
    this.#waiting.push(samples.map((sample) => sample * SYSTEM_AUDIO_GAIN));
    this.#count += samples.length;
    while (this.#count > this.#most) this.#count -= this.#waiting.shift()!.length;
  }

  clear(): void {
    this.#waiting = [];
    this.#count = 0;
  }

  /** Adds to what is there already, as far as there is sound. */
  mixInto(frame: Float32Array): Float32Array {
    let at = 0;
    while (at < frame.length && this.#waiting.length > 0) {
      const next = this.#waiting[0]!;
      const part = next.subarray(0, frame.length - at);
      for (const [index, sample] of part.entries()) frame[at + index]! += sample;
      at += part.length;
      this.#count -= part.length;
      if (part.length === next.length) this.#waiting.shift();
      else this.#waiting[0] = next.subarray(part.length);
    }
    return frame;
  }
}

export const peakOf = (samples: Float32Array): number =>
  samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);

export const toPcm = (samples: Float32Array): Int16Array =>
  Int16Array.from(samples, (sample) => {
    const within = Math.min(1, Math.max(-1, sample));
    return Math.round(within * (within < 0 ? 32768 : 32767));
  });
