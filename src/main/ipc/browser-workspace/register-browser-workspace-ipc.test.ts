import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/app-contract.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { type BrowserWorkspaceDomainContext, registerBrowserWorkspaceIpc } from './register-browser-workspace-ipc.ts';

const { browserWorkspace } = CHANNELS;
const tab = { tabId: 'a', documentGeneration: 1 };

function askedWindow(failure?: Error) {
  const handlers = new Map<string, (sender: object, ...args: unknown[]) => unknown>();
  // This id differs from the window's id of 9, so the recorded 9 proves that the window's id is
  // passed on and not that of its contents.
  const contents = { id: 4 };
  const asked: unknown[] = [];
  const answer = async (...request: unknown[]) => {
    asked.push(request);
    if (failure) throw failure;
    return null;
  };
  registerBrowserWorkspaceIpc({
    handle: (channel: string, _admission: object, handler: never) => void handlers.set(channel, handler),
    desktop: { getAppWindows: () => [{ id: 9, contents }] },
    browserWorkspace: { stopFind: answer, clearHistory: answer },
  } as unknown as BrowserWorkspaceDomainContext);
  return { asked, ask: (channel: string, ...args: unknown[]) => handlers.get(channel)?.({ contents }, ...args) };
}

test('a window asks for its own tabs, in the one form there is', async () => {
  const { ask, asked } = askedWindow();
  assert.deepEqual(await ask(browserWorkspace.stopFind, tab), { ok: true, value: null });
  // A page cannot name a window itself: the extra field alone makes the request invalid.
  assert.deepEqual(await ask(browserWorkspace.stopFind, { ...tab, windowId: 1 }), { ok: false, error: 'bad-request' });
  assert.deepEqual(await ask(browserWorkspace.clearHistory, { before: 0 }), { ok: false, error: 'bad-request' });
  // Only the first request got as far as the service.
  assert.deepEqual(asked, [[9, tab]]);
});

test('a window is told of what it can act on, and of nothing else', async () => {
  const refused = askedWindow(new CodedError('stale-document'));
  assert.deepEqual(await refused.ask(browserWorkspace.stopFind, tab), { ok: false, error: 'stale-document' });
  // This error carries a code as well, but not one meant for the window, so it is thrown on
  // unchanged.
  await assert.rejects(async () => askedWindow(new CodedError('ENOENT')).ask(browserWorkspace.stopFind, tab), {
    code: 'ENOENT',
  });
});
