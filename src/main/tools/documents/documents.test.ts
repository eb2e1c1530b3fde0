/*
 * Runs the read and open document tools against stub services and real files in the bench's
 * workspace. The stub records what the parser was asked for and counts the leases held, so a test
 * can check both the translated selection and that the lease was given back. The files are made
 * once at load and shared by the tests, while each call of documents() starts with a fresh record
 * and counter.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { CodedError } from '../../../shared/coded-error.ts';
import type { ToolExecutionContext } from '../../tool-execution/contracts.ts';
import { toolBench } from '../tools.fixture.ts';
import type { DocumentServices } from './document-tool.ts';
import { OpenDocumentTool } from './open-document.ts';
import { ReadDocumentTool } from './read-document.ts';

const { base, at, put, call } = toolBench();

/** Stands for those who read documents, and tells what it was asked for. */
function documents(failure?: () => void) {
  const parsed: unknown[] = [];
  let held = 0;
  const services: DocumentServices = {
    async acquireDocumentPreview(_owner, { signal }) {
      // Raised here and lowered by release, so zero after a call means that every lease taken was
      // returned.
      held += 1;
      return {
        signal,
        // The failure hook runs before the record is made, so a parse that throws leaves none.
        // slice(1) drops the bytes and keeps format, index and window.
        async parse(...asked) {
          failure?.();
          parsed.push(asked.slice(1));
          return 'document';
        },
        release: () => void (held -= 1),
      };
    },
    readDocumentFile: async () => new Uint8Array(1),
    selectDocumentWindow: (path, document, selection) => ({
      output: JSON.stringify({ path, document, selection }),
      isError: false,
    }),
    openDocumentPanel: async (path) => ({ output: JSON.stringify({ ok: true, path }), isError: false }),
  };
  // Parses the output whether it is a result or a coded error, so tests can read `selection` or
  // `error` straight from it.
  const answerOf =
    (tool: ReadDocumentTool | OpenDocumentTool) =>
    async (input: object, more: Partial<ToolExecutionContext> = {}) =>
      JSON.parse((await call(tool, { ...input }, more)).output);
  return {
    parsed,
    held: () => held,
    read: answerOf(new ReadDocumentTool(services)),
    open: answerOf(new OpenDocumentTool(services)),
  };
}

put('a.csv', 'a,b');
put('a.pdf', '%PDF');
put('a.txt', 'text');
// A directory with a table's extension passes the format check and is stopped only by the test for
// a regular file.
mkdirSync(at('folder.xlsx'));
writeFileSync(join(base, 'outside.csv'), 'x');
// The link itself lies inside the workspace and its target outside, so only the access check made
// after following links can refuse it.
symlinkSync(join(base, 'outside.csv'), at('link.csv'));

test('a document is read by the part that was asked for', async () => {
  const { read, parsed, held } = documents();
  const { selection } = await read({ path: 'a.csv' });
  assert.deepEqual(selection, { kind: 'sheet', sheet: 0, rowCount: 20, columnCount: 10 });
  await read({ path: 'a.csv', selection: { kind: 'info' } });
  await read({ path: 'a.pdf', selection: { kind: 'page', page: 3 } });
  // Page 3 becomes index 2, and info asks for a single cell. The strict comparison tells an
  // undefined offset from an absent one, so the first window must list both offsets.
  assert.deepEqual(parsed, [
    ['csv', 0, { rowOffset: undefined, columnOffset: undefined, rowCount: 20, columnCount: 10 }],
    ['csv', 0, { rowCount: 1, columnCount: 1 }],
    ['pdf', 2, undefined],
  ]);
  assert.equal(held(), 0);
});

test('what is no document, or out of reach, is refused with a code', async () => {
  const { read, open } = documents();
  const strict = { blockReadsOutsideWorkingDirectories: true };
  // 100 rows and 50 columns are each within their own limit, but together make 5000 cells, above
  // the 500 allowed.
  for (const [answer, code] of [
    [read({ path: 'file:///a.csv' }), 'not-a-file'],
    [read({ path: 'a.txt' }), 'unsupported-format'],
    [read({ path: 'none.csv' }), 'read-failed'],
    [read({ path: 'a.pdf', selection: { kind: 'sheet' } }), 'invalid-arguments'],
    [read({ path: 'a.csv', selection: { kind: 'sheet', rowCount: 100, columnCount: 50 } }), 'invalid-arguments'],
    [read({ path: 'link.csv' }, strict), 'access-denied'],
    [open({}), 'invalid-arguments'],
    [open({ path: 'folder.xlsx' }), 'not-a-file'],
  ] as const) {
    assert.equal((await answer).error, code);
  }
  // The tool hands on the real path, so this also relies on at() giving a path without links in
  // it.
  assert.deepEqual(await open({ path: 'a.csv' }), { ok: true, path: at('a.csv') });
});

test('a read that fails or is stopped gives its place free', async () => {
  // One controller serves all three cases. Only the last aborts it, so that case must stay last:
  // any case after it would start with an aborted signal and answer superseded.
  const stop = new AbortController();
  for (const [failure, code] of [
    [
      () => {
        throw new CodedError('encrypted', 'Locked.');
      },
      'encrypted',
    ],
    [
      () => {
        throw new TypeError('bug');
      },
      'read-failed',
    ],
    [() => stop.abort(), 'superseded'],
  ] as const) {
    const { read, held } = documents(failure);
    assert.equal((await read({ path: 'a.csv' }, { abortSignal: stop.signal })).error, code);
    assert.equal(held(), 0);
  }
});
