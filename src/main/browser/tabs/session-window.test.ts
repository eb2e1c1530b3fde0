/*
 * Checks how browserOrigin writes addresses, and the walk from a sub-agent up to the conversation
 * whose window it uses. A small table says who was started by whom, with a loop between a and b
 * and a line of conversations from deep11 down to deep0.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserOrigin } from './browser-origin.ts';
import { resolveSessionWindow, walkLiveOrigins } from './session-window.ts';

test('an origin always has its port', () => {
  const cases = {
    'https://A.Test/x': 'https://a.test:443',
    'https://a.test:443/': 'https://a.test:443',
    'http://a.test:8080/': 'http://a.test:8080',
    'http://a.test': 'http://a.test:80',
    'ftp://a.test/': null,
    'about:blank': null,
    'no address': null,
  };
  for (const [url, origin] of Object.entries(cases)) assert.equal(browserOrigin(url), origin, url);
});

test('a sub-agent acts in the window of the nearest conversation above it', () => {
  const origins: Record<string, string> = { child: 'parent', parent: 'top', a: 'b', b: 'a' };
  for (let depth = 1; depth < 12; depth++) origins[`deep${depth}`] = `deep${depth - 1}`;
  const lookups = {
    liveOriginSessionId: (id: string) => origins[id],
    windowIdForHostedSession: (id: string) => ({ parent: 4, deep0: 5 })[id],
  };
  const windowOf = (id?: string) => resolveSessionWindow(id, lookups);
  assert.deepEqual(windowOf('child'), { windowId: 4, hostSessionId: 'parent' });
  // The walk takes nine conversations at most: deep8 to deep0 are just nine and reach window 5.
  assert.deepEqual(windowOf('deep8'), { windowId: 5, hostSessionId: 'deep0' });
  // From deep9 it stops at deep1, top has no window, and the loop ends where a comes round again.
  assert.deepEqual([windowOf('deep9'), windowOf('top'), windowOf('a'), windowOf()], [null, null, null, null]);
  const walk = (id: string) => walkLiveOrigins(id, lookups.liveOriginSessionId);
  assert.deepEqual(walk('a'), { chain: ['a', 'b'], complete: false });
  assert.deepEqual([walk('deep8').complete, walk('deep9').complete], [true, false]);
});
