/*
 * Covers the parser of `hooks.json`, the splitting of command texts and the trust hash. Most
 * parser cases come from tables in which a small builder makes a document with one `PreToolUse`
 * handler. The hash test works on a temporary folder and changes one thing at a time, so the order
 * of its steps matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { splitCommandText } from './hook-command.ts';
import { hookConfigTrustHash } from './hooks-config-file.ts';
import { parseHooksConfig } from './hooks-config.ts';

const handler = { type: 'command', command: ['node', './check.js'] };
/**
 * `fields` override the default handler. An undefined matcher leaves the key out altogether, which
 * the parser treats differently from a value that is no string.
 */
const group = (fields: object, matcher?: unknown) => ({
  hooks: { PreToolUse: [{ ...(matcher !== undefined && { matcher }), hooks: [{ ...handler, ...fields }] }] },
});

test('a handler for every tool', () => {
  // `*` leaves no `matcher` key in the entry. The id reads as event name, group 0, handler 0.
  assert.deepEqual(parseHooksConfig(group({}, '*')), {
    entries: [{ id: 'PreToolUse#0.0', event: 'pre', command: handler.command, timeoutMs: 60_000, source: 'config' }],
    warnings: [],
    errors: [],
  });
});

const noAnchor =
  'hooks.json: PreToolUse#0.0 command "curl x" is a PATH-binary with no local script argument — rejected (no stable hash anchor for the trust lockfile)';

// Columns are name, document, warnings, errors and number of entries. A rejected handler yields 0
// entries, but a broken matcher yields an error and still 1 entry.
for (const [name, document, warnings, errors, entries] of [
  ['no object', [], ['hooks.json: top-level value is not an object — ignored'], [], 0],
  ['an unknown event', { hooks: { Later: [] } }, ['hooks.json: unknown event "Later" — entry ignored'], [], 0],
  [
    'a matcher where none counts',
    { hooks: { Stop: [{ matcher: 'x', hooks: [handler] }] } },
    ['hooks.json: Stop[0].matcher "x" ignored: event has no matcher support'],
    [],
    1,
  ],
  [
    'a broken matcher keeps its entry',
    group({}, '(a)\\1'),
    [],
    [
      'hooks.json: PreToolUse[0].matcher "(a)\\\\1" is not a valid regular expression (matcher backreferences are not supported) — rejected',
    ],
    1,
  ],
  ['a command without a script', group({ command: 'curl x' }), [], [noAnchor], 0],
  [
    'another kind of handler',
    group({ type: 'url' }),
    [],
    ['hooks.json: PreToolUse#0.0 handler.type must be "command" (got "url") — rejected'],
    0,
  ],
  [
    'no time at all',
    group({ timeoutMs: 0 }),
    ['hooks.json: PreToolUse#0.0 handler.timeoutMs must be a positive integer — defaulting to 60000ms'],
    [],
    1,
  ],
  ['more time than there is', group({ timeoutMs: 1e9 }), [], [], 1],
] as const) {
  test(`hooks.json with ${name}`, () => {
    const read = parseHooksConfig(document);
    assert.deepEqual([read.warnings, read.errors, read.entries.length], [warnings, errors, entries]);
    // Holds for each case: a timeout of 0 falls back to the default with a warning, while 1e9 is
    // cut to 60000 without one.
    assert.ok(read.entries.every(({ timeoutMs }) => timeoutMs === 60_000));
  });
}

for (const [env, accepted] of [
  [{ LEVEL: 'high' }, true],
  [{ PATH: '/tmp' }, false],
  [{ QOR_HOOK_TYPE: 'x' }, false],
  [{ A: 'b\n' }, false],
] as const) {
  // A forbidden variable costs the whole handler, not just the variable, hence 0 entries.
  // `bundled` is needed because `env` is not looked at otherwise.
  test(`a plugin ${accepted ? 'may' : 'may not'} set ${JSON.stringify(env)}`, () =>
    assert.equal(parseHooksConfig(group({ env }), { bundled: true }).entries.length, accepted ? 1 : 0));
}

test('a text is split by its quotes, and nothing in it is expanded', () => {
  // In the template `a\\ b` stands for a backslash and a space, which keeps `a b` one word. `""`
  // gives an empty word, and `c"d"e` joins into `cde`.
  assert.deepEqual(splitCommandText(`sh "./my hook.sh" '$HOME' a\\ b "" c"d"e`), [
    'sh',
    './my hook.sh',
    '$HOME',
    'a b',
    '',
    'cde',
  ]);
  assert.equal(splitCommandText(`sh "open`), undefined);
});

test('the trust hash pins the document and its scripts, which lie beside it', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'qor-hooks-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'hooks.json');
  const script = join(folder, 'check.js');
  const hash = () => hookConfigTrustHash(path).trustHash;
  assert.equal(hash(), null);
  writeFileSync(path, JSON.stringify(group({})));
  // The script doesn't exist yet, so this first hash contains the marker for a missing one.
  const hashes = [hash()];
  writeFileSync(script, 'one');
  hashes.push(hash());
  assert.deepEqual(hookConfigTrustHash(path).entries[0]?.command, ['node', script]);
  writeFileSync(script, 'two');
  hashes.push(hash());
  writeFileSync(path, 'no json');
  hashes.push(hash());
  // Four states, four hashes: script missing, `one`, `two`, and a document that is not JSON.
  assert.equal(new Set(hashes).size, 4);
  assert.match(hookConfigTrustHash(path).errors[0]!, /not valid JSON/);
  rmSync(path);
  // A folder of that name exists but can't be read as a file, which must give null like an absent
  // document.
  mkdirSync(path);
  assert.equal(hash(), null);
});
