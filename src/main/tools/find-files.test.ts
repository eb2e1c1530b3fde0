/*
 * Runs the list, glob and grep tools against a small project on disk that is built once, when the
 * module loads. The tests share that tree, so a file added in one stays for the ones after it.
 * Among its files are a secret, a version control folder, an ignored folder and a link out of the
 * project, each of which some expected answer has to leave out or not enter.
 */
import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync } from 'node:fs';
import { test } from 'node:test';
import { GlobFilesTool, ListFilesTool } from './find-files.ts';
import { GrepFilesTool } from './grep-files.ts';
import { toolBench } from './tools.fixture.ts';

const { project, at, put, call } = toolBench();
const [list, glob, grep] = [new ListFilesTool(), new GlobFilesTool(), new GrepFilesTool()];

put('src/a.ts', 'one\ntwo\nthree\nfour\nfive\nsix\ntwo\n');
put('src/deep/b.ts', 'two\n');
// The capital letter makes this file a match only while case is ignored: three files match by
// default, two with `caseSensitive`.
put('notes.md', 'Two\n');
put('.env', 'two=secret\n');
put('.git/config', 'two\n');
put('node_modules/x/two.ts', 'two\n');
put('.gitignore', 'node_modules\n');
symlinkSync('/etc', at('link'));

const listed = async (input: object) => {
  const { output } = await call(list, { path: '.', ...input });
  const { entries, truncated } = JSON.parse(output) as { entries: { relativePath: string }[]; truncated: boolean };
  return [entries.map(({ relativePath }) => relativePath).join(' '), truncated];
};

test('a folder is listed to a depth, without secrets and without following links', async () => {
  // `link` is named as an entry, but at the greater depth below nothing from behind it appears,
  // nor from inside `.git` or `node_modules`.
  assert.deepEqual(await listed({ depth: 1 }), ['.git .gitignore link node_modules notes.md src', false]);
  assert.deepEqual(await listed({ depth: 3 }), [
    '.git .gitignore link node_modules notes.md src src/a.ts src/deep src/deep/b.ts',
    false,
  ]);
  assert.deepEqual(await listed({ depth: 3, limit: 2 }), ['.git .gitignore', true]);
  const refused = await call(list, { path: 'notes.md' });
  assert.equal(refused.error, `list_files requires a directory: ${at('notes.md')}`);
});

test('a long list ends where the model would no longer see it whole', async () => {
  // This folder must come after the first test, whose listing of the root does not expect it.
  mkdirSync(at('many'));
  for (let index = 0; index < 300; index += 1) put(`many/${index}.txt`, '');
  const { output, facts } = await call(list, { path: 'many', limit: 1000 });
  // 300 entries stay below the limit of 1000, so the cut comes from the length of the text. The
  // lower bound makes sure that no more is dropped than needed.
  assert.ok(output.length < 8_000 && output.length > 7_000);
  assert.equal(facts!['truncated'], true);
  // 111 names match (1, 10 to 19, 100 to 199), and the limit keeps the first three.
  const found = await call(glob, { path: 'many', pattern: '1*.txt', limit: 3 });
  assert.deepEqual(JSON.parse(found.output), {
    path: at('many'),
    pattern: '1*.txt',
    matches: ['1.txt', '10.txt', '100.txt'].map((name) => at(`many/${name}`)),
    truncated: true,
  });
});

test('files are found by their place, one file by its name', async () => {
  const matches = async (input: object) => {
    const { output } = await call(glob, { pattern: '**/*.ts', ...input });
    return (JSON.parse(output) as { matches: string[] }).matches.map((path) => path.slice(project.length + 1));
  };
  assert.deepEqual(await matches({}), ['src/a.ts', 'src/deep/b.ts']);
  // When the path is itself a file, the pattern is held against its bare name.
  assert.deepEqual(await matches({ path: 'src/a.ts', pattern: '?.ts' }), ['src/a.ts']);
});

test('contents are searched; secrets and what version control keeps stay out, whatever is asked for', async () => {
  const searched = async (input: object) =>
    (await call(grep, { pattern: 'two', ...input })).output.replaceAll(project, '.');
  assert.equal(await searched({}), 'Searched .: 3 files.\n\n./notes.md\n./src/a.ts\n./src/deep/b.ts');
  assert.equal(
    await searched({ type: 'ts', outputMode: 'count' }),
    'Searched .: 2 files.\n\n./src/a.ts: 2\n./src/deep/b.ts: 1',
  );
  // A glob that takes in everything must not bring back what is left out by default.
  assert.doesNotMatch(await searched({ include: '**/*' }), /\.git\/|\.env/);
  // Context lines count as results: five from the first file and one from the second make six,
  // while the gap counts for nothing.
  assert.equal(
    await searched({ outputMode: 'content', context: 1, caseSensitive: true }),
    [
      'Searched .: 6 lines in 2 files.',
      '',
      './src/a.ts',
      '  1- one',
      '  2: two',
      '  3- three',
      '  --',
      '  6- six',
      '  7: two',
      '',
      './src/deep/b.ts',
      '  1: two',
    ].join('\n'),
  );
  assert.match(await searched({ limit: 2 }), /\[Truncated: more results exist\. Pass offset=2 for the next page/);
  // The closing `$` also proves that the last page carries no note about further results.
  assert.match(
    await searched({ offset: 2, limit: 2 }),
    /^Searched \.: 1 file \(from offset 2\)\.\n\n\.\/src\/deep\/b\.ts$/,
  );
  assert.match(await searched({ offset: 9 }), /No results at offset 9\.$/);
  assert.match(await searched({ pattern: 'nowhere' }), /No matches found\.$/);
  assert.match((await call(grep, { pattern: '(' })).error!, /^grep_files failed: .*regex/s);
  // The reason of the abort comes back as it is, without the prefix of a failed search.
  const aborted = await call(grep, { pattern: 'two' }, { abortSignal: AbortSignal.abort(new Error('stopped')) });
  assert.equal(aborted.error, 'stopped');
});
