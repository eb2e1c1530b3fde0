/*
 * Checks that answers and events from the main process reach a page only after they have passed
 * validation. The channels are stubs holding just the one function a test needs, which works
 * because the surface uses the other only when a method that needs it is called.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildBrowserWorkspaceApiSurface } from './browser-workspace-api-surface.ts';
import type { Channels } from './channels.ts';

const state = {
  revision: 1,
  bookmarks: [],
  history: [],
  sitePermissions: [],
  downloads: [],
  tabs: [],
  storageStatus: 'ready',
  capabilities: { fullscreen: false },
};

// An undefined result marks an answer that must end in a rejection. The refusal with a message
// shows that one extra key is enough: its error code is valid by itself, as the case before it
// proves.
for (const [name, answer, result] of [
  ['a state', { ok: true, value: state }, { ok: true, value: state }],
  ['a refusal', { ok: false, error: 'no-such-tab' }, { ok: false, error: 'no-such-tab' }],
  ['a refusal that says more than it may', { ok: false, error: 'no-such-tab', message: '/home/me' }, undefined],
  ['a refusal of another kind', { ok: false, error: 'ENOENT' }, undefined],
  ['half a state', { ok: true, value: { revision: 1 } }, undefined],
  ['nothing', undefined, undefined],
] as const) {
  test(`a page ${result ? 'receives' : 'never sees'} ${name}`, async () => {
    const surface = buildBrowserWorkspaceApiSurface({ invoke: async () => answer } as unknown as Channels);
    if (result) assert.deepEqual(await surface.getState(), result);
    else await assert.rejects(surface.getState(), /^Error: invalid-browser-workspace-result$/);
  });
}

test('a page hears only of sound states', () => {
  let fire = (_payload: unknown) => {};
  const subscribe = (_channel: string, handler: typeof fire) => {
    fire = handler;
    return () => {};
  };
  const revisions: number[] = [];
  const surface = buildBrowserWorkspaceApiSurface({ subscribe } as unknown as Channels);
  surface.onChanged(({ revision }) => revisions.push(revision));
  // The error comes out of the subscription's callback before the handler runs, which is why only
  // revision 1 is recorded at the end.
  assert.throws(() => fire({ ...state, tabs: [{ tabId: 't' }] }), /^Error: invalid-browser-workspace-state$/);
  fire(state);
  assert.deepEqual(revisions, [1]);
});
