/*
 * Takes view keys apart and builds plugin keys, then checks that both directions agree. Wrong
 * capitals, an absent part or a colon inside an id give undefined rather than an error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseViewKey, pluginViewKey } from './view-key.ts';

test('a view key is a view of our own, or a plugin and its view', () => {
  assert.deepEqual(parseViewKey('settings'), { kind: 'builtin', key: 'settings' });
  const key = pluginViewKey('acme', 'board');
  assert.deepEqual(parseViewKey(key), { kind: 'plugin', key, pluginId: 'acme', viewId: 'board' });
  for (const wrong of ['Settings', 'plugin::board', 'plugin:acme', 'plugin:acme:', pluginViewKey('acme', 'a:b'), '']) {
    assert.equal(parseViewKey(wrong), undefined, wrong);
  }
});
