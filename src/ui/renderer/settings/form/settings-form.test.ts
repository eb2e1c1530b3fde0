/*
 * Runs the settings form against a hand-made api that records each patch and each key. A helper
 * opens a form that already follows the default settings; the tests then edit, save and compare
 * what was sent with the snapshot that remains. The answer to a save can be replaced, even by a
 * promise that the test resolves itself, which lets an edit or another request fall into the
 * middle of a save.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AppSettings, type AppSettingsPatch, DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import { SettingsForm } from './settings-form.ts';

type Answer = AppSettings | { ok: false; error: string; message?: string };

function openForm(llm: Partial<AppSettings['llm']> = {}, answer?: () => Answer | Promise<Answer>) {
  const settings = { ...DEFAULT_SETTINGS, llm: { ...DEFAULT_SETTINGS.llm, ...llm } };
  const sent: AppSettingsPatch[] = [];
  const keys: unknown[][] = [];
  let savedCalls = 0;
  const api = {
    updateSettings: async (patch: AppSettingsPatch) => {
      sent.push(patch);
      // By default the chosen search engine comes back as saved. The form follows this answer, so
      // with unchanged settings it would return to the engine it started with.
      return (answer ?? (() => ({ ...settings, webSearch: { provider: 'duckduckgo', ...patch.webSearch } })))();
    },
    setWebApiKey: async (...key: unknown[]) => {
      keys.push(key);
      return key[1] === 'bad' ? { ok: false as const, error: 'invalid-api-key' } : { ok: true as const };
    },
    // With no key ever reported as stored, `webApiKeySet` can become true only through a save of a
    // key.
    hasWebApiKey: async () => false,
  };
  const form = new SettingsForm(api as never, () => (savedCalls += 1));
  form.follow(settings);
  // The count is handed out as a function, since a plain number would stay at 0.
  return { form, sent, keys, settings, savedCalls: () => savedCalls };
}

test('nothing is saved before the settings are there, and the page of the permissions saves itself', async () => {
  const { form, sent, savedCalls } = openForm();
  // This form has not followed any settings, so it must refuse before it touches the empty api.
  assert.equal(await new SettingsForm({} as never, () => {}).saveSettingsTab('llm'), false);
  // The save is awaited as the first element, so the other two are read after it.
  assert.deepEqual([await form.saveSettingsTab('permissions'), sent, savedCalls()], [true, [], 0]);
});

test('requests during a save become one further save', async () => {
  const first = Promise.withResolvers<Answer>();
  // The first save hangs on the promise. Once the list is empty, `shift` gives undefined and the
  // settings are answered at once.
  const answers = [first.promise];
  const { form, sent, settings } = openForm({}, () => answers.shift() ?? settings);
  const saving = form.saveSettingsTab('llm');
  // Both requests name the same tab and share one place in the queue, hence two patches in the end
  // and not three.
  assert.deepEqual(await Promise.all([form.saveSettingsTab('llm'), form.saveSettingsTab('llm')]), [false, false]);
  first.resolve(settings);
  assert.equal(await saving, true);
  // The queued save is started as the first one ends, but the first promise does not wait for it.
  while (form.getSnapshot().saving) await new Promise(setImmediate);
  assert.equal(sent.length, 2);
});

const preset = { providerId: 'acme', baseUrl: 'https://acme.test/v1' };
for (const [name, prepare, expected] of [
  [
    'an unfinished stand-in is left out',
    (form: SettingsForm) =>
      form.edit({
        fallbackChain: [
          { provider: 'openai', model: '' },
          { provider: 'claude', model: 'x' },
        ],
      }),
    { fallbackChain: [{ provider: 'claude', model: 'x' }] },
  ],
  [
    'an emptied address is sent, so that the old one goes',
    (form: SettingsForm) => form.edit({ baseUrl: '  ' }),
    { vendors: { openai: { model: '', baseUrl: '', enableThinking: true, thinkingBudgetTokens: 8000 } } },
  ],
  [
    'the model of a preset is kept under its name',
    (form: SettingsForm) => {
      // Choosing comes first because it replaces the model along with the other fields of the
      // provider; a model typed before would be lost.
      form.chooseProvider('openai-compatible', preset.providerId);
      form.edit({ model: ' m1 ' });
    },
    {
      marketplaceProviderPresetId: 'acme',
      vendors: {
        'openai-compatible': {
          presetModels: { acme: 'm1' },
          baseUrl: '',
          enableThinking: true,
          thinkingBudgetTokens: 8000,
        },
      },
    },
  ],
] as const) {
  test(name, async () => {
    const { form, sent } = openForm();
    prepare(form);
    assert.equal(await form.saveSettingsTab('llm'), true);
    // Laying the expected keys over the patch and comparing with the patch checks just those keys,
    // so a case need not list the others. A nested value such as `vendors` must match as a whole.
    assert.deepEqual({ ...sent[0]!.llm, ...expected }, sent[0]!.llm);
  });
}

test('a provider that is gone stays noticed until the user chooses another', async () => {
  const { form, sent } = openForm({ retiredProvider: 'copilot' });
  form.edit({ streamSmoothing: 'word' });
  await form.saveSettingsTab('llm');
  form.chooseProvider('claude');
  await form.saveSettingsTab('llm');
  // An edit of another field does not name a provider; only the explicit choice does.
  assert.deepEqual(
    sent.map(({ llm }) => llm?.provider),
    [undefined, 'claude'],
  );
});

test('what the user changes during a save stays in the form; a late answer does not bring the old back', async () => {
  const first = Promise.withResolvers<Answer>();
  const { form, settings } = openForm({}, () => first.promise);
  form.edit({ model: 'a' });
  const saving = form.saveSettingsTab('llm');
  // This edit comes after the patch with 'a' was sent, so the answer is outdated for the form
  // although the save itself succeeds.
  form.edit({ model: 'ab' });
  first.resolve(settings);
  assert.equal(await saving, true);
  form.follow(settings);
  assert.deepEqual([form.getSnapshot().fields.model, form.getSnapshot().dirty], ['ab', true]);
});

test('a search key goes to the engine that it was typed for, and a refused one keeps everything from being saved', async () => {
  const { form, sent, keys } = openForm();
  form.chooseWebSearchProvider('tavily');
  form.edit({ webApiKey: ' k1 ' });
  await form.saveSettingsTab('web');
  assert.deepEqual(
    [keys, form.getSnapshot().fields.webApiKey, form.getSnapshot().webApiKeySet],
    [[['tavily', 'k1']], '', true],
  );
  // Changing the engine empties the typed key, so the save that follows sends settings but no key.
  form.edit({ webApiKey: 'for tavily' });
  form.chooseWebSearchProvider('serper');
  await form.saveSettingsTab('web');
  form.edit({ webApiKey: 'bad' });
  assert.equal(await form.saveSettingsTab('web'), false);
  // The refused key is the second one recorded, while the patches stay at two: the key is sent
  // first, and its refusal ends the save.
  assert.deepEqual([keys.length, sent.length, form.getSnapshot().lastSaveError?.tab], [2, 2, 'web']);
});

// One answer is an open refusal; the other looks like settings but carries a level that does not
// exist. Both must leave the edit in place and not report a save.
for (const [answer, message] of [
  [{ ok: false, error: 'x', message: 'No room left.' }, /No room left/],
  [{ ...DEFAULT_SETTINGS, chat: { ...DEFAULT_SETTINGS.chat, processingDisplayLevel: 'loud' } }, /invalid processing/],
] as const) {
  test(`a failed save is told and keeps the form: ${message.source}`, async () => {
    const { form, savedCalls } = openForm({}, () => answer as Answer);
    form.edit({ autoCompact: false });
    assert.equal(await form.saveSettingsTab('chat'), false);
    const { dirty, fields, lastSaveError } = form.getSnapshot();
    assert.deepEqual([dirty, fields.autoCompact, savedCalls()], [true, false, 0]);
    assert.match(lastSaveError!.message, message);
  });
}
