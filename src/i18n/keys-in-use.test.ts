/*
 * Searches the source text for quoted message keys and fails when the English catalogue lacks one.
 * It sees only literals in single quotes, passed to `t` or `translate` or given to a property
 * ending in `Key`; keys put together at run time escape it.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { test } from 'node:test';
import { en } from './messages/en.ts';

// A key without a text shows itself to the user, and nothing else would notice.
const uses = [/\b(?:t|translate)\(\s*(?:[\w.]+,\s*)?'(\w+(?:\.[\w-]+)+)'/g, /\b\w*[a-z]Key: '(\w+(?:\.[\w-]+)+)'/g];

test('every key that the code names has a text', () => {
  const root = new URL('../', import.meta.url);
  const missing = globSync('**/*.{ts,tsx}', { cwd: root, exclude: ['i18n/messages/**', '**/*.test.*'] }).flatMap(
    (file) => {
      const source = readFileSync(new URL(file, root), 'utf8');
      const keys = uses.flatMap((use) => [...source.matchAll(use)].map((match) => match[1]!));
      // A missing key is listed with its file, such as `view.ts: app.nope`.
      return keys.filter((key) => !Object.hasOwn(en, key)).map((key) => `${file}: ${key}`);
    },
  );
  assert.deepEqual(missing, []);
});
