/*
 * Covers the record file, the line splitter and the two line iterators, using real files below a
 * temporary root. Record files are checked both through `loadSync` and by their bytes on disk,
 * while the splitter is fed hand-cut chunks to place the edges exactly.
 */
import assert from 'node:assert/strict';
import { closeSync, mkdtempSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import {
  createJsonlLineSplitter,
  iterateJsonlLines,
  iterateJsonlLinesFromFd,
  JsonlRecordFile,
  parseJsonlLines,
} from './jsonl.ts';

const root = mkdtempSync(join(tmpdir(), 'qor-jsonl-'));
after(() => rmSync(root, { recursive: true }));

async function collect(lines: AsyncIterable<string>) {
  const all: string[] = [];
  for await (const line of lines) all.push(line);
  return all;
}

/**
 * Collects malformed lines for the test to inspect, and fails the test on any read error that is
 * reported.
 */
function records(name: string) {
  const path = join(root, name);
  const malformed: string[] = [];
  const file = new JsonlRecordFile<number>(path, {
    accept: (value): value is number => typeof value === 'number',
    onMalformedLine: (line) => malformed.push(line),
    onReadFailure: (error) => assert.fail(String(error)),
  });
  return { path, file, malformed };
}

test('200 appends started together all land', async () => {
  const { file } = records('crowd.jsonl');
  const all = Array.from({ length: 200 }, (_, index) => index);
  await Promise.all(all.map((index) => file.append(index)));
  assert.deepEqual(file.loadSync(), all);
});

test('a line cut short by a crash costs that record alone', async () => {
  const { path, file, malformed } = records('torn.jsonl');
  // Three cases in one file: a good record, valid JSON of the wrong type, and a last line without
  // its line feed.
  writeFileSync(path, '1\n"refused"\n{"half":');
  await file.append(2);
  assert.deepEqual(file.loadSync(), [1, 2]);
  // The refused string is missing from the records but is not reported here: only text that fails
  // to parse counts as malformed.
  assert.deepEqual(malformed, ['{"half":']);
});

test('a rewrite replaces all records', async () => {
  const { path, file } = records('rewritten.jsonl');
  // The file does not exist yet. That reads as no records and must not reach `onReadFailure`,
  // which would fail the test.
  assert.deepEqual(file.loadSync(), []);
  await file.rewrite([1, 2]);
  assert.equal(readFileSync(path, 'utf8'), '1\n2\n');
  await file.rewrite([]);
  assert.equal(readFileSync(path, 'utf8'), '');
  assert.equal(statSync(path).mode & 0o777, 0o600);
});

test('blank lines and carriage returns carry nothing', () => {
  assert.deepEqual(parseJsonlLines('a\r\n\r\n \nb'), ['a', 'b']);
});

test('a line may have exactly the maximum size, however its bytes arrive', () => {
  // In latin1 each character stands for one byte, so a chunk can end in the middle of a UTF-8
  // character.
  const split = (maximum: number, ...chunks: string[]) => {
    const splitter = createJsonlLineSplitter(maximum);
    return [...chunks.flatMap((chunk) => [...splitter.push(Buffer.from(chunk, 'latin1'))]), ...splitter.end()];
  };
  const euro = Buffer.from('€').toString('latin1');
  // The first line has 1 + 3 bytes and just fits into 4, as its carriage return is not counted.
  // The line feed that ends it arrives with the last chunk, and the second one there ends an empty
  // line.
  assert.deepEqual(split(4, `a${euro[0]}`, `${euro.slice(1)}\r`, '\n\nb'), ['a€', '', 'b']);
  assert.throws(() => split(3, `a${euro}\n`), /exceeds the maximum size/);
  assert.throws(() => split(3, 'abcd'), /exceeds the maximum size/); // before its end arrives
});

test('files are read line by line, compressed or not', async () => {
  const lines = Array.from({ length: 9_000 }, (_, index) => `${index}€€€`); // well over one chunk, characters across its edge
  const plain = join(root, 'lines.jsonl');
  writeFileSync(plain, lines.join('\n'));
  writeFileSync(`${plain}.gz`, gzipSync(lines.join('\n')));
  assert.deepEqual(await collect(iterateJsonlLines(plain)), lines);
  assert.deepEqual(await collect(iterateJsonlLines(`${plain}.gz`)), lines);
  // Leaving the loop early runs the iterator's cleanup while compressed data is still unread.
  for await (const line of iterateJsonlLines(`${plain}.gz`)) {
    assert.equal(line, lines[0]);
    break;
  }
  await assert.rejects(collect(iterateJsonlLines(join(root, 'absent.gz'))), { code: 'ENOENT' });
  writeFileSync(`${plain}.gz`, 'not compressed');
  await assert.rejects(collect(iterateJsonlLines(`${plain}.gz`)), { code: 'Z_DATA_ERROR' });
});

test('a pass over a descriptor ends at the length it was given', async () => {
  const path = join(root, 'growing.jsonl');
  writeFileSync(path, '1\n2\n3\n');
  const descriptor = openSync(path, 'r');
  try {
    // Four bytes cover two records with their line feeds; the third lies beyond the given length
    // and is not seen.
    assert.deepEqual(await collect(iterateJsonlLinesFromFd(descriptor, 4)), ['1', '2']);
    assert.deepEqual(await collect(iterateJsonlLinesFromFd(descriptor, 0)), []);
    // The file has 6 bytes, so the read at offset 6 returns nothing although one more byte was
    // promised.
    await assert.rejects(collect(iterateJsonlLinesFromFd(descriptor, 7)), /ended before its expected length/);
  } finally {
    closeSync(descriptor);
  }
});
