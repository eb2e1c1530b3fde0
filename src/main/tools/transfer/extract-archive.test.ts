/*
 * Runs the extract tool on archives held in memory and looks at both its answer and what it leaves
 * on disk. Well-formed archives come from the tar package or from `member`, which writes headers
 * by hand and so can also build what an archiver would not. Two tests cover extraction that
 * succeeds, and a table gives one further test for each broken or refused archive. They share one
 * project, so the folder "out" is removed before each test: the tool wants a destination that does
 * not exist yet.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { create } from 'tar';
import { toolBench } from '../tools.fixture.ts';
import { ExtractArchiveTool } from './extract-archive.ts';

const { base, at, put, call } = toolBench();
beforeEach(() => rmSync(at('out'), { recursive: true, force: true }));

/**
 * Success and failure both come back as parsed JSON, so a test reads `error` from the result
 * instead of catching an exception.
 */
const extract = async (archive: Buffer, signal = new AbortController().signal) => {
  put('archive', archive);
  const input = { archivePath: 'archive', destinationPath: 'out' };
  const { output } = await call(new ExtractArchiveTool(), input, { abortSignal: signal });
  return JSON.parse(output);
};

interface Member {
  path: string;
  type?: string;
  body?: string | Buffer;
  size?: number;
  mode?: number;
  linkPath?: string;
}

/** A member as no archiver would write it. */
function member({ path, type = '0', body = '', size = body.length, mode = 0o644, linkPath = '' }: Member): Buffer {
  // A tar header is one block of 512 bytes with fields at fixed offsets. Numbers are octal text,
  // so a mode of 0o644 is written as "0000644", and the zero byte behind it is already there from
  // `alloc`.
  const header = Buffer.alloc(512);
  header.write(path, 0, 100);
  header.write(mode.toString(8).padStart(7, '0'), 100);
  header.write(size.toString(8).padStart(11, '0'), 124);
  header.write(type, 156);
  header.write(linkPath, 157);
  header.write('ustar\0' + '00', 257, 'latin1');
  // The checksum is taken with its own eight bytes counted as spaces, so they are filled before
  // the sum and overwritten after it.
  header.fill(' ', 148, 156);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148);
  // Fills the body up to a whole block: 1 byte gets 511 more, while 512 bytes or none get nothing.
  const padding = Buffer.alloc((512 - (body.length % 512)) % 512);
  return Buffer.concat([header, Buffer.from(body), padding]);
}

/**
 * Two blocks of zeros end a tar archive.
 */
const END = Buffer.alloc(1024);
const archive = (...members: Member[]) => Buffer.concat([...members.map(member), END]);
const record = (key: string, value: string) => {
  const rest = ` ${key}=${value}\n`;
  let length = rest.length;
  // The length at the front counts its own digits too, so it is worked out until it no longer
  // changes. For path=123 the rest has 10 bytes; two digits make that 12, and 12 still has two
  // digits.
  while (String(length).length + Buffer.byteLength(rest) !== length)
    length = String(length).length + Buffer.byteLength(rest);
  return `${length}${rest}`;
};

test('what an archiver has packed comes out as it was', async () => {
  const folder = join(base, 'packed');
  // The second name alone takes 120 bytes, as each "ü" is two in UTF-8. That is more than the 100
  // bytes of a header's name field, so the archiver has to store the path in extra metadata.
  const long = `${'long-'.repeat(30)}name/${'ü'.repeat(60)}`;
  mkdirSync(join(folder, long), { recursive: true });
  // `put` starts from the project folder, so ".." leads to the folder "packed" beside it.
  put(join('..', 'packed', long, 'a.txt'), 'deep');
  put('../packed/123', 'digits');
  put('../packed/big', Buffer.alloc(2_500_000, 3));
  for (const gzip of [false, true]) {
    const file = join(base, 'packed.tar');
    await create({ file, cwd: folder, gzip }, ['.']);
    const result = await extract(readFileSync(file));
    assert.deepEqual([result.archiveFormat, result.files, result.error], [gzip ? 'tar.gz' : 'tar', 3, undefined]);
    assert.equal(readFileSync(at(join('out', long, 'a.txt')), 'utf8'), 'deep');
    assert.equal(readFileSync(at('out/big')).length, 2_500_000);
    // Both rounds belong to one test, and `beforeEach` does not run between them.
    rmSync(at('out'), { recursive: true });
  }
});

// The folder "d" comes into being through "d/f" and is named only afterwards, which has to be
// accepted. Each member called "ignored" takes its name from the metadata before it: "123" from
// the `x` record and "e/long" from the `L` one. The directories counted are "d", "e" and the new
// folder itself.
test('names, modes and folders that archives leave out', async () => {
  const result = await extract(
    archive(
      { path: './././a', body: 'a', mode: 0o755 },
      { path: 'd/f' },
      { path: 'd/', type: '5' },
      { path: 'PaxHeader', type: 'x', body: record('path', '123') },
      { path: 'ignored' },
      { path: 'long', type: 'L', body: 'e/long\0' },
      { path: 'ignored', type: '\0', body: 'old' },
      { path: './', type: '5' },
    ),
  );
  assert.deepEqual([result.files, result.directories], [4, 3], result.error);
  assert.deepEqual(readdirSync(at('out'), { recursive: true }).map(String).toSorted(), [
    '123',
    'a',
    'd',
    'd/f',
    'e',
    'e/long',
  ]);
  // Only the owner's bits remain: 0o755 becomes 0o700, and the default 0o644 becomes 0o600.
  assert.deepEqual([statSync(at('out/a')).mode & 0o777, statSync(at('out/123')).mode & 0o777], [0o700, 0o600]);
});

const file = { path: 'a', body: 'a' };
// Each row holds a name, the bytes and the error they must lead to. The half body is cut at 1200,
// which leaves 688 of its 2000 bytes behind the header. The broken header has one letter changed
// after its checksum was written. In the last row the metadata declares 9999999 bytes where one
// follows.
for (const [name, bytes, error] of [
  ['one terminal block', Buffer.concat([member(file), Buffer.alloc(512)]), /truncated/],
  ['half a body', archive({ path: 'a', body: 'x'.repeat(2000) }).subarray(0, 1200), /truncated/],
  ['no end', member(file), /truncated/],
  ['nothing in it', Buffer.alloc(0), /truncated/],
  ['something behind its end', Buffer.concat([archive(file), member(file)]), /nonzero data after/],
  ['half of its compressed bytes', gzipSync(archive(file)).subarray(0, 60), /Gzip stream is corrupt/],
  ['zeros behind its compressed bytes', Buffer.concat([gzipSync(archive(file)), Buffer.alloc(9)]), /trailing data/],
  [
    'text behind its compressed bytes',
    Buffer.concat([gzipSync(archive(file)), Buffer.from('x')]),
    /trailing data|corrupt/,
  ],
  ['a broken header', Buffer.concat([member(file).fill('b', 0, 1), END]), /checksum or path/],
  ['another format', Buffer.concat([Buffer.from('PK\x03\x04'), Buffer.alloc(2000)]), /not supported: ZIP/],
  ['a link', archive({ path: 'a', type: '2', linkPath: '/etc/passwd' }), /entry type is not supported/],
  ['a hard link', archive({ path: 'a', type: '1', linkPath: 'b' }), /entry type is not supported/],
  ['a device', archive({ path: 'a', type: '3' }), /entry type is not supported/],
  ['a file that names a link', archive({ ...file, linkPath: 'b' }), /Linked archive entries/],
  ['a folder with a body', archive({ path: 'a', type: '5', body: 'x' }), /declares a body/],
  ['a path upwards', archive({ path: '../a' }), /aliased or traversing/],
  ['a path upwards on its way', archive({ path: 'a/../../b' }), /aliased or traversing/],
  ['a path within', archive({ path: 'a/./b' }), /aliased or traversing/],
  ['an absolute path', archive({ path: '/a' }), /unsupported path/],
  ['a backslash', archive({ path: 'a\\b' }), /unsupported path/],
  ['a drive', archive({ path: 'c:x' }), /unsupported path/],
  ['a name that ends with a point', archive({ path: 'dir./f' }), /aliased or traversing/],
  [
    'no valid name',
    archive({ path: 'a' }, { path: 'P', type: 'L', body: Buffer.from([0xff, 0]) }, file),
    /unsupported path/,
  ],
  ['a file twice', archive(file, file), /duplicate or colliding/],
  ['a name in two forms', archive({ path: 'é' }, { path: 'é'.normalize('NFD') }), /duplicate or colliding/],
  ['a file below a file', archive(file, { path: 'a/b' }), /traverses a file/],
  [
    'hooks of version control',
    archive({ path: '.git/hooks/pre-commit', mode: 0o755 }),
    /Sensitive path|controls other programs/,
  ],
  ['a sparse file', archive({ path: 'P', type: 'x', body: record('GNU.sparse.major', '1') }, file), /Sparse archive/],
  [
    'metadata without a member',
    archive({ path: 'P', type: 'x', body: record('path', 'b') }),
    /unapplied entry metadata/,
  ],
  ['a length with a zero', archive({ path: 'P', type: 'x', body: '011 path=b\n' }, file), /metadata length/],
  ['a record that goes on', archive({ path: 'P', type: 'x', body: '99 path=b\n' }, file), /record boundary/],
  ['a hidden rest of a long name', archive({ path: 'P', type: 'L', body: 'a\0b' }, file), /embedded NUL/],
  ['a larger size than told', archive({ path: 'P', type: 'x', body: record('size', '9999999') }, file), /truncated/],
] as const) {
  test(`an archive with ${name} leaves nothing behind`, async () => {
    const result = await extract(bytes);
    // An extraction that succeeds has no `error`; the empty string then fails to match, and so
    // does the test.
    assert.match(result.error ?? '', error);
    assert.equal(result.cleanup, 'removed');
    assert.ok(!existsSync(at('out')));
  });
}
