/*
 * Feeds numbered samples through the framer and inspects the frames it sends. Since each sample's
 * value is its position, a lost or repeated one would show at the edges of a frame. The block's
 * number serves as its peak.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AudioCaptureFrame, audioFrameSize } from '../../shared/audio-capture-channels.ts';
import { PcmFramer } from './pcm-framer.ts';

test('frames have the length that was asked for, follow each other, and lose no sample', () => {
  const frames: AudioCaptureFrame[] = [];
  const size = audioFrameSize({ sampleRate: 48_000, frameMs: 20 } as never);
  const framer = new PcmFramer(size, (frame) => frames.push(frame));
  let next = 0;
  for (let block = 0; block < 30; block += 1)
    framer.push(
      Float32Array.from({ length: 128 }, () => next++),
      block,
    );
  // 48,000 samples a second for 20 ms make 960, or seven and a half blocks of 128. The 30 blocks
  // fill exactly four frames.
  assert.equal(size, 960);
  assert.deepEqual(
    frames.map(({ seq, samples, peak }) => [seq, samples[0], samples.at(-1), peak]),
    [
      [0, 0, 959, 7], // the eighth block ends in the second frame and is heard in the first
      [1, 960, 1919, 14],
      [2, 1920, 2879, 22],
      [3, 2880, 3839, 29],
    ],
  );
});

// The peak goes to the first frame alone, and the seventh sample waits unsent for more.
test('a frame shorter than a block is sent as often as the block fills it', () => {
  const frames: AudioCaptureFrame[] = [];
  new PcmFramer(3, (frame) => frames.push(frame)).push(new Float32Array([1, 2, 3, 4, 5, 6, 7]), 7);
  assert.deepEqual(
    frames.map(({ samples, peak }) => [[...samples], peak]),
    [
      [[1, 2, 3], 7],
      [[4, 5, 6], 0],
    ],
  );
});
