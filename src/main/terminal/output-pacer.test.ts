/*
 * Checks with a mocked clock that the pacer sends an echo at once, joins a flood into one piece
 * while its program is paused, and sends the rest on end.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { OutputPacer } from './output-pacer.ts';

test('an echo goes out at once; a flood goes out in pieces, and its program waits', () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const log: string[] = [];
  const pacer = new OutputPacer({
    send: (text) => log.push(`sent ${text.length}`),
    pause: () => log.push('pause'),
    resume: () => log.push('resume'),
  });
  pacer.push('a');
  for (let count = 0; count < 5; count += 1) pacer.push('x'.repeat(100_000));
  assert.deepEqual(log, ['sent 1', 'pause']);
  mock.timers.tick(4);
  assert.deepEqual(log.splice(0), ['sent 1', 'pause', 'resume', 'sent 500000']);
  pacer.push('later');
  // Sending 500,000 characters at 4096 per millisecond blocks for about 122 ms: still waiting
  // after 50, over after 150.
  mock.timers.tick(50);
  assert.deepEqual(log, [], 'the window is still drawing');
  mock.timers.tick(100);
  pacer.push('end');
  pacer.end();
  assert.deepEqual(log, ['sent 5', 'sent 3']);
  mock.timers.reset();
});
