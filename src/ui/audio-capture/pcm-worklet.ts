import processor from './pcm-processor.ts?worker&url';

export const PCM_WORKLET = 'qor-pcm-capture';

export interface PcmBlock {
  samples: Float32Array;
  peak: number;
}

/** From a file of its own: the pages of the application run no script that was put together in memory. */
export const loadPcmWorklet = (context: AudioContext): Promise<void> => context.audioWorklet.addModule(processor);
