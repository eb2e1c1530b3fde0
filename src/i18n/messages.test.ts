/*
 * Keeps the English and Korean texts in step. The first test compares the files on disk with what
 * each index exports, so a family that was never joined is noticed; the second compares keys and
 * placeholders, family by family.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import * as english from './messages/en/index.ts';
import * as korean from './messages/ko/index.ts';

const languages = { en: english, ko: korean } as const;
/**
 * Order and repetition don't count, as a translation may need others: '{b} {a} {b}' gives `{a}`
 * and `{b}`. A text without placeholders gives an empty list.
 */
const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort();

test('every family file is joined to its catalogue and holds only keys of its own name', () => {
  for (const [locale, families] of Object.entries(languages)) {
    const files = readdirSync(new URL(`messages/${locale}/`, import.meta.url))
      .filter((file) => file !== 'index.ts')
      .map((file) => file.replace('.ts', ''));
    assert.deepEqual(Object.keys(families).sort(), files.sort(), `the index of ${locale}`);
    for (const [family, messages] of Object.entries(families)) {
      const strangers = Object.keys(messages).filter((key) => !key.startsWith(`${family}.`));
      assert.deepEqual(strangers, [], `strange keys in ${locale}/${family}.ts`);
    }
  }
});

test('the languages have the same keys, in the same order, with the same placeholders', () => {
  for (const [family, messages] of Object.entries(english)) {
    // A family that Korean lacks becomes an empty one, so the comparison below fails and names it.
    const translated: Record<string, string> = new Map(Object.entries(korean)).get(family) ?? {};
    // Arrays are compared by position, so a key in another place fails as well.
    assert.deepEqual(Object.keys(translated), Object.keys(messages), `keys of ${family}`);
    for (const [key, text] of Object.entries(messages)) {
      assert.deepEqual(placeholders(translated[key]!), placeholders(text), `placeholders of ${key}`);
    }
  }
});
