/*
 * Feeds whole patch texts to parsePatchEnvelope and compares the full result: one long patch that
 * must be read, then a table of broken ones with the exact message for each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parsePatchEnvelope } from './patch-envelope.ts';

const envelope = (...body: string[]) => ['*** Begin Patch', ...body, '*** End Patch'].join('\n');

test('reads every kind of change, out of a fenced block and with Windows line ends', () => {
  const body = [
    '*** Add File: a.txt',
    '+one',
    '+',
    '*** Delete File:  b.txt ',
    '',
    '*** Update File: c.txt',
    '*** Move to: d.txt',
    '@@  fn()',
    ' kept',
    '-old',
    '+new',
    '',
    '*** End of File',
    '+tail',
  ];
  // The empty body line counts as empty context and so ends up in both lists. The end-of-file mark
  // closes the first chunk, which leaves '+tail' to open a second one without an anchor.
  assert.deepEqual(parsePatchEnvelope(`\n\`\`\`diff\n${envelope(...body)}\n\`\`\`\n`.replaceAll('\n', '\r\n')), {
    ok: true,
    operations: [
      { kind: 'add', path: 'a.txt', content: 'one\n\n' },
      { kind: 'delete', path: 'b.txt' },
      {
        kind: 'update',
        path: 'c.txt',
        moveTo: 'd.txt',
        chunks: [
          { anchor: ' fn()', oldLines: ['kept', 'old', ''], newLines: ['kept', 'new', ''], endOfFile: true },
          { anchor: null, oldLines: [], newLines: ['tail'], endOfFile: false },
        ],
      },
    ],
  });
});

for (const [text, error] of [
  ['', "the first line must be '*** Begin Patch'"],
  ['*** Begin Patch', "the last line must be '*** End Patch'"],
  [envelope(), 'the patch names no files'],
  [envelope('*** Add File: '), 'line 2: Add File needs a path'],
  [envelope('*** Add File: a', '+x', ''), "line 4: every line of an added file must start with '+'"],
  [envelope('*** Update File: a'), 'line 2: Update File a has no changes'],
  [envelope('*** Update File: a', '@@', ' x', '@@', '+y'), "line 5: a chunk must contain at least one '+' or '-' line"],
  [envelope('*** Update File: a', ' x'), "line 3: a chunk must contain at least one '+' or '-' line"],
  [envelope('*** Update File: a', 'x'), "line 3: chunk lines must start with ' ', '-' or '+', got 'x'"],
  [envelope('x'), "line 2: expected '*** Add File:', '*** Update File:' or '*** Delete File:', got 'x'"],
] as const) {
  test(`refuses a patch: ${error}`, () => assert.deepEqual(parsePatchEnvelope(text), { ok: false, error }));
}
