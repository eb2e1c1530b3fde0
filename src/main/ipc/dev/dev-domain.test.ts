/*
 * Tests the two development channels through test windows, with settings in a temporary home. The
 * first test sets and clears the override and watches the threshold that the budget code computes;
 * the second shows that a packaged application refuses both channels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setIsPackaged } from '../../../boot/dev-flags.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { resolveCompactionPreflightBudget } from '../../models/budget/route-context-budget.ts';
import { openSettings } from '../../settings/settings-service.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerDevIpc } from './register-dev-ipc.ts';

const { setPreflightOverride, getPreflightStatus } = CHANNELS.dev;

test('a developer moves the threshold at which conversations are compacted, and back', async (t) => {
  // Has to come before `registerDevIpc`, which reads the flag once, at registration.
  setIsPackaged(false);
  installModelCatalog({ schemaVersion: 1, providers: {} } as ModelCatalog);
  const settingsService = openSettings(temporaryHome(t));
  // The installed catalog is empty, so the settings themselves state the context window.
  await settingsService.patch({ llm: { vendors: { openai: { model: 'some-model', contextWindow: 100_000 } } } });
  const { context, ask, askRaw } = openTestWindows();
  registerDevIpc({ ...context, settingsService });
  const conversation = {
    provider: null,
    lastReportedSubscriptionContextWindow: null,
    settingsService: settingsService as never,
  };
  // Computed anew at each call and not asked over the channel, which shows that the override
  // reaches the budget itself.
  const threshold = () => resolveCompactionPreflightBudget(conversation).preflight;
  const usual = threshold();
  const status = await ask(getPreflightStatus);
  const none = { runtimeOverride: null, envOverride: null };
  assert.deepEqual(status, { ok: true, ...none, effective: usual, provider: 'openai', model: 'some-model' });

  // 'many' and undefined become NaN, Infinity is not finite, and 0 and -5 are not above zero. Null
  // is missing here because it clears the override.
  for (const value of [0, -5, 'many', Infinity, undefined])
    assert.deepEqual(await askRaw(setPreflightOverride, [value]), { ok: false, error: 'invalid-value' });
  assert.deepEqual(await ask(setPreflightOverride, 900), { ok: true, value: 900 });
  assert.equal(threshold(), 900);
  assert.deepEqual(await ask(setPreflightOverride, null), { ok: true, value: null });
  assert.equal(threshold(), usual);
});

test('an installed application refuses it, whoever asks', async (t) => {
  setIsPackaged(true);
  // The flag outlives the test, so it is put back even when an assertion fails.
  t.after(() => setIsPackaged(false));
  const { context, askRaw, main } = openTestWindows();
  registerDevIpc({ ...context, settingsService: openSettings(temporaryHome(t)) });
  // Two channels times two kinds of frame make four requests, all with the same refusal.
  for (const channel of [setPreflightOverride, getPreflightStatus])
    for (const isMainFrame of [true, false])
      assert.deepEqual(await askRaw(channel, [5], main, isMainFrame), { ok: false, error: 'production-disabled' });
});
