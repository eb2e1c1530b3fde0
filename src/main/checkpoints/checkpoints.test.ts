/*
 * Plays turns of a conversation against real files in a temporary folder, then looks at what a
 * review answers, what a restore puts back and what the stored ledger holds. The helpers share one
 * session, `s`, so the message id alone tells its turns apart. File changes go through
 * `withCheckpointedMutation` inside the callback of `turn`, and the turn is normally reviewed or
 * restored once that callback has settled. Some tests edit the ledger or an image on disk
 * directly, between two calls, to bring about a state that normal use would not give.
 */
import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { mkdtempSync, realpathSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { childAliveSessions } from '../conversation/sub-agents/child-alive-sessions.ts';
import { markCheckpointUnsupported, withCheckpointedMutation } from './capture.ts';
import { checkpointContentHash } from './checkpoint-file.ts';
import type { CodeCheckpointTurn } from './ledger-format.ts';
import { restoreCodeCheckpoint } from './restore.ts';
import { reviewTurnChanges } from './review.ts';
import {
  canCheckpointWrite,
  CodeCheckpointRequiredError,
  releaseSessionCheckpoints,
  runWithCodeCheckpoint,
  settleTurnCheckpoint,
} from './turn-scope.ts';

/**
 * The real path matters where the temporary folder is itself reached through a link:
 * `readCheckpointFile` throws when a path differs from its canonical form, and the tests compare
 * recorded paths with these literally.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-checkpoints-')));
after(() => rmSync(base, { recursive: true, force: true }));
// Static imports are evaluated before this assignment, so it takes effect only for code that reads
// the variable when called, not while its module loads.
process.env.QOR_HOME = join(base, 'home');
const storage = join(base, 'home', 'code-checkpoints');
const project = join(base, 'project');
const at = (name: string) => join(project, name);
const scope = { cwd: project, extraAllowedDirectories: [] };

// Storage goes as well as the project; otherwise a turn `m` of an earlier test would still stand
// in the ledger when the next one uses that id.
beforeEach(() => {
  rmSync(project, { recursive: true, force: true });
  rmSync(storage, { recursive: true, force: true });
  mkdirSync(project, { recursive: true });
});

const turn = <T>(messageId: string, run: () => Promise<T>) => settleTurnCheckpoint({ sessionId: 's', messageId }, run);
/**
 * Path and content are announced before the callback touches the disk, so the state before can
 * still be copied. For a removal the announced content is null.
 */
const write = (name: string, content: string | Buffer) =>
  withCheckpointedMutation([{ path: at(name), content }], async () => writeFileSync(at(name), content));
const remove = (name: string) =>
  withCheckpointedMutation([{ path: at(name), content: null }], async () => rmSync(at(name)));
const restore = (messageId: string) => restoreCodeCheckpoint('s', messageId, scope);
const review = (messageId: string, options = {}) => reviewTurnChanges('s', messageId, () => scope, options);
/**
 * Reads the stored file itself, so a test sees what was really saved; it throws while no ledger
 * has been written.
 */
const ledger = () =>
  (JSON.parse(readFileSync(join(storage, 'ledger.json'), 'utf8')) as { turns: CodeCheckpointTurn[] }).turns;
/**
 * Null keeps a missing file apart from an empty one.
 */
const text = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : null);

test('a turn is reviewed and taken back, and the turns after it go with it', async () => {
  writeFileSync(at('kept.txt'), 'one\ntwo\n', { mode: 0o755 });
  // The mode given to `writeFileSync` is cut by the umask (0o077 would leave 0o700), so it is set
  // once more to get exactly 0o755.
  chmodSync(at('kept.txt'), 0o755);
  writeFileSync(at('gone.txt'), 'old\n');
  await turn('m1', async () => {
    // Both writes to kept.txt merge into one review entry against the content before the turn:
    // `two` became `2` and `three`, hence 2 added and 1 removed. passing.txt is made and removed
    // within the turn, so it has no net change and is missing from the review.
    await write('kept.txt', 'one\n2\n');
    await write('kept.txt', 'one\n2\nthree\n');
    await write('new.txt', 'fresh\n');
    await remove('gone.txt');
    await write('passing.txt', 'x');
    await remove('passing.txt');
  });
  const answer = await review('m1');
  assert.ok(answer.ok);
  assert.deepEqual(
    answer.review.files.map(({ path, operation, added, removed, referenceable, hunks }) => [
      path,
      operation,
      added,
      removed,
      referenceable,
      hunks.map(({ oldText, newText }) => [oldText, newText]),
    ]),
    [
      ['kept.txt', 'modify', 2, 1, true, [['two\n', '2\nthree\n']]],
      ['new.txt', 'create', 1, 0, true, [['', 'fresh\n']]],
      ['gone.txt', 'delete', 0, 1, false, [['old\n', '']]],
    ],
  );
  await turn('m2', () => write('new.txt', 'fresher\n'));
  assert.deepEqual(await review('m1'), { ok: false, error: 'turn-review-unavailable' });

  // Restoring m1 also undoes m2: new.txt did not exist before m1, so it disappears although m2
  // wrote it last. A second restore of m1 still succeeds, while m2 was used up by the first.
  assert.deepEqual(await restore('m1'), { ok: true });
  assert.deepEqual([text('kept.txt'), text('new.txt'), text('gone.txt')], ['one\ntwo\n', null, 'old\n']);
  assert.equal(statSync(at('kept.txt')).mode & 0o777, 0o755);
  assert.deepEqual(await restore('m1'), { ok: true });
  assert.equal((await restore('m2')).ok, false);
  // The listing would also show any helper file that the restore had left in the project.
  assert.deepEqual(readdirSync(project).toSorted(), ['gone.txt', 'kept.txt']);
});

test('what somebody else changed since is never overwritten, and then nothing is', async () => {
  writeFileSync(at('a'), '1');
  writeFileSync(at('b'), '1');
  await turn('m', async () => {
    await write('a', '2');
    await write('b', '2');
  });
  writeFileSync(at('b'), 'mine');
  // One conflict stops the whole restore: `a` could have gone back to '1' but stays '2', so the
  // project is never left half restored.
  assert.deepEqual(await restore('m'), { ok: false, error: 'code-restore-conflict', conflictingFiles: [at('b')] });
  assert.deepEqual([text('a'), text('b')], ['2', 'mine']);
  assert.deepEqual(await review('m'), { ok: false, error: 'turn-review-stale' });
  // With `currentDetails` the changed file can still be looked at, but it is not referenceable. A
  // selected path that the turn never touched gives no review at all.
  const details = await review('m', { currentDetails: true, selectedPaths: ['b'] });
  assert.deepEqual(details.ok && details.review.files.map(({ path, referenceable }) => [path, referenceable]), [
    ['b', false],
  ]);
  assert.deepEqual(await review('m', { selectedPaths: ['c'] }), { ok: false, error: 'turn-review-unavailable' });

  // Whoever puts the file back by hand, or was stopped half way, can go on.
  writeFileSync(at('b'), '1');
  assert.deepEqual(await restore('m'), { ok: true });
  assert.equal(text('a'), '1');
});

test('a damaged copy is not put in the place of a file', async () => {
  writeFileSync(at('a'), 'precious');
  await turn('m', () => write('a', 'new'));
  const image = readdirSync(storage).find((name) => name.startsWith('image-'))!;
  // Still valid JSON and valid base64, so the damage lies in the content alone and decoding does
  // not reveal it.
  writeFileSync(join(storage, image), JSON.stringify(Buffer.from('other').toString('base64')));
  assert.deepEqual(await restore('m'), { ok: false, error: 'code-restore-failed' });
  assert.deepEqual([text('a'), readdirSync(project)], ['new', ['a']]);
});

test('a picture that changed is listed beside the texts', async () => {
  await turn('m', async () => {
    // These bytes are no valid UTF-8 and contain a zero, so `decodeCheckpointText` throws for
    // them. The file is listed without hunks or known counts and does not spoil the review of
    // a.txt.
    await write('a.png', Buffer.from([0x89, 0, 0xff]));
    await write('a.txt', 'x\n');
  });
  const answer = await review('m');
  assert.ok(answer.ok);
  assert.deepEqual(
    answer.review.files.map(({ path, countsKnown, hunks }) => [path, countsKnown, hunks.length]),
    [
      ['a.png', false, 0],
      ['a.txt', true, 1],
    ],
  );
});

test('a tool that fails leaves in the ledger what it did, and no more', async () => {
  writeFileSync(at('a'), 'whole');
  writeFileSync(at('b'), 'whole');
  await turn('m', () =>
    assert.rejects(
      withCheckpointedMutation(
        [
          { path: at('a'), content: 'new text' },
          { path: at('b'), content: 'new text' },
        ],
        async () => {
          // Only 5 of the 8 announced characters arrive, and `b` is never reached. The ledger must
          // therefore hold the hash of what is on disk, 'new t', and no entry for `b`; with the
          // hash of the announced text, the restore would find a conflict.
          writeFileSync(at('a'), 'new t');
          throw new Error('disk full');
        },
      ),
      /disk full/,
    ),
  );
  assert.deepEqual(
    ledger()[0]!.changes.map(({ path, afterHash }) => [path, afterHash]),
    [[at('a'), checkpointContentHash(Buffer.from('new t'))]],
  );
  assert.deepEqual([await restore('m'), text('a')], [{ ok: true }, 'whole']);
});

// Either way `isLoneRegularFile` is false: a hard link raises the link count to 2, and a symbolic
// link, here to a target that does not exist, is no regular file.
for (const [name, prepare] of [
  ['has a second name', () => linkSync(at('a'), at('other'))],
  ['is a link', () => (rmSync(at('a')), writeFileSync(at('b'), '1'), symlinkSync('nowhere', at('a')))],
] as const) {
  test(`a file that ${name} is written without a copy, but not where the copy was the condition`, async () => {
    writeFileSync(at('a'), '1');
    prepare();
    await turn('m1', async () => {
      assert.equal(await canCheckpointWrite([at('a')]), false);
      await assert.rejects(
        runWithCodeCheckpoint(() => write('a', '2')),
        CodeCheckpointRequiredError,
      );
    });
    // The callback only notes that it ran, which proves that the mutation was let through. After
    // it the turn has a gap, so even an ordinary new path is refused and the restore is
    // unavailable.
    let ran = false;
    await turn('m2', async () => {
      await withCheckpointedMutation([{ path: at('a'), content: '2' }], async () => void (ran = true));
      assert.equal(await canCheckpointWrite([at('new')]), false);
    });
    assert.deepEqual([ran, await restore('m2')], [true, { ok: false, error: 'code-checkpoint-unavailable' }]);
  });
}

test('writes are let pass for a copy only while the turn keeps copies', async () => {
  assert.equal(await canCheckpointWrite([at('new')]), false);
  await turn('m', async () => {
    // Neither the file nor its folder has to exist for a copy to be possible; the state before is
    // then simply that there is no file.
    assert.equal(await canCheckpointWrite([at('new'), at('folder/new')]), true);
    await runWithCodeCheckpoint(() => write('new', '1'));
    await assert.rejects(
      runWithCodeCheckpoint(() => markCheckpointUnsupported()),
      CodeCheckpointRequiredError,
    );
    assert.equal(await canCheckpointWrite([at('new')]), false);
  });
  // The refused mark stopped further copies but did not spoil the one already taken, so `m` can
  // still be restored.
  assert.deepEqual(await restore('m'), { ok: true });
  await turn('n', () => markCheckpointUnsupported());
  assert.equal((await review('n')).ok, false);
});

test('one change of files cannot begin inside another, and the next one is not kept waiting', async () => {
  await turn('m', async () => {
    // The inner change has to be rejected rather than queued: the outer one waits for it, so both
    // would hang. The write that follows shows that the failure left nothing locked.
    await assert.rejects(
      withCheckpointedMutation([{ path: at('a'), content: '1' }], () => write('b', '1')),
      /must not begin inside another/,
    );
    await write('b', '2');
  });
  assert.equal((await restore('m')).ok, true);
});

test('a child that outlives its turn, a running turn and a deleted session keep nobody from working', async () => {
  // The hold is still in place when the turn settles and is released only afterwards, yet the turn
  // remains impossible to restore.
  const release = childAliveSessions.hold('s');
  await turn('m', () => write('a', '1'));
  release();
  assert.equal((await restore('m')).ok, false);
  await turn('n', async () => {
    await write('a', '2');
    assert.equal((await restore('n')).ok, false);
    // The session is dropped while its turn is still running. The next write must reach the disk
    // without putting the turn back into the ledger.
    await releaseSessionCheckpoints('s');
    await write('a', '3');
  });
  assert.deepEqual([text('a'), ledger()], ['3', []]);
});

test('a damaged ledger is set aside with its copies, and an older one is taken over', async () => {
  writeFileSync(at('a'), '1');
  await turn('m', () => write('a', '2'));
  // The version is right but the turn lacks its required fields, so `parseLedger` answers
  // `invalid`. A review only reports this; the next turn moves the ledger aside and starts a new
  // one.
  writeFileSync(join(storage, 'ledger.json'), '{"version":2,"turns":[{}]}');
  assert.deepEqual(await review('m'), { ok: false, error: 'turn-review-failed' });
  await turn('n', () => write('a', '3'));
  const names = readdirSync(storage);
  // One image comes from `m` and one from `n`, so the copies of the damaged ledger survive. The
  // two backup names are the ledger itself and a list of its images.
  assert.equal(names.filter((name) => name.startsWith('image-')).length, 2);
  assert.equal(names.filter((name) => /^ledger\.json\.corrupt-.*\.bak(\.images\.json)?$/.test(name)).length, 2);

  const change = {
    path: at('a'),
    before: Buffer.from('0').toString('base64'),
    mode: 0o644,
    afterHash: checkpointContentHash(Buffer.from('3')),
  };
  // The older format is a bare array with the content in base64 inside the change. `a` still holds
  // '3' from turn `n`, which matches `afterHash`, so the restore may write '0'.
  const legacy = [{ sessionId: 's', messageId: 'old', unavailable: false, consumed: false, changes: [change] }];
  writeFileSync(join(storage, 'ledger.json'), JSON.stringify(legacy));
  assert.deepEqual([await restore('old'), text('a')], [{ ok: true }, '0']);
});

test('a long session loses its oldest turns, never the running one', async () => {
  await turn('running', async () => {
    const turns = ledger();
    // With the running turn this makes 101 entries. The next write trims them to 100 by dropping
    // `m0`, so the list then starts at `m1`.
    const others = Array.from({ length: 100 }, (_, index) => ({ ...turns[0]!, messageId: `m${index}` }));
    writeFileSync(join(storage, 'ledger.json'), JSON.stringify({ version: 2, turns: [...others, ...turns] }));
    await write('a', '1');
    assert.deepEqual([ledger().length, ledger()[0]!.messageId, ledger().at(-1)!.messageId], [100, 'm1', 'running']);
  });
});
