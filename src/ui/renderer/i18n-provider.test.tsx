/*
 * Renders a small button inside the provider and checks that its text follows the saved, pushed
 * and chosen language. A fake bridge on the global object supplies the settings and records what
 * is saved.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { act, cleanup, render, screen } from '@testing-library/react';
import { setLocale, t } from '../../i18n/runtime.ts';
import type { AppSettings } from '../../shared/app-settings.ts';
import { I18nProvider, useI18n } from './i18n-provider.tsx';

type Language = string;
const settings = (language: Language) => ({ appearance: { language } }) as unknown as AppSettings;
const page = globalThis as { qorApi?: unknown };

afterEach(() => {
  cleanup();
  delete page.qorApi;
  // The locale of the translation runtime is module state and would otherwise carry over into the
  // next test.
  setLocale('en');
});

function Probe() {
  const i18n = useI18n();
  return (
    <button type="button" onClick={() => i18n.setLocale('ko')}>
      {i18n.t('sidebar.justNow')}
    </button>
  );
}

function show(answer: Promise<AppSettings>) {
  const saved: unknown[] = [];
  let pushed = (_settings: AppSettings) => {};
  page.qorApi = {
    getSettings: () => answer,
    updateSettings: (patch: unknown) => {
      saved.push(patch);
      // Saving fails here, so a choice that stays visible shows that it does not wait for the
      // save.
      return Promise.reject(new Error('the disk is full'));
    },
    onSettingsUpdated: (handler: typeof pushed) => {
      pushed = handler;
      return () => {
        pushed = () => {};
      };
    },
  };
  render(
    <I18nProvider>
      <Probe />
    </I18nProvider>,
  );
  // The handler is looked up at the time of the push, because the provider replaces the empty one
  // only in its effect.
  return { saved, push: (language: Language) => act(async () => pushed(settings(language))) };
}

test('the window opens in the saved language and follows its changes', async () => {
  // The regional tag is normalised, which is why the document's language is expected to be plain
  // 'ko'.
  const { push } = show(Promise.resolve(settings('ko-KR')));
  await screen.findByText('방금 전');
  assert.deepEqual([document.documentElement.lang, t('sidebar.justNow')], ['ko', '방금 전']);
  await push('en');
  await screen.findByText('just now');
});

test('a choice shows at once and is saved, also when a late first answer disagrees', async () => {
  const first = Promise.withResolvers<AppSettings>();
  const { saved } = show(first.promise);
  screen.getByRole('button').click();
  await screen.findByText('방금 전');
  assert.deepEqual(saved, [{ appearance: { schemaVersion: 3, language: 'ko' } }]);
  // The click has already raised the provider's request count, so this older answer is dropped and
  // does not switch the text back to English.
  await act(async () => first.resolve(settings('en')));
  assert.ok(screen.getByText('방금 전'));
});

test('a page without a bridge still speaks', async () => {
  render(
    <I18nProvider initialLocale="en">
      <Probe />
    </I18nProvider>,
  );
  screen.getByRole('button', { name: 'just now' }).click();
  await screen.findByText('방금 전');
});
