import assert from 'node:assert/strict';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { homeNamespace } from '../../home/home-namespace.ts';
import { RecentlyDeniedStore } from '../../permissions/recently-denied.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerRecentlyDeniedHandlers } from './recently-denied-handlers.ts';

test('the user sees what was refused, and runs it again with a gesture of their own', async (t) => {
  const home = await mkdtemp(join(tmpdir(), 'qor-denied-requests-'));
  t.after(() => rm(home, { recursive: true, force: true }));
  const store = new RecentlyDeniedStore(homeNamespace('permissions', home));
  const { context, ask } = openTestWindows();
  registerRecentlyDeniedHandlers({ ...context, permissionManager: { getRecentlyDenied: () => store } } as never);
  let runs = 0;
  const call = { toolName: 'bash', source: 'builtin', category: 'shell', inputSummary: '{}' } as const;
  const id = await store.append({ ...call, rerun: async () => (runs += 1) });

  const listed = (await ask(PERMISSIONS.recentlyDeniedList)) as unknown as { entries: { id: string }[] };
  assert.deepEqual(
    listed.entries.map((entry) => entry.id),
    [id],
  );
  const lookalike = { inputOrigin: 'user-keyboard', userActivation: false };
  await ask(PERMISSIONS.recentlyDeniedRerun, { id, intent: lookalike } as never);
  assert.equal(runs, 0);
  const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
  assert.deepEqual(await ask(PERMISSIONS.recentlyDeniedRerun, { id, intent }), { ok: true });
  assert.equal(runs, 1);
});
