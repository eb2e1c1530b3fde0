export const PCM_WORKLET = 'qor-pcm-capture';

export interface PcmBlock {
  samples: Float32Array;
  peak: number;
}

// Runs on the audio thread, which takes its code from an address alone. The browser uses the block's memory again, so a
// copy leaves the thread.
const SOURCE = `
registerProcessor('${PCM_WORKLET}', class extends AudioWorkletProcessor {
  process([input]) {
    const block = input?.[0];
    if (block?.length > 0) {
      let peak = 0;
      for (const sample of block) peak = Math.max(peak, Math.abs(sample));
      this.port.postMessage({ samples: block.slice(), peak });
    }
    return true;
  }
});`;

export async function loadPcmWorklet(context: AudioContext): Promise<void> {
  const address = URL.createObjectURL(new Blob([SOURCE], { type: 'text/javascript' }));
  try {
    await context.audioWorklet.addModule(address);
  } finally {
    URL.revokeObjectURL(address);
  }
}
