/*
 * Drives the language switch with loaders that the test controls and a view that logs its calls.
 * The steps build on each other: one ko load fails, the next is overtaken by en, and the last
 * finds its catalog present.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerLocaleLoader } from '../../i18n/runtime.ts';
import { DockLanguage, requireDockLocale } from './dock-language.ts';

test('the dock keeps its language until the next one has arrived', async (context) => {
  const errors = context.mock.method(console, 'error', () => {}).mock;
  const steps: string[] = [];
  const language = new DockLanguage({
    adopt: (locale) => steps.push(locale),
    redraw: () => steps.push('redraw'),
    showMessage: (text) => steps.push(text),
  });

  registerLocaleLoader('ko', () => Promise.reject(new Error('the resource is gone')));
  await language.follow('ko');
  // The splice empties the log as it reads it, so each check sees only its own steps.
  assert.deepEqual(steps.splice(0), ['redraw', 'The ko interface language could not be loaded.']);
  assert.equal(errors.calls[0]?.arguments[0], '[floating-dock] the ko language catalog failed to load');

  const arriving = Promise.withResolvers<Record<string, string>>();
  registerLocaleLoader('ko', () => arriving.promise);
  const late = language.follow('ko');
  // English is already loaded and is adopted at once, while ko is still on its way. When ko
  // arrives its number is out of date and it is dropped.
  await language.follow('en');
  arriving.resolve({});
  await late;
  assert.deepEqual(steps.splice(0), ['redraw', 'en'], 'a newer language wins');

  // The overtaken load still filled the catalog, so ko is adopted directly, without a redraw.
  await language.follow('ko');
  assert.deepEqual(steps, ['ko']);
});

test('a language that the dock does not know is refused', () => {
  assert.throws(() => requireDockLocale('fr'), { message: 'Unknown dock locale: "fr"' });
});
