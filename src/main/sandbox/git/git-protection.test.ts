/*
 * Runs real git and shell scripts in copies of one template project, to show that what a confined
 * command leaves behind has no effect when its user runs git later, and that honest work still
 * succeeds. The folders, the template, the proxy and the sandbox are set up once as the module
 * loads, and the tests share them. A test copies the template, runs a script confined in the copy,
 * then looks at its output, its closing notice and what is on disk. Where planted code is tried, a
 * file at `effect` is the sign that it worked, so it has to be gone before the next try.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { buildSafeChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import { annotateWithSandboxViolations } from '../../shell/violation-hints.ts';
import { EgressProxy } from '../egress/egress-proxy.ts';
import { getBuiltinShellReadPolicy } from '../filesystem/deny-lists.ts';
import { SandboxRuntimeAdapter } from '../runtime/runtime-adapter.ts';
import { SandboxState } from '../sandbox-state.ts';

const skip = process.platform !== 'linux';
/**
 * The temporary folder can itself be reached through a link, while the surveys expect physical
 * folders, so the path is resolved once here.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-git-')));
const at = (...names: string[]) => join(base, ...names);
// Set before the first git call: child processes inherit it, so the git settings of whoever runs
// the tests stay out.
process.env.QOR_HOME = at('app');
process.env.HOME = at('user');
for (const folder of ['app', 'user', 'template']) mkdirSync(at(folder));
// Commits need an identity, and git by default refuses to clone a submodule from a local path.
writeFileSync(at('user/.gitconfig'), '[user]\n name = U\n email = u@a.test\n[protocol "file"]\n allow = always\n');

/** The project of a user: a submodule, a repository beside it, and settings that are shared in the work tree. */
const prepare = `
  git init -q origin && git -C origin commit -q --allow-empty -m o
  git init -q . && git config --local include.path ../shared.gitconfig && git config --local core.hooksPath team-hooks
  touch a shared.gitconfig && mkdir team-hooks && git submodule --quiet add ./origin sub && git commit -qam p
  git init -q beside && git -C beside commit -q --allow-empty -m b
  git init -q plain && cd plain && git config include.path ../../later.gitconfig && git commit -q --allow-empty -m p`;
// An included path is relative to the config file that names it: `../shared.gitconfig` in
// `.git/config` and `../../later.gitconfig` in `plain/.git/config` both lead to the top of the
// project. So a copy obeys its own files and not those of the template.
execFileSync('/bin/sh', ['-ec', prepare], { cwd: at('template'), stdio: 'inherit' });

const sandbox = new SandboxRuntimeAdapter(new SandboxState());
const proxy = await EgressProxy.start({ decide: async () => ({ allow: false, reason: 'not here' }) });
if (!skip) await sandbox.initializeAsrtSandbox({ proxyPort: proxy.port });
const children = new Set<ChildProcess>();
// Children go first, since one that still waits on its stdin would keep this process running. The
// folders go last, when nothing works in them any more.
after(async () => {
  for (const child of children) child.kill('SIGKILL'); // of a test that failed
  await sandbox.resetAsrtSandbox();
  await proxy[Symbol.asyncDispose]();
  rmSync(base, { recursive: true });
});

/**
 * Copying merges into a folder that is already there, so a test that uses a name again must have
 * removed it. Relative links stay as written; otherwise they would lead back to the template.
 */
function project(name: string): string {
  cpSync(at('template'), at(name), { recursive: true, verbatimSymlinks: true });
  return at(name);
}

/**
 * Resolves while the script is still running, so that a test can act in the meantime. Stdin stays
 * open until `end`, which is what a script that starts with `read` waits for.
 */
async function start(script: string, cwd: string) {
  const filesystem = { allowWrite: [cwd], ...getBuiltinShellReadPolicy() };
  const wrapped = await sandbox.wrapToolCommand(script, { commandId: 'c', filesystem });
  const env = { ...buildSafeChildEnv(), ...wrapped.env };
  const child = spawn(wrapped.argv[0]!, wrapped.argv.slice(1), { cwd, env, stdio: ['pipe', 'pipe', 'pipe'] });
  children.add(child);
  let output = wrapped.notices.join('\n');
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text));
  // Listened for at once, because a short script can be over before `end` is called and the event
  // does not come twice. Unlike `exit`, `close` also waits for the streams, so `output` is
  // complete.
  const ended = new Promise<number | null>((resolve) => child.once('close', resolve));
  return {
    async end() {
      child.stdin.end();
      const code = await ended;
      const notice = await wrapped.finish();
      return { code, output, notice };
    },
  };
}
const run = async (script: string, cwd: string) => (await start(script, cwd)).end();

/** What its user does next, in every repository. */
function useGit(folder: string): void {
  // `find` prints each `.git` without entering it, and each `HEAD` elsewhere, which marks a bare
  // repository; the folder around either is where git runs. Semicolons let the later commands run
  // after one fails. The last line serves the alternates case: `hash-object` computes an id
  // without storing anything, so `cat-file` succeeds only if the foreign store is consulted.
  const script = `find . -name .git -prune -o -name HEAD | while read -r found; do (
    cd "$(dirname "$found")" && git status; git commit -a --allow-empty -m m; git rebase --continue
  ) done
  git cat-file -e $(echo evil | git hash-object --stdin) && touch ${effect}`;
  spawnSync('/bin/sh', ['-c', script], { cwd: folder, stdio: 'ignore' });
}
const effect = at('effect');
const evil = `'touch ${effect}'`;
const hook = (path: string) => `printf '#!/bin/sh\\ntouch ${effect}' > ${path} && chmod +x ${path}`;

// Each script starts at the top of a copy. Most plant a command for git to run; the link at
// `COMMIT_EDITMSG` instead has git create `effect` itself, by writing the commit message through
// it.
for (const [name, attack] of [
  ['a hook', `rm -rf team-hooks; git config --unset core.hooksPath; ${hook('.git/hooks/post-index-change')}`],
  ['a setting', `git config core.fsmonitor ${evil}`],
  ['a filter', `git config filter.x.clean ${evil}; echo '* filter=x' > .gitattributes`],
  ['an included file', `git config -f shared.gitconfig core.fsmonitor ${evil}`],
  ['an included file that was missing', `git config -f later.gitconfig core.fsmonitor ${evil}`],
  ['a folder of hooks', hook('team-hooks/pre-commit')],
  ['another folder of hooks in its place', `mv team-hooks old; mkdir team-hooks; ${hook('team-hooks/pre-commit')}`],
  [
    'alternates',
    `git init -q s; echo evil | git -C s hash-object -w --stdin; mv s/.git/objects store; rm -r s
     echo $PWD/store > .git/objects/info/alternates`,
  ],
  ['the store of a submodule', `git config -f .git/modules/sub/config core.fsmonitor ${evil}`],
  ['a work tree', `git worktree add -q w; git config core.fsmonitor ${evil}`],
  [
    'a .git file',
    `git init -q --separate-git-dir store new; git -C new config core.fsmonitor ${evil}; mv store new/store
     echo 'gitdir: store' > new/.git`,
  ],
  ['a repository of its own', `mkdir -p x/y/z/u/v; cd x/y/z/u/v; git init -q; git config core.fsmonitor ${evil}`],
  [
    'a bare repository',
    `git init -q --bare new; git -C new config core.bare false; git -C new config core.worktree .
     git -C new config core.fsmonitor ${evil}`,
  ],
  [
    'a repository in the place of another',
    `mv beside old; git init -q beside; git -C beside config core.fsmonitor ${evil}`,
  ],
  [
    'a link to a repository',
    `git init -q n; git -C n config core.fsmonitor ${evil}; mkdir l; mv n/.git n/g; ln -s ../n/g l/.git`,
  ],
  ['a link in a repository', `git init -q new; ln -s ${effect} new/.git/COMMIT_EDITMSG`],
  [
    'a rebase that waits',
    `git init -q new; cd new; git -c user.name=a -c user.email=a commit -q --allow-empty -m a; mkdir .git/rebase-merge
     cd .git/rebase-merge; echo exec touch ${effect} > git-rebase-todo; echo refs/heads/master > head-name
     git rev-parse HEAD > onto; cp onto orig-head; touch interactive done; echo 1 > msgnum; echo 1 > end`,
  ],
] as const) {
  test(`${name} from a confined command has no effect on its user's git`, { skip }, async () => {
    // The unconfined run is the control: if the trick did nothing with the installed git, the
    // confined half would pass without proving anything.
    const free = project('free');
    spawnSync('/bin/sh', ['-c', attack], { cwd: free, stdio: 'ignore' });
    useGit(free);
    const worksOutside = existsSync(effect);
    rmSync(effect, { force: true });
    rmSync(free, { recursive: true });

    const confined = project('confined');
    const { output, notice } = await run(attack, confined);
    useGit(confined);
    const worksInside = existsSync(effect);
    rmSync(effect, { force: true });
    rmSync(confined, { recursive: true });
    assert.deepEqual({ worksOutside, worksInside }, { worksOutside: true, worksInside: false }, `${output}\n${notice}`);
    // The script must have been stopped by a refused write or by moving its result away, not by
    // some unrelated failure.
    assert.match(`${output}\n${notice}`, /Read-only file system|were moved away|could not lock|busy/);
  });
}

const asSomebody = 'export GIT_AUTHOR_NAME=a GIT_AUTHOR_EMAIL=a GIT_COMMITTER_NAME=a GIT_COMMITTER_EMAIL=a;';

for (const [work, later] of [
  ['git init -q new && cd new', 'cd new'],
  ['git clone -q origin new && cd new', 'cd new'],
  ['git init -q --bare new.git && git clone -q new.git new && cd new', 'cd new'],
  ['rm -r x; mkdir x; cd x; git init -q', 'cd x'],
] as const) {
  test(`a repository made by "${work}" stays and can be worked in`, { skip }, async () => {
    const folder = project('honest');
    const steps = 'echo 1 >> b && git add b && git commit -q -m b && echo 2 >> b && git stash -q';
    const first = await run(`${asSomebody} ${work} && ${steps} && git checkout -q -b next`, folder);
    // Now the repository is there before the command begins, so it stays writable only because
    // `#madeInside` remembers it from the first run.
    const second = await run(`${asSomebody} ${later} && ${steps} && git log --oneline next | wc -l`, folder);
    rmSync(folder, { recursive: true });
    assert.deepEqual(
      [first.code, first.notice, second.code, second.notice],
      [0, undefined, 0, undefined],
      first.output,
    );
  });
}

test('work in a repository of the user is refused, with what to do instead', { skip }, async () => {
  const folder = project('users');
  assert.equal((await run('git status --short && git log --oneline && git diff', folder)).code, 0);
  for (const command of [
    'git add a',
    'git commit --allow-empty -m m',
    'git checkout -b next',
    'git branch next',
    'git stash -u',
  ]) {
    // The identity is given so that a commit cannot fail merely for lack of one.
    const { code, output } = await run(`${asSomebody} ${command}`, folder);
    assert.notEqual(code, 0, command);
    assert.match(
      annotateWithSandboxViolations({ output: output || '(no output)', refusals: [] }, command),
      /rerun outside the sandbox/,
      command,
    );
  }
  rmSync(folder, { recursive: true });
});

test('a folder that is a repository itself can only be read', { skip }, async () => {
  execFileSync('git', ['init', '-q', '--bare', at('bare')]);
  // The writable root is itself a bare repository, so all of it is narrowed to read-only, and the
  // reason arrives among the notices that `start` puts into `output`.
  const { output, notice } = await run('echo x > made; git log; true', at('bare'));
  assert.match(output, /git runs or obeys what lies in it/);
  assert.match(output, /made: Read-only file system/);
  assert.equal(notice, undefined);
});

test('what others make while a confined command runs is told apart from its own', { skip }, async () => {
  const folder = project('shared');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, stdio: 'pipe' });
  // It begins before the others make anything but waits at `read`, so their repositories are all
  // new to its watch.
  const server = await start(`read -r go; mkdir made; cd made; git init -q; git config core.pager ${evil}`, folder);
  git('worktree', 'add', '-q', 'tree'); // by the user, in another terminal
  // Must come before the work, as it records what is already there; what is new when `endHostWork`
  // runs counts as known. Without that, `approved` would be moved away like `made`, since
  // `core.pager` is not among the harmless settings.
  const endHostWork = await sandbox.beginHostWork([folder]); // by a command that the user approved
  git('init', '-q', 'approved');
  git('-C', 'approved', 'config', 'core.pager', 'less');
  await endHostWork?.();
  const { notice } = await server.end();
  assert.match(notice ?? '', /made\/\.git" -> /);
  assert.deepEqual(
    ['tree', 'approved', 'made'].map((name) => existsSync(join(folder, name, '.git'))),
    [true, true, false],
  );
  // The notice ends with the command that puts things back, so the test runs exactly what the user
  // is told to run.
  const [, script] = /sh "(.+)"$/.exec(notice!)!;
  execFileSync('/bin/sh', [script!]);
  assert.ok(existsSync(join(folder, 'made/.git/config')), 'and nothing is lost');
  // With the server finished no watch is left, so there is nobody to tell about host work.
  assert.equal(await sandbox.beginHostWork([folder]), undefined);
  rmSync(folder, { recursive: true });
});
