import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { JudgeView } from '../../../contract/types/judge.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { openSettings } from '../../settings/settings-service.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerJudgeIpc } from './register-judge-ipc.ts';

// With no providers in the catalog, the ollama vendor set up in `openDomain` is what supplies a
// model to pick.
installModelCatalog({ providers: {} } as unknown as ModelCatalog);

const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;

async function openDomain(t: TestContext, rewireReviewerAgent = async () => undefined as void) {
  const settingsService = openSettings(temporaryHome(t));
  const ollama = { baseUrl: 'http://127.0.0.1:1/v1', model: 'small' };
  await settingsService.patch({ llm: { provider: 'ollama', vendors: { ollama } } });
  const { context, askRaw, main, second } = openTestWindows();
  registerJudgeIpc({ ...context, settingsService, rewireReviewerAgent }, {});
  const view = async () => (await askRaw(PERMISSIONS.judgeGet, [])) as JudgeView;
  // Passing `{}` as the proof sends the change without a gesture.
  const change = (settings: object, proof: object = { intent }) =>
    askRaw(PERMISSIONS.judgeSet, [{ settings, ...proof }]) as Promise<JudgeView & { ok: boolean; error?: string }>;
  // These are the windows' own arrays, which go on filling, so a test can take them before it
  // makes the change.
  return { view, change, settingsService, heard: [main, second].map((window) => window.heard) };
}

test('the reviewer gets a model that can be called, and every window hears of it', async (t) => {
  const builds: unknown[] = [];
  const { view, change, settingsService, heard } = await openDomain(t, async () => void builds.push(1));
  const { modelOptions, chatModel, reviewerModelUnavailable } = await view();
  assert.deepEqual([chatModel, reviewerModelUnavailable], [{ provider: 'ollama', model: 'small' }, false]);
  const model = modelOptions.find(({ vendor }) => vendor === 'ollama')!;

  // Refused before the handler runs, so this attempt adds nothing to the count of builds checked
  // below.
  assert.equal((await change({ model }, {})).error, 'user-keyboard-required');
  const changed = await change({ model });
  assert.deepEqual([changed.ok, changed.settings.model], [true, model]);
  assert.equal(builds.length, 1);
  assert.deepEqual(
    heard.map((messages) => messages.at(-1)?.channel),
    [PERMISSIONS.configChanged, PERMISSIONS.configChanged],
  );

  // The stored pick keeps the way it was made with, port 1, while the vendor now answers for port
  // 2. The view still shows the pick but marks it unavailable.
  await settingsService.patch({ llm: { vendors: { ollama: { baseUrl: 'http://127.0.0.1:2/v1' } } } });
  const moved = await view();
  assert.deepEqual(
    [moved.settings.model, moved.reviewerModelUnavailable],
    [model, true],
    'another address is another way',
  );
  assert.equal((await change({ model })).error, 'invalid-judge-settings');
  // A patch without a model is not held up by the stored model being out of reach.
  assert.equal((await change({ timeoutMs: 9_000 })).settings.timeoutMs, 9_000);
});

// `failures` is how many rebuilds fail. With 1, the rebuild after the rollback works; with 2, that
// one fails as well. The stored timeout is back at 15,000 in both cases, because the rollback
// comes before the second rebuild.
for (const [name, failures, error, kept] of [
  ['is taken back', 1, 'judge-rewire-failed', 15_000],
  ['that cannot be taken back is told of', 2, 'judge-rollback-failed', 15_000],
] as const) {
  test(`a change that the reviewer cannot follow ${name}`, async (t) => {
    let left: number = failures;
    const { view, change } = await openDomain(t, async () => {
      if (left-- > 0) throw new Error('no such program');
    });
    assert.equal((await change({ timeoutMs: 9_000 })).error, error);
    assert.equal((await view()).settings.timeoutMs, kept);
  });
}

// Whether the check for connected models or the settings store turns the patch down, the window
// gets the same error.
for (const settings of [
  { timeoutMs: 5 },
  { nonsense: 1 },
  { model: 'ollama/unknown' },
  { chain: [{ provider: 'x' }] },
]) {
  test(`${JSON.stringify(settings)} is no setting of the judge`, async (t) => {
    const { change } = await openDomain(t);
    assert.equal((await change(settings)).error, 'invalid-judge-settings');
  });
}
