/*
 * Checks language tags, placeholders, text fallback, listeners and competing changes of language.
 * The tests share the state of translate.ts, so their order counts: the fallback test leaves a
 * Korean catalog behind, from which the listener test reads its text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localeInfo, normalizeLocale } from './locale.ts';
import {
  getLocale,
  interpolate,
  loadLocaleMessages,
  onLocaleChange,
  registerLocaleLoader,
  setLocale,
  t,
  translate,
  tryLoadLocaleMessages,
} from './translate.ts';

test('any language tag leads to a supported language', () => {
  for (const [value, locale] of [
    ['ko-KR', 'ko'],
    ['ko_KR', 'ko'],
    ['KO', 'ko'],
    ['EN-us', 'en'],
    ['fr-FR', 'en'],
    [' ko', 'en'],
    ['', 'en'],
    [undefined, 'en'],
    [7, 'en'],
  ] as const) {
    assert.equal(normalizeLocale(value), locale, String(value));
  }
  // An inherited object property must not pass for a language.
  assert.equal(localeInfo('constructor'), undefined);
});

test('placeholders are filled once, and only by values that were given', () => {
  // Values are inserted literally: "{b}" is not filled again, and "$&" is not expanded as a
  // replacement pattern.
  for (const [template, vars, text] of [
    ['{count} of {count}', { count: 3 }, '3 of 3'],
    ['{name}', undefined, '{name}'],
    ['{name} {toString}', { other: 1 }, '{name} {toString}'],
    ['{a}{b}', { a: '{b}', b: '$&' }, '{b}$&'],
    ['{two words} {}', { two: 1, words: 2 }, '{two words} {}'],
  ] as const) {
    assert.equal(interpolate(template, vars), text);
  }
});

test('a text comes from its language, else from English, else it is the key', async () => {
  const loads: string[] = [];
  const loader = (messages?: Record<string, string>) => async () => {
    // Records the attempt before it can fail, so failed loads are counted too.
    loads.push(messages ? 'good' : 'bad');
    if (!messages) throw new Error('the resource is gone');
    return messages;
  };

  assert.equal(await tryLoadLocaleMessages('ko'), false, 'without a loader');
  await assert.rejects(loadLocaleMessages('ko'), { message: 'no catalog for locale ko' });

  registerLocaleLoader('ko', loader());
  // Both calls start before the first load has settled.
  assert.deepEqual(await Promise.all([tryLoadLocaleMessages('ko'), tryLoadLocaleMessages('ko')]), [false, false]);
  assert.deepEqual(loads, ['bad'], 'two callers share one load');
  assert.equal(translate('ko', 'sidebar.justNow'), 'just now');

  registerLocaleLoader('ko', loader({ 'sidebar.justNow': '방금 전', 'sidebar.empty': '' }));
  assert.equal(await tryLoadLocaleMessages('ko'), true, 'a failed load is tried again');
  assert.equal(translate('ko', 'sidebar.justNow'), '방금 전');
  // An empty translation counts as present and does not fall back to English.
  assert.equal(translate('ko', 'sidebar.empty'), '');
  assert.equal(translate('ko', 'sidebar.minutesAgo', { count: 3 }), '3m ago');
  assert.equal(translate('ko', 'constructor'), 'constructor');
});

test('a change of language is told once, to everybody', (context) => {
  const errors = context.mock.method(console, 'error', () => {}).mock;
  const heard: string[] = [];
  const listener = (locale: string) => void heard.push(locale);
  const releases = [
    onLocaleChange(() => {
      throw new Error('a broken listener');
    }),
    onLocaleChange(listener),
    onLocaleChange(listener),
  ];

  assert.equal(setLocale('ko-KR'), 'ko');
  // The language is already 'ko', so listeners hear nothing more.
  assert.equal(setLocale('ko'), 'ko');
  assert.deepEqual([heard, getLocale(), t('sidebar.justNow')], [['ko'], 'ko', '방금 전']);
  assert.equal(errors.calls[0]?.arguments[0], "[i18n] a locale-change listener failed for 'ko'");

  releases.forEach((release) => release());
  setLocale('en');
  assert.deepEqual(heard, ['ko']);
});

test('of two languages adopted in a row the last one stays', async () => {
  // Imported late because runtime.ts registers a Korean loader, which would spoil the check
  // without one.
  const { adoptLocale } = await import('./runtime.ts');
  // The second call raises adoptions to 2, so the first, holding 1, no longer sets its language.
  await Promise.all([adoptLocale('ko'), adoptLocale('en')]);
  assert.equal(getLocale(), 'en');
  assert.equal(await adoptLocale('ko_KR'), 'ko');
});
