// Runs on the audio thread, in a world of its own. The browser uses the block's memory again, so a copy leaves the thread.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

registerProcessor(
  'qor-pcm-capture',
  class extends AudioWorkletProcessor {
    process([input]: (Float32Array[] | undefined)[]): boolean {
      const block = input?.[0];
      if (block && block.length > 0) {
        let peak = 0;
        for (const sample of block) peak = Math.max(peak, Math.abs(sample));
        this.port.postMessage({ samples: block.slice(), peak });
      }
      return true;
    }
  },
);
