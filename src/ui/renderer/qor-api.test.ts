/*
 * Checks the readers of the page's bridge: what they give when it is absent, and which platform
 * values they refuse.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { isDarwinPlatform, readQorPlatform, requireQorApi } from './qor-api.ts';

const page = globalThis as { qorPlatform?: unknown };
// The platform lives on the global object, so it is removed after each test to keep the next one
// on a bare page.
afterEach(() => delete page.qorPlatform);

test('a page without a bridge says so', () => {
  assert.throws(requireQorApi, { message: 'qorApi not initialized' });
  assert.deepEqual([readQorPlatform(), isDarwinPlatform()], [undefined, false]);
});

test('a platform that contradicts itself is refused', () => {
  page.qorPlatform = { isDarwin: true, windowControls: 'native' };
  assert.equal(isDarwinPlatform(), true);
  // The first two have valid fields that contradict each other, since native controls must go with
  // isDarwin and the others must not. The last two already fail the check of the single fields.
  for (const [platform, message] of [
    [{ isDarwin: true, windowControls: 'leading' }, /disagrees with itself: isDarwin=true, windowControls=leading$/],
    [{ isDarwin: false, windowControls: 'native' }, /disagrees with itself: isDarwin=false, windowControls=native$/],
    [{ isDarwin: 'no', windowControls: 'native' }, /invalid qorPlatform bridge: \{"isDarwin":"no"/],
    [{ isDarwin: false, windowControls: 'top' }, /invalid qorPlatform bridge: \{"isDarwin":false/],
  ] as const) {
    page.qorPlatform = platform;
    assert.throws(readQorPlatform, { message });
  }
});
