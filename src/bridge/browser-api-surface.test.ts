/*
 * Tests the browser tab API against hand-made channels: answers to requests and incoming events
 * must have the right shape or be refused with a fixed message. Requests are recorded as they were
 * sent, and events are fired by calling the stored listeners directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildBrowserTabsApiSurface } from './browser-api-surface.ts';
import type { Channels } from './channels.ts';

const surface = {
  tabId: 'browser:1',
  webContentsId: 3,
  epoch: 1,
  revision: 1,
  url: '',
  title: '',
  favicon: null,
  loading: false,
  canGoBack: false,
  canGoForward: false,
  visible: true,
};

/**
 * Stands in for the channels: every request gets the same answer, and the map keeps one listener
 * per channel, which its unsubscribe function deletes again.
 */
function bridge(answer?: unknown) {
  const sent: unknown[][] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const channels = {
    invoke: async (...request: unknown[]) => {
      sent.push(request);
      return answer;
    },
    subscribe: (channel: string, listener: (payload: unknown) => void) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  } as unknown as Channels;
  return { tabs: buildBrowserTabsApiSurface(channels), sent, listeners };
}

// Rows without a refusal must come through unchanged, and that includes the host's own
// 'stale-surface' error. The same error with one extra field no longer has a known shape and is
// rejected.
for (const [name, answer, refusal] of [
  ['a page', { ok: true, surface, initialNavigation: true }],
  ['a closed page', { ok: true, surface: null }],
  ['an old page', { ok: false, error: 'stale-surface' }],
  ['a refusal that says more', { ok: false, error: 'stale-surface', message: 'x' }, 'invalid-native-browser-surface'],
  ['nothing', undefined, 'invalid-native-browser-surface'],
] as const) {
  test(`the host answers ${name}`, async () => {
    const asked = bridge(answer).tabs.nativeSurface({ action: 'create', tabId: 'browser:1' });
    if (refusal) await assert.rejects(asked, { message: refusal });
    else assert.deepEqual(await asked, answer);
  });
}

test('events that are not whole are told to nobody, and the next one is', () => {
  const { tabs, listeners } = bridge();
  const heard: unknown[] = [];
  const stops = [tabs.onTabOp, tabs.onControl, tabs.onSessionBindingsChanged, tabs.onNativeSurfaceChanged].map(
    (subscribe) => subscribe((event: unknown) => void heard.push(event)),
  );
  // Each row holds the end of the channel name, a broken event, a sound one and the end of the
  // refusal. The broken ones lack a field, count a revision below 0, or name a tab other than the
  // one in their surface.
  for (const [channel, broken, sound, refusal] of [
    ['tab-op', { op: 'select', requestId: 'r' }, { op: 'select', requestId: 'r', tabId: 't' }, 'tab-operation'],
    ['control', { revision: -1, tabs: [] }, { revision: 0, tabs: [] }, 'control-state'],
    ['session-bindings-changed', {}, { revision: 0, bindings: [], nativeBrowserTabIds: [] }, 'tab-bindings'],
    ['native-surface-changed', { tabId: 'other', surface }, { tabId: surface.tabId, surface }, 'browser-surface'],
  ] as const) {
    const fire = listeners.get(`qor:browser:${channel}`)!;
    // The listener is called directly, so the error thrown for a broken event surfaces here; the
    // subscription must survive it, since the same listener then gets the sound event.
    assert.throws(() => fire(broken), new RegExp(`^Error: invalid-.*${refusal}$`));
    fire(sound);
    // Takes the event out again, so the empty list after the loop proves that no broken event was
    // passed on.
    assert.deepEqual(heard.pop(), sound);
  }
  assert.deepEqual(heard, []);
  for (const stop of stops) stop();
  assert.equal(listeners.size, 0);
});

test('a page names its tab, and nothing else of it travels', async () => {
  const { tabs, sent } = bridge({ ok: true });
  await tabs.pause('t');
  assert.deepEqual(sent, [['qor:browser:pause', { tabId: 't' }]]);
});
