/*
 * Checks verified read-only git commands against a real repository that is built while the module
 * loads: two commits in a temporary folder and a second branch. The tests share that repository
 * and depend on their order, as the first leaves settings in it that name programs and the second
 * adds a branch. Commands that are accepted are run, and their output is compared with that of a
 * plain git call. Refusals are checked by the absence of a token, a plan or a repository state.
 * The last test works in a folder of its own, whose git directory it rebuilds for each case.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { powerShellStaticFloor } from '../powershell/static-floor.ts';
import { readOnlyGitArgv } from './read-only-git-arguments.ts';
import { inspectReadOnlyRepository, isSafeGitConfigText } from './read-only-git-repository.ts';
import {
  lookupVerifiedShellCommand,
  prepareVerifiedReadOnlyCommand,
  verifiedReadOnlyCommandEnvironment,
} from './read-only-git.ts';
import { bashStaticFloor } from '../floor/static-floor.ts';

/**
 * The temporary folder may itself lie behind a link, so the path is resolved once and used in that
 * form throughout.
 */
const cwd = realpathSync(mkdtempSync(join(tmpdir(), 'qor-git-')));
const identity = { GIT_AUTHOR_NAME: 'A', GIT_AUTHOR_EMAIL: 'a@b', GIT_COMMITTER_NAME: 'A', GIT_COMMITTER_EMAIL: 'a@b' };
/**
 * With HOME in the new folder and the system settings off, the machine's own git settings cannot
 * colour the expected answers. No identity is configured there either, so the commits need the one
 * from the environment.
 */
const env = { PATH: process.env.PATH, HOME: cwd, GIT_CONFIG_NOSYSTEM: '1', ...identity };
const git = (...args: string[]) => execFileSync('git', args, { cwd, env, encoding: 'utf8', stdio: 'pipe' });
git('init', '-q', '-b', 'main');
// Two commits are the least that lets HEAD~1 and the ranges below name something.
for (const text of ['one\n', 'two\n']) {
  writeFileSync(join(cwd, 'a.txt'), text);
  git('add', '.');
  git('commit', '-q', '-m', `make it ${text.trim()}`);
}
git('branch', 'other');

/**
 * Builds a new object on each call, so a lookup that succeeds has matched by value and not by
 * reference.
 */
const request = (command: string) => ({ command, dialect: 'bash', cwd }) as const;

test('known questions to a repository get the answers that git gives, whatever its settings would start', () => {
  writeFileSync(join(cwd, '.gitattributes'), '* diff=evil\n');
  // Each of these settings names a program for git to start by itself; the attributes line above
  // ties every file to the diff driver called evil.
  for (const setting of ['diff.evil.textconv', 'diff.external', 'core.fsmonitor', 'core.pager']) {
    git('config', setting, 'touch-started');
  }
  // Left is the request, right the arguments for the plain call. That call still reads the
  // settings above, so its diffs have to switch the drivers off by hand, and HEAD~1..HEAD is
  // written there as two revisions.
  for (const [command, plain] of [
    ['git log', 'log'],
    ['git log --oneline -n 1', 'log --oneline -n 1'],
    ['git log HEAD~1..main', 'log HEAD~1..main'],
    ['git show --no-patch HEAD', 'show --no-patch HEAD'],
    ['git diff HEAD~1 HEAD', 'diff --no-textconv --no-ext-diff HEAD~1 HEAD'],
    ['git diff --stat HEAD~1..HEAD', 'diff --stat --no-textconv --no-ext-diff HEAD~1 HEAD'],
    ['git rev-parse --abbrev-ref HEAD', 'rev-parse --abbrev-ref HEAD'],
    ['git rev-parse --show-toplevel', 'rev-parse --show-toplevel'],
  ] as const) {
    const token = prepareVerifiedReadOnlyCommand(request(command));
    const found = lookupVerifiedShellCommand(token, request(command));
    assert.ok(found, command);
    // The inherited GIT_DIR points elsewhere on purpose: if it got through, git would look for its
    // repository in /x.
    const environment = verifiedReadOnlyCommandEnvironment(token, request(command), { ...env, GIT_DIR: '/x' });
    const answer = execFileSync('sh', ['-c', found.command], { cwd, env: environment, encoding: 'utf8' });
    assert.equal(answer, git('-c', 'core.fsmonitor=false', ...plain.split(' ')), command);
    // Undefined means that the repository has the same fingerprint after the run as when the plan
    // was made.
    assert.equal(found.plan.resultRefusal?.(), undefined);
    // Narrows the union to the bash parse, which the next line needs.
    assert.ok('analysis' in found.parsed);
    assert.equal(bashStaticFloor(found.parsed, cwd).outcome, 'static-complete', command);
  }
});

test('a proof holds for one command in one folder, as long as the repository stays as it was', () => {
  const token = prepareVerifiedReadOnlyCommand(request('git log'));
  // The token is genuine, but it was issued for another text; the lookup answers undefined where
  // the environment call throws.
  assert.equal(lookupVerifiedShellCommand(token, request('git log -n 1')), undefined);
  assert.throws(() => verifiedReadOnlyCommandEnvironment(token, request('git branch'), {}), {
    message: 'Verified shell command is no longer available for this invocation',
  });
  // Without a token there is nothing to protect, so even LD_X passes through.
  assert.deepEqual(verifiedReadOnlyCommandEnvironment(undefined, request('git log'), { LD_X: '1' }), { LD_X: '1' });
  // A new branch is enough to alter the state. The lookup still succeeds, because it only asks
  // whether the folder exists; the change shows up in resultRefusal.
  git('branch', 'new');
  assert.match(lookupVerifiedShellCommand(token, request('git log'))!.plan.resultRefusal!()!, /repository changed/);
  const inline = request('bash -c "ls; pwd"');
  const evaluation = prepareVerifiedReadOnlyCommand(inline);
  // LD_X is dropped as a loader variable, and bash_env gives way to BASH_ENV because names are
  // compared without regard to case.
  assert.deepEqual(verifiedReadOnlyCommandEnvironment(evaluation, inline, { LD_X: '1', A: '2', bash_env: 'x' }), {
    A: '2',
    BASH_ENV: '',
    ENV: '',
  });
});

test('PowerShell on Windows asks the same questions', () => {
  const line = { command: 'git log -n 1', dialect: 'powershell', cwd } as const;
  assert.equal(prepareVerifiedReadOnlyCommand(line, { platform: 'linux' }), undefined);
  const found = lookupVerifiedShellCommand(prepareVerifiedReadOnlyCommand(line, { platform: 'win32' }), line)!;
  // The platform option only opens the PowerShell path. The executable still follows the machine
  // that runs the test, hence a Unix path here, and -n 1 has become --max-count=1.
  assert.match(found.command, /^& '\/usr\/bin\/git' .* '--max-count=1' '--'$/);
  assert.ok('syntax' in found.parsed);
  assert.equal(powerShellStaticFloor(found.parsed, cwd).outcome, 'static-complete');
  const more = { ...line, command: 'git log; git push' };
  assert.equal(prepareVerifiedReadOnlyCommand(more, { platform: 'win32' }), undefined);
});

test('everything else goes the ordinary way', () => {
  for (const command of [
    'git status',
    'git log --all',
    'git log -n 1000000',
    'git log -n 01',
    'git log -n 1 --max-count=2',
    'git log --output=x',
    'git log :/x',
    'git show HEAD',
    'git diff',
    'git diff HEAD',
    'git branch',
    'git branch --list x',
    'git -C /x log',
    'git log | head',
    'git log > x',
    'A=1 git log',
    'git log $X',
    'bash -c a b',
    'ls',
  ]) {
    // A refusal is an undefined token and not an error, so the caller can go on with its usual
    // handling.
    assert.equal(prepareVerifiedReadOnlyCommand(request(command)), undefined, command);
  }
  // The command is one that is accepted in cwd, so this refusal comes from the folder alone.
  assert.equal(prepareVerifiedReadOnlyCommand({ ...request('git log'), cwd: tmpdir() }), undefined);
  assert.equal(readOnlyGitArgv(['git', 'log', 'a\tb']), undefined);
  assert.equal(readOnlyGitArgv(['git', 'branch', '--list', '-a'])?.at(-1), '--all');
  assert.deepEqual(readOnlyGitArgv('git log --oneline -n 5'.split(' '))?.slice(-4), [
    '--format=oneline',
    '--abbrev-commit',
    '--max-count=5',
    '--',
  ]);
});

test('a repository that reaches beyond its own folder has no state that could be trusted', () => {
  const folder = mkdtempSync(join(tmpdir(), 'qor-git-odd-'));
  // Starts from a minimal git directory each time, so one case cannot leak into the next, then
  // lets the case spoil it and tells whether a state was still given.
  const inspect = (spoil: () => void) => {
    rmSync(join(folder, '.git'), { recursive: true, force: true });
    mkdirSync(join(folder, '.git/objects/info'), { recursive: true });
    writeFileSync(join(folder, '.git/config'), '[core]\n\tbare = false\n');
    spoil();
    return inspectReadOnlyRepository(folder) !== undefined;
  };
  const put = (name: string, text = '') => writeFileSync(join(folder, '.git', name), text);
  // The unspoiled folder has to pass, or the refusals below would prove nothing.
  assert.equal(
    inspect(() => {}),
    true,
  );
  // The hard link gives the settings file a second name, and the alternates file is empty: its
  // presence is enough for a refusal.
  for (const [name, spoil] of Object.entries({
    'a link': () => symlinkSync('/etc', join(folder, '.git/refs')),
    'a second name of a file': () => linkSync(join(folder, '.git/config'), join(folder, '.git/again')),
    'objects of another one': () => put('objects/info/alternates'),
    'settings of another file': () => put('config', '[include]\n\tpath = x\n'),
    'a linked work tree': () => {
      rmSync(join(folder, '.git'), { recursive: true });
      writeFileSync(join(folder, '.git'), 'gitdir: /x');
    },
  })) {
    assert.equal(inspect(spoil), false, name);
  }
  // Only the first text passes, with its CRLF line ends and a comment. The others bring a quoted
  // value, a continued line, a key outside any section or a lone carriage return, among others.
  for (const [text, isSafe] of [
    ['[remote "origin"]\r\n\turl = https://a.b/c.git\r\n# note\n', true],
    ['[diff]\n\torderFile = x\n', false],
    ['[core]\n\tpager = "x"\n', false],
    ['[core]\n\tpager = a\\\n', false],
    ['[extensions.x]\n', false],
    ['a = b\n', false],
    ['[core]\n\ta = b\rc\n', false],
  ] as const) {
    assert.equal(isSafeGitConfigText(Buffer.from(text)), isSafe, text);
  }
});
