/*
 * Runs the read, write, edit, patch and delete tools against real files in a bench folder and
 * checks both their answers and the bytes left on disk. The tools share one read ledger, so most
 * cases first read a file to make it known to the session and then change it. Refusals are tested
 * together with their effect, namely that the file stays as it was. Further cases cover the stored
 * texts of long writes, the size limit of read results and the approval keys.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  linkSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { reviewTurnChanges } from '../checkpoints/review.ts';
import { settleTurnCheckpoint } from '../checkpoints/turn-scope.ts';
import { ApplyPatchTool } from './apply-patch.ts';
import { DeleteFileTool } from './delete-file.ts';
import { EditFileTool, MultiEditTool } from './edit-file.ts';
import { fitReadWindow, ReadFileTool } from './read-file.ts';
import { toolBench } from './tools.fixture.ts';
import { sweepWriteDiffCache, writeDiffs } from './write-diff-cache.ts';
import { WriteFileTool } from './write-file.ts';

const { base, project, at, text, put, call } = toolBench();
const [read, write, edit, multi, patch, remove] = [
  new ReadFileTool(),
  new WriteFileTool(),
  new EditFileTool(),
  new MultiEditTool(),
  new ApplyPatchTool(),
  new DeleteFileTool(),
];

test('a file is changed only as the agent knows it', async () => {
  const path = put('a.txt', 'one\ntwo\n');
  const change = { path: 'a.txt', oldText: 'two', newText: '2' };
  const unread = await call(edit, change);
  assert.equal(unread.error, `edit_file refused to change ${path}: read it with read_file in this session first.`);
  assert.match(
    (await call(write, { path: 'a.txt', content: '' })).error!,
    /^write_file refused .* read it with read_file/,
  );

  const seen = await call(read, { path: 'a.txt' });
  assert.equal(seen.output, `${path} (lines 1-2 of 2)\n1\tone\n2\ttwo`);
  assert.deepEqual(seen.facts, { path, truncated: false, lineCount: 2, totalLines: 2 });
  // Knowledge belongs to a session: the default one has read the file by now, `other` has not.
  assert.match((await call(edit, change, { sessionId: 'other' })).error!, /read it with read_file/);
  assert.match(
    (await call(edit, change, { sessionId: null })).error!,
    /requires a session that records read_file calls/,
  );

  // Only the modification time changes here, not the content. The edit must still pass, because
  // the digest decides.
  utimesSync(path, 1, 1);
  assert.deepEqual([(await call(edit, change)).isError, text('a.txt')], [false, 'one\n2\n']);
  // What the agent wrote itself it knows.
  assert.equal((await call(edit, { path: 'a.txt', oldText: 'one', newText: '$&1' })).isError, false);
  // The new text is taken literally. Were it used as a replacement pattern, `$&` would stand for
  // the match and the line would read `one1`.
  assert.equal(text('a.txt'), '$&1\n2\n');
  // Changes the content behind the session's back. The new text has no `2` in it either, yet the
  // answer must speak of the change: freshness is checked before the text is searched.
  writeFileSync(path, 'mine');
  const stale = await call(edit, { path: 'a.txt', oldText: '2', newText: '' });
  assert.match(
    stale.error!,
    /the file changed after it was read \(read at modification time .*Z, now .*Z\)\. Read it again/,
  );
  assert.equal(text('a.txt'), 'mine');
});

test('of two agents that edit one file at the same time, none loses what the other did', async () => {
  put('shared.txt', 'a\nb\n');
  const sessions = ['x', 'y'];
  for (const sessionId of sessions) await call(read, { path: 'shared.txt' }, { sessionId });
  // Both sessions know the same content. Writes to one file are queued and the digest is compared
  // inside the queue, so the later one finds a file it has not read and is refused.
  const answers = await Promise.all([
    call(edit, { path: 'shared.txt', oldText: 'a', newText: 'A' }, { sessionId: 'x' }),
    call(edit, { path: 'shared.txt', oldText: 'b', newText: 'B' }, { sessionId: 'y' }),
  ]);
  assert.equal(answers.filter(({ isError }) => isError).length, 1);
  // Either edit may win, but the file must hold exactly one of them.
  assert.ok(['A\nb\n', 'a\nB\n'].includes(text('shared.txt')));
});

test('edits find their text, or say why not and change nothing', async () => {
  put('crlf.txt', 'a\r\nb\r\na\r\n');
  await call(read, { path: 'crlf.txt' });
  const editing = (fields: object) => call(edit, { path: 'crlf.txt', ...fields });
  assert.match((await editing({ oldText: 'x', newText: '' })).error!, /^edit_file oldText not found in /);
  assert.match(
    (await editing({ oldText: 'a', newText: '' })).output,
    /^edit_file oldText matched 2 times in .*replaceAll=true/,
  );
  // The edits use `\n` although the file has `\r\n`: the search must match across that difference,
  // and the added lines must come out with `\r\n`. The lines go from a, b, a to c, d, a and then
  // to c, d, e, a.
  await editing({ oldText: 'a\nb', newText: 'c\nd' });
  await editing({ oldText: 'd', newText: 'd\ne' });
  assert.equal(text('crlf.txt'), 'c\r\nd\r\ne\r\na\r\n');
  // Each replacement sees the result of the one before. The first turns `c` into `a`, so the
  // second finds two and the count is 1 + 2 = 3.
  const steps = [
    { oldText: 'c', newText: 'a' },
    { oldText: 'a', newText: 'z', replaceAll: true },
  ];
  assert.deepEqual(JSON.parse((await call(multi, { path: 'crlf.txt', replacements: steps })).output).replacements, 3);
  // The first step would succeed alone. As the second fails, its `y` must not reach the file
  // either.
  const failing = [
    { oldText: 'z', newText: 'y', replaceAll: true },
    { oldText: 'gone', newText: '' },
  ];
  assert.match(
    (await call(multi, { path: 'crlf.txt', replacements: failing })).error!,
    /^multi_edit replacement 2 oldText not/,
  );
  assert.equal(text('crlf.txt'), 'z\r\nd\r\ne\r\nz\r\n');
  // An empty search text breaks the input schema, so the call rejects instead of returning an
  // error result.
  await assert.rejects(editing({ oldText: '', newText: 'x' }), /too_small/i);
});

test('what is no UTF-8 text is never written back as such', async () => {
  for (const [name, bytes] of [
    ['korean.txt', Buffer.from([0xc7, 0xd1, 0x0a, 0x61])],
    ['zero.bin', Buffer.from('a\0b')],
  ] as const) {
    // Both contents hold an `a` that the edit would find if the bytes were decoded loosely.
    // Writing that text back could alter the other bytes, hence the comparison with the original
    // buffer.
    put(name, bytes);
    await call(read, { path: name });
    const patched = `*** Begin Patch\n*** Update File: ${name}\n-a\n+b\n*** End Patch`;
    const answers = [
      await call(edit, { path: name, oldText: 'a', newText: 'b' }),
      await call(patch, { patch: patched }),
    ];
    for (const { isError } of answers) assert.equal(isError, true);
    assert.deepEqual(readFileSync(at(name)), bytes);
  }
});

test('a written file keeps its rights, its link and its other names', async () => {
  put('run.sh', 'old');
  chmodSync(at('run.sh'), 0o755);
  symlinkSync('run.sh', at('link.sh'));
  put('twin', 'old');
  // Two names for one file. If a write put a new file in place of `twin`, `other` would keep the
  // old text.
  linkSync(at('twin'), at('other'));
  for (const path of ['link.sh', 'twin']) {
    await call(read, { path });
    assert.equal((await call(write, { path, content: 'new' })).isError, false);
  }
  assert.equal(statSync(at('run.sh')).mode & 0o777, 0o755);
  assert.deepEqual([text('run.sh'), text('other')], ['new', 'new']);
  // The link leads to a regular file, but deleting goes by the name itself, which is a link.
  assert.match((await call(remove, { path: 'link.sh' })).error!, /^delete_file requires a regular file/);
  assert.ok(!readdirSync(project).some((name) => name.startsWith('.qor-')));
});

test('writes stay in the folders of the call, and away from secrets and control files', async () => {
  for (const [path, message] of [
    ['../outside', /^Sandbox: path .* is outside the sandbox boundary/],
    ['.env', /^Sensitive path: /],
    ['.git/hooks/pre-commit', /^Sensitive path: /],
    ['a\u0000b', /control characters/],
    ['folder', /^write_file requires a regular file target/],
  ] as const) {
    // Makes `folder` a directory, which the last case needs as its target.
    put('folder/x', '');
    assert.match((await call(write, { path, content: 'x' })).error!, message);
  }
  // The same path that was refused in the first case is accepted once its parent folder is passed
  // along with the call.
  const extraAllowedDirectories = [base];
  assert.equal((await call(write, { path: '../outside', content: 'x' }, { extraAllowedDirectories })).isError, false);
});

test('both texts of a long write can be shown', async () => {
  const long = 'x'.repeat(17_000);
  const made = await call(write, { path: 'deep/long.txt', content: long });
  // The answer for a long text carries only the size and flags; the texts themselves are read back
  // from the diff cache. `before` is empty because the file is new.
  assert.deepEqual(JSON.parse(made.output), {
    path: at('deep/long.txt'),
    bytes: 17_000,
    truncated: true,
    hasSidecar: true,
  });
  assert.deepEqual(await writeDiffs.read('s', 'call-1'), { before: '', after: long });
  assert.equal(await writeDiffs.read('..', 'call-1'), null);
  // `bytes` counts the UTF-8 encoding, not characters: `é` is one character and two bytes.
  assert.deepEqual(JSON.parse((await call(write, { path: 'short', content: 'é' })).output), {
    path: at('short'),
    bytes: 2,
  });
  // The entry was just made, so a limit of 60,000 keeps it, while a limit of -1 makes even a fresh
  // entry too old.
  assert.deepEqual(await sweepWriteDiffCache(60_000), { swept: [], failed: [] });
  assert.equal((await sweepWriteDiffCache(-1)).swept.length, 1);
});

test('a result never grows beyond what a model sees whole', () => {
  const lines = Array.from({ length: 500 }, (_, index) => `line ${index} ${'x'.repeat(60)}`);
  const window = { path: '/a', offset: 10, totalLines: 600, lines };
  const { output, shown } = fitReadWindow(window);
  assert.ok(shown > 50 && shown < 500);
  assert.ok(
    output.endsWith(
      `line ${shown - 1} ${'x'.repeat(60)}\n[Stopped at the result size limit after line ${10 + shown}; continue with offset=${10 + shown}.]`,
    ),
  );
  // A single line beyond the limit is cut but still counts as shown, so the reader can move past
  // it.
  const huge = fitReadWindow({ ...window, lines: ['한'.repeat(9_000)] });
  assert.deepEqual([huge.shown, huge.cut], [1, 1]);
  assert.match(huge.output, /\[line cut after \d+ of 9000 characters/);
});

test('a patch is checked as a whole and then applied', async () => {
  put('src/a.ts', 'function a() {\n  return 1;\n}\n');
  put('src/old.sh', 'echo\n');
  chmodSync(at('src/old.sh'), 0o755);
  put('gone.txt', 'x');
  const send = (...lines: string[]) =>
    call(patch, { patch: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n') });
  // The removed line is given without its indentation and must still match `  return 1;`. The
  // added line is written as given, with its two spaces.
  const change = ['*** Update File: src/a.ts', '@@ function a() {', '-return 1;', '+  return 2;', ' }'];
  for (const [lines, error] of [
    [change, /^apply_patch refused to change .*read it with read_file/],
    [['*** Add File: gone.txt', '+y'], /it already exists; use '\*\*\* Update File:'/],
    [['*** Add File: b', '+1', '*** Add File: ./b', '+2'], /appears in more than one section/],
    [['*** Delete File: nothing'], /is not an existing regular file/],
  ] as const) {
    assert.match((await send(...lines)).error!, error);
  }
  for (const path of ['src/a.ts', 'src/old.sh', 'gone.txt']) await call(read, { path });
  // The first section is valid and comes first, so a tool that wrote as it went would leave
  // `early` behind.
  const lost = await send('*** Add File: early', '+x', '*** Update File: src/a.ts', '-nothing', '+new');
  assert.match(lost.error!, /chunk 1: expected lines not found:\nnothing/);
  assert.ok(!readdirSync(project).includes('early'));

  const { output, facts } = await settleTurnCheckpoint({ sessionId: 's', messageId: 'm' }, () =>
    send(...change, '*** Update File: src/old.sh', '*** Move to: bin/new.sh', '*** Delete File: gone.txt'),
  );
  assert.equal(
    output,
    `Applied patch:\nUpdated ${at('src/a.ts')}\nUpdated ${at('src/old.sh')} -> ${at('bin/new.sh')}\nDeleted ${at('gone.txt')}`,
  );
  assert.deepEqual(facts, { paths: [at('src/a.ts'), at('bin/new.sh'), at('gone.txt')] });
  assert.deepEqual([text('src/a.ts'), text('bin/new.sh')], ['function a() {\n  return 2;\n}\n', 'echo\n']);
  assert.equal(statSync(at('bin/new.sh')).mode & 0o777, 0o755);
  const review = await reviewTurnChanges('s', 'm', () => ({ cwd: project, extraAllowedDirectories: [] }));
  // A move is a write followed by a removal, so the review lists it as a create and a delete, in
  // that order.
  assert.deepEqual(review.ok && review.review.files.map(({ path, operation }) => `${operation} ${path}`), [
    'modify src/a.ts',
    'create bin/new.sh',
    'delete src/old.sh',
    'delete gone.txt',
  ]);
});

test('an answer is remembered for the paths that a call names', () => {
  const context = { cwd: '/w' };
  assert.equal(write.approvalCacheKey({ path: 'src/a.txt' }, context), 'path:/w/src/a.txt');
  assert.throws(
    () => write.approvalCacheKey({ path: '' }, context),
    /^Error: write_file approvalCacheKey requires 'path' string$/,
  );
  assert.throws(() => write.approvalCacheKey({ path: 'a' }, { cwd: '' }), /requires explicit cwd/);
  // The sections name `b` before `a`; both the key and the scope must list them sorted.
  const input = { patch: '*** Begin Patch\n*** Add File: b\n*** Add File: a\n*** End Patch' };
  assert.equal(patch.approvalCacheKey(input, context), '{"operation":"apply_patch","paths":["/w/a","/w/b"]}');
  assert.deepEqual(patch.approvalMemoryScope(input, context), { kind: 'paths', paths: [join('/w', 'a'), '/w/b'] });
});
