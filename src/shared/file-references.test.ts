/*
 * Writes markers with `formatFileReference` and feeds them, whole or damaged, to
 * `parseFileReferences`. One sample reference runs through the file: the tables below bend a
 * single part of it or of its marker and name the expected count or error code. Texts that merely
 * resemble a marker must be passed over, while damaged markers must throw.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  FILE_REFERENCE_LIMITS,
  type FileReference,
  formatFileReference,
  isValidFileReference,
  parseFileReferences,
} from './file-references.ts';

/**
 * The quotes in the path and the bracket in the hunk id would end a marker early if its strings
 * were not encoded as JSON.
 */
const reference: FileReference = { path: 'src/a "b".ts', startLine: 3, endLine: 7, turnId: 't-1', hunkId: 'h]1' };
/**
 * The key is left out rather than set to undefined, because the strict `deepEqual` below tells the
 * two apart.
 */
const { hunkId: _hunk, ...wholeFile } = reference;
const marker = formatFileReference(1, reference);

test('a marker is read back where it stands', () => {
  const text = `see ${marker}, ${marker} and ${formatFileReference(2, wholeFile)}`;
  const found = parseFileReferences(text);
  assert.deepEqual(
    found.map(({ n, reference: parsed }) => [n, parsed]),
    [
      [1, reference],
      [1, reference],
      [2, wholeFile],
    ],
  );
  // Offsets count from the start of the whole message and `end` is exclusive, so a slice gives
  // back exactly the marker, here its second occurrence.
  assert.equal(text.slice(found[1]!.start, found[1]!.end), marker);
});

// In the overlapping case the marker stands behind the end of #1 but still inside #2, so just the
// last one counts.
for (const [name, text, count] of [
  ['in pasted text', `----- Pasted text #3 (1 lines) -----\n${marker}\n----- end Pasted text #3 -----\n${marker}`, 1],
  ['in pasted text without an end', `----- Pasted text #3 (1 lines) -----\n${marker}`, 0],
  [
    'in pasted texts that overlap',
    `----- Pasted text #1 (1 lines) -----\n----- Pasted text #2 (1 lines) -----\n----- end Pasted text #1 -----\n${marker}\n----- end Pasted text #2 -----\n${marker}`,
    1,
  ],
  ['that only mentions a path', '[File #1 — path: src/a.ts] [File #1 — path: "a"] x', 0],
  ['with other text behind the path', `[File #1 — path: "a" ${marker}`, 1],
] as const) {
  test(`a marker ${name}`, () => assert.equal(parseFileReferences(text).length, count));
}

/**
 * Numbering starts at 1 because 0 is refused. The same reference under 65 numbers counts as 65,
 * one over the limit of 64.
 */
const many = (count: number) => Array.from({ length: count }, (_, n) => formatFileReference(n + 1, reference)).join('');
for (const [name, text, code] of [
  ['one number for two references', marker + formatFileReference(1, wholeFile), 'file-reference-invalid'],
  ['an open path', '[File #1 — path: "a', 'file-reference-invalid'],
  ['a path that goes on for ever', `[File #1 — path: "${'a'.repeat(5_000)}`, 'file-reference-too-large'],
  ['a path outside the project', marker.replace('src/a', '../a'), 'file-reference-invalid'],
  ['a text that is no JSON', marker.replace('src/a', '\\qsrc'), 'file-reference-invalid'],
  ['the number 0', marker.replace('#1', '#0'), 'file-reference-invalid'],
  ['no end', marker.slice(0, -1), 'file-reference-invalid'],
  ['many numbers', many(FILE_REFERENCE_LIMITS.maxCount + 1), 'file-reference-too-large'],
  ['many markers', marker.repeat(FILE_REFERENCE_LIMITS.maxOccurrences + 1), 'file-reference-too-large'],
] as const) {
  test(`markers with ${name} are refused`, () => assert.throws(() => parseFileReferences(text), { message: code }));
}

// Each change spoils one field of a valid reference, so that field alone explains the refusal.
// With `startLine` at 3, for example, an `endLine` of 2 runs backwards.
for (const change of [
  { path: '' },
  { path: '~/a' },
  { path: '/a' },
  { path: 'C:a' },
  { path: 'a//b' },
  { path: 'a/./b' },
  { path: 'a\\b' },
  { path: 'a\nb' },
  { path: 'a'.repeat(1_025) },
  { startLine: 0 },
  { endLine: 2 },
  { turnId: '' },
  { hunkId: 'h'.repeat(129) },
]) {
  test(`a reference with ${JSON.stringify(change).slice(0, 40)} is none`, () => {
    assert.equal(isValidFileReference({ ...reference, ...change }), false);
    assert.throws(() => formatFileReference(1, { ...reference, ...change }), { code: 'file-reference-invalid' });
  });
}
