/*
 * Checks the exact fault text for each kind of bad grant, and the naming of temporary folders,
 * including the ids that must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sandboxTempPrincipalDirName, validatePluginSandboxGrants } from './plugin-grants.ts';

const why = 'to find fonts';
const fonts = { kind: 'hostDirectory', segments: ['fonts'], why };
const chosen = { kind: 'userChosenDirectory', configKey: 'folder', why };
/**
 * One string key and one number key, so that a grant can name a fitting key, one of the wrong
 * type, or one that is not declared.
 */
const manifest = { configSchema: { properties: { folder: { type: 'string' }, size: { type: 'number' } } } };

// An expected fault of `undefined` means that the grants are valid. `toString` is there because
// every plain object inherits it: only the manifest's own keys may count.
for (const [sandbox, fault] of [
  [undefined, undefined],
  [{ read: [fonts, chosen], write: [chosen] }, undefined],
  [{ read: [], delete: [] }, 'sandbox must be an object with only read and write'],
  [{ read: Array(9).fill(fonts) }, 'sandbox.read must have at most 8 entries'],
  [{ write: [fonts] }, 'sandbox.write[0]: hostDirectory is read only'],
  [{ read: [fonts, { ...fonts, segments: ['etc'] }] }, 'sandbox.read[1].segments does not name a host directory'],
  [{ read: [{ ...fonts, why: ' ' }] }, 'sandbox.read[0].why must have 1-400 non-blank characters'],
  [{ read: [{ ...fonts, why: 'x'.repeat(401) }] }, 'sandbox.read[0].why must have 1-400 non-blank characters'],
  [{ write: [{ ...chosen, configKey: 'toString' }] }, 'sandbox.write[0].configKey must name a declared config key'],
  [{ write: [{ ...chosen, configKey: 'size' }] }, 'sandbox.write[0].configKey must name a string config key'],
] as const) {
  test(`grants of an extension: ${fault ?? 'valid'}`, () => {
    assert.equal(validatePluginSandboxGrants({ ...manifest, sandbox }, new Set(['fonts'])), fault);
  });
}

test('each extension has a temporary folder that no other can name', () => {
  // The bytes of `a` and `b` are 61 and 62 in hexadecimal.
  assert.equal(sandboxTempPrincipalDirName({ kind: 'plugin', id: 'ab' }), 'plugin-6162');
  // An empty id, a lone surrogate that UTF-8 cannot carry, and 101 bytes where 100 are allowed.
  for (const id of ['', '\uD800', 'x'.repeat(101)]) {
    assert.throws(() => sandboxTempPrincipalDirName({ kind: 'plugin', id }), /cannot name a temp directory/);
  }
  assert.throws(() => sandboxTempPrincipalDirName({ kind: 'user', id: 'a' }), /unknown principal kind "user"/);
});
