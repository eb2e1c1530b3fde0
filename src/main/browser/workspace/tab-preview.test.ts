/*
 * Tests the previews of tabs with a made-up guest, clock and picture, so no page is drawn and no
 * time passes. Each test gets its own window and changes its fields between calls; the previews
 * read them anew through closures.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserGuest } from '../contracts.ts';
import { BrowserWorkspacePreview } from './tab-preview.ts';

const image = { dataUrl: 'data:image/jpeg;base64,AAAA', width: 320, height: 180 };

function windowWithTab() {
  const guest = { id: 7, destroyed: false, url: () => 'https://a.example/' };
  const window = { isVisible: true, documentGeneration: 1, now: 0 };
  const previews = new BrowserWorkspacePreview(
    {
      liveTab: (_windowId, tabId) =>
        tabId === 'a'
          ? { guest: guest as unknown as BrowserGuest, documentGeneration: window.documentGeneration }
          : undefined,
      isWindowVisible: () => window.isVisible,
    },
    { now: () => window.now, picture: async () => image },
  );
  return { window, previews, target: { tabId: 'a', documentGeneration: 1 } };
}

test('a tab is pictured one at a time, and not too often', async () => {
  const { window, previews, target } = windowWithTab();
  const first = previews.capture(1, target);
  // The first call has taken its turn before it returns its promise, and busy is checked ahead of
  // the interval, hence this code and not the throttled one.
  await assert.rejects(previews.capture(1, target), { code: 'capture-busy' });
  assert.deepEqual(await first, { ...target, ...image });
  await assert.rejects(previews.capture(1, target), { code: 'capture-throttled' });
  // Exactly the interval after the attempt at 0, which is enough: 1500 is not less than 1500.
  window.now = 1500;
  await previews.capture(1, target);
  await assert.rejects(previews.capture(1, { ...target, tabId: 'b' }), { code: 'no-such-tab' });
});

test('a picture that its window was hidden under, or that shows another document, is not given out', async () => {
  const { window, previews, target } = windowWithTab();
  const first = previews.capture(1, target);
  previews.invalidateWindow(1);
  await assert.rejects(first, { code: 'stale-document' });
  // The lost picture counted as an attempt, so the clock must move on first.
  window.now = 1500;
  const second = previews.capture(1, target);
  // Changed before the pending picture is looked at, which happens only after an await.
  window.documentGeneration = 2;
  await assert.rejects(second, { code: 'stale-document' });
});

test('while a window is hidden, what an agent left of the same document stands in', async () => {
  const { window, previews, target } = windowWithTab();
  const left = { ...target, ...image };
  window.isVisible = false;
  await assert.rejects(previews.capture(1, target), { code: 'window-hidden' });
  previews.remember(1, left);
  assert.equal(await previews.capture(1, target), left);
  window.documentGeneration = 2;
  await assert.rejects(previews.capture(1, { ...target, documentGeneration: 2 }), { code: 'window-hidden' });
  window.documentGeneration = 1;
  // Back at document 1, yet nothing stands in: the call at document 2 found the old picture
  // outdated and deleted it.
  await assert.rejects(previews.capture(1, target), { code: 'window-hidden' });
});
