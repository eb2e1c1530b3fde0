import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppWindow } from '../../desktop/types.ts';
import { CrashReload } from './crash-reload.ts';

test('a page that crashes is loaded again, but not one that crashes at once each time', () => {
  let now = 0;
  let reloads = 0;
  let crash = () => {};
  const contents = {
    destroyed: false,
    reload: () => reloads++,
    on: (_event: string, listener: (details: object) => void) => (crash = () => listener({ reason: 'crashed' })),
  };
  const crashReload = new CrashReload(() => now);
  crashReload.follow({ contents } as unknown as AppWindow);
  crash();
  assert.equal(reloads, 0, 'nothing could answer the page yet');
  crashReload.beginServing();
  // The first crash always passes. At 3000 the pause is not yet over, as it must be exceeded; 3500
  // passes because refused crashes do not restart the pause, which still counts from 0.
  for (const [at, expected] of [
    [0, 1],
    [2000, 1],
    [3000, 1],
    [3500, 2],
  ] as const) {
    now = at;
    crash();
    assert.equal(reloads, expected, `after ${at} ms`);
  }
});
