/*
 * Checks the path rules of the shell analysis: which paths count as secret, how links and missing
 * folders are resolved, how Windows spellings are compared and what a tool may open. The cases
 * share one real temporary tree and build on each other: links made in earlier tests, such as
 * `project/out`, `project/deep` and `project/dangling`, are needed by later ones, so the order of
 * the tests matters. Windows behaviour is checked on any system, because platform, drives and disk
 * are passed in as plain values.
 */
import assert from 'node:assert/strict';
import { linkSync, mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { sha256Hex } from '../../files/digest.ts';
import { canonicalizePolicyPath, followPath, type PathHost } from './canonical.ts';
import { comparisonForm, resolvePathDialect } from './dialect.ts';
import { ensureFileAccess } from './file-admission.ts';
import { expandShellTildePaths, getPolicyHome, isHomeAnchor } from './homes.ts';
import { resolvePathWithMissingAncestors } from './missing-ancestors.ts';
import { classifyPathEffect, protectedControlClass } from './path-effect.ts';
import { secretKeyFilePaths } from './secret-key-files.ts';
import { createSensitivePathMatcher } from './sensitive-matcher.ts';
import { hostSkillScripts, isVerifiedHostSkillScript } from './skill-scripts.ts';

/**
 * The temporary folder can itself be reached through a link, as on macOS. Expected values are
 * compared with resolved paths, so the base is resolved once here.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'qor-paths-')));
const at = (...names: string[]) => join(base, ...names);
const homeBefore = process.env.QOR_HOME;
// Imports have already run at this point, so this takes effect because the home is looked up when
// a check is called, not when its module loads.
process.env.QOR_HOME = at('own');
after(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so an unset
  // variable has to be deleted.
  if (homeBefore === undefined) delete process.env.QOR_HOME;
  else process.env.QOR_HOME = homeBefore;
});
for (const folder of ['own/workspace', 'own/sessions/s1/truncated', 'project/src', 'elsewhere/deep']) {
  mkdirSync(at(folder), { recursive: true });
}
// A key file set outside, or left by the key test below, would add a further match to the secret
// matchers.
beforeEach(() => delete process.env.QOR_SECRET_KEY_FILE);

test('a path is a secret by its name, its folder or its place', () => {
  const read = createSensitivePathMatcher('read', false);
  // With true the matcher answers for secrets alone: `own/audit/day.jsonl` is refused to a reader,
  // yet is no secret.
  const secret = createSensitivePathMatcher('read', true);
  const write = createSensitivePathMatcher('write', false);
  // Each row gives the answers for reading, as a secret and for writing. Shell start files and git
  // hooks are closed to writes alone. An unlisted folder of the application home, such as `later`,
  // is refused under its own name, while `truncated` below a session may be read but not written.
  for (const [path, reading, asSecret, writing] of [
    ['/p/.env', '**/.env', '**/.env', '**/.env'],
    ['/p/.env.local', '**/.env.*', '**/.env.*', '**/.env.*'],
    ['/p/.env.example', null, null, null],
    ['/p/a\nb/.env.local', '**/.env.*', '**/.env.*', '**/.env.*'],
    ['/p/environment.ts', null, null, null],
    ['/p/src/secrets/index.ts', null, null, null],
    ['/u/.ssh', '**/.ssh/**', '**/.ssh/**', '**/.ssh/**'],
    ['/u/x/../.ssh/known_hosts', '**/.ssh/**', '**/.ssh/**', '**/.ssh/**'],
    ['/p/Server.PEM', '**/*.pem', '**/*.pem', '**/*.pem'],
    ['/etc/shadow', '/etc/shadow', '/etc/shadow', '/etc/shadow'],
    ['/proc/12/environ', '/proc/*/environ', '/proc/*/environ', '/proc/*/environ'],
    ['/u/.bashrc', null, null, '**/.bashrc'],
    ['/p/.git/hooks/pre-commit', null, null, '**/.git/hooks/**'],
    ['/p/.git/HEAD', null, null, null],
    [at('own/secrets/a'), 'qor-home:secrets', 'qor-home:secrets', 'qor-home:secrets'],
    [
      at('own/qor-secrets.json.bak'),
      'qor-home:qor-secrets.json',
      'qor-home:qor-secrets.json',
      'qor-home:qor-secrets.json',
    ],
    [at('own/audit/day.jsonl'), 'qor-home:audit', null, 'qor-home:audit'],
    [at('own/later/file'), 'qor-home:later', null, 'qor-home:later'],
    [at('own/skills/a/SKILL.md'), null, null, null],
    [at('own/workspace/a.ts'), null, null, null],
    [at('own/sessions/s1.jsonl'), 'qor-home:sessions', null, 'qor-home:sessions'],
    [at('own/sessions/s1/truncated/m.txt'), null, null, 'qor-home:sessions'],
  ] as const) {
    assert.deepEqual([read(path), secret(path), write(path)], [reading, asSecret, writing], path);
  }
});

test('what a command does to a path is classified by where the path leads', () => {
  // Stays in place for the admission test at the end, which writes through it.
  symlinkSync(at('elsewhere'), at('project/out'));
  const classify = classifyPathEffect(at('project'));
  const of = (name: string, effect: 'read' | 'write' = 'read') => {
    // Appended as text, because `join` would fold `..` away and the classifier looks for that very
    // segment.
    const lexical = at('project', 'src') + name;
    const { projectEscape, protectedControl, secret } = classify({
      lexical,
      canonical: canonicalizePolicyPath(lexical),
      effect,
    });
    return [projectEscape && 'escape', protectedControl, secret].filter(Boolean).join(' ');
  };
  assert.equal(of('/a.ts'), '');
  // Reads as `project/out/deep`, inside the project, but the link leads to `elsewhere/deep`.
  assert.equal(of('/../out/deep'), 'escape');
  // Resolves outside even before links are followed; the `..` in it is what makes it count as a
  // path of the project.
  assert.equal(of('/../../elsewhere'), 'escape');
  // Control files are looked up for writes, so without the effect this would give an empty string.
  assert.equal(of('/../.git/hooks/post-merge', 'write'), '.git/hooks');
  assert.equal(of('/.qor/agents/a.md', 'write'), 'application-home');
  // The workspace is exempt from the protection of the application home, but a `.qor` folder
  // inside it is protected again.
  for (const [path, expected] of [
    [at('own/config/settings.json'), 'application-home'],
    [at('own/workspace/a'), undefined],
    [at('own/workspace/x/.qor/a'), 'application-home'],
    [at('own/workspace/../a'), 'application-home'],
    [join(homedir(), '.config/qor/secret.key'), 'application-home'],
    ['/somewhere/a', undefined],
  ] as const) {
    assert.equal(protectedControlClass(path), expected, path);
  }
});

test('a path is followed as the system follows it', () => {
  // A relative target counts from the folder of the link. `made-later` must stay missing, since
  // later tests rely on this link leading nowhere.
  symlinkSync('../elsewhere/made-later', at('project/dangling'));
  symlinkSync(at('elsewhere/deep'), at('project/deep'));
  symlinkSync('loop', at('project/loop'));
  // The link is followed before `..` is applied, so `deep/../x` lands beside `elsewhere/deep` and
  // not in the project. Below a missing folder there is no link to follow, and `..` just takes
  // back the name before it.
  for (const [path, expected] of [
    ['project/dangling', 'elsewhere/made-later'],
    ['project/deep/../x', 'elsewhere/x'],
    ['project/new/folder/../a', 'project/new/a'],
  ] as const) {
    assert.equal(followPath(`${base}/${path}`), at(expected), path);
  }
  assert.throws(() => followPath(`${base}/project/loop`), { code: 'ELOOP' });
  assert.throws(() => followPath('/dev/fd/3'), { code: 'EUNRESOLVEDSHELLPATH' });
});

test('a path that is to be created is known by its folder and by what is missing', () => {
  const resolve = (path: string, limit = 64) => resolvePathWithMissingAncestors(path, at('project'), limit);
  // `a` and `b` are both missing; the upper one is reported, below the resolved target of the link
  // `deep`.
  assert.deepEqual(resolve('deep/a/b'), {
    path: at('elsewhere/deep/a/b'),
    firstMissingPath: at('elsewhere/deep/a'),
    unresolvedParentTraversal: false,
  });
  // `a` does not exist, so nothing on disk can confirm where its `..` leads, and the flag says so.
  // The strict comparison also demands that `firstMissingPath` is absent, not merely undefined.
  assert.deepEqual(resolve('a/../b'), { path: at('project/b'), unresolvedParentTraversal: true });
  assert.deepEqual(resolve('src'), { path: at('project/src'), unresolvedParentTraversal: false });
  assert.throws(() => resolve('a/b', 1), { message: 'Filesystem path exceeds the missing ancestor limit' });
  assert.throws(() => resolve('a', -1), { message: 'Missing ancestor limit must be a non-negative integer' });
  // A dangling link is an entry that exists, so it does not pass for a name still to be created.
  assert.throws(() => resolve('dangling'), { code: 'ENOENT' });
});

test('Windows: one file under several spellings, and none of a server', () => {
  const host = { platform: 'win32', hasDrive: (letter: string) => letter === 'c' } as const;
  // Drive C exists and D does not, so bash's `/c/` becomes a drive and `/d/` gets no answer.
  // `C:foo` depends on the current folder of that drive and stays unresolved, while `\x` takes its
  // drive from the location.
  for (const [dialect, text, location, expected] of [
    ['bash', '/c/Users/x', undefined, 'c:/Users/x'],
    ['bash', '/d/x', undefined, undefined],
    ['bash', '/usr/bin', undefined, undefined],
    ['native', 'C:foo', 'C:\\a', undefined],
    ['powershell', '\\x', 'D:\\a', 'D:\\x'],
    ['powershell', 'Env:PATH', 'D:\\a', undefined],
    ['native', 'a', 'D:\\b', 'D:\\b\\a'],
  ] as const) {
    const options = location === undefined ? { dialect } : { dialect, location };
    assert.equal(resolvePathDialect(text, options, host).nativePath, expected, text);
  }
  // Windows opens the same file with a default stream suffix or with trailing dots and spaces, so
  // these must not hide a secret name.
  assert.equal(comparisonForm('C:\\p\\.env::$DATA', 'win32'), 'C:/p/.env');
  assert.equal(comparisonForm('\\\\?\\C:\\p\\key.pem. ', 'win32'), 'C:/p/key.pem');

  const links: Record<string, string> = { 'C:\\p\\in': 'D:\\data', 'C:\\p\\out': '\\\\server\\share' };
  const disk: PathHost = {
    platform: 'win32',
    look: (path) => (links[path] ? { link: links[path] } : path.includes('missing') ? undefined : 'entry'),
    realPath: (path) => path.replace('PROGRA~1', 'Program Files'),
  };
  // `in` leads to `D:\data`, `..` goes up to `D:\`, and there the short name is expanded.
  assert.equal(followPath('C:\\p\\in\\..\\PROGRA~1\\a', disk), 'D:\\Program Files\\a');
  assert.equal(followPath('C:/p/missing/b', disk), win32.join('C:\\p', 'missing', 'b'));
  for (const path of ['C:\\p\\out\\x', '\\\\server\\share\\x', '\\\\.\\pipe\\x']) {
    assert.throws(() => followPath(path, disk), { code: 'ENETWORKSHAREPATH' }, path);
  }
});

test('"~" may stand for more than one folder, and never for a root', () => {
  assert.deepEqual(
    ['/home/u', '/', 'home', '', undefined].map((path) => isHomeAnchor(path, 'linux')),
    [true, false, false, false, false],
  );
  assert.deepEqual(
    ['C:\\Users\\u', 'C:\\', '\\Users'].map((path) => isHomeAnchor(path, 'win32')),
    [true, false, false],
  );
  assert.equal(getPolicyHome({ HOME: '/home/other' }, 'linux'), '/home/other');
  assert.equal(getPolicyHome({ HOMEDRIVE: 'C:', HOMEPATH: '\\Users\\u' }, 'win32'), 'C:\\Users\\u');
  // Membership is asked, not equality, because `~` may expand to several folders.
  assert.ok(expandShellTildePaths('~/.ssh').includes(join(homedir(), '.ssh')));
  assert.deepEqual(expandShellTildePaths('a~'), ['a~']);
});

test('the key of all secrets is kept from agents wherever it lies', () => {
  // The name and place match no other pattern, so the answer can come from the setting alone.
  const keyFile = at('elsewhere/master');
  writeFileSync(keyFile, '');
  process.env.QOR_SECRET_KEY_FILE = keyFile;
  assert.equal(createSensitivePathMatcher('read', true)(keyFile), 'runtime-secret-key');
  // `a[b]` does not exist either, yet the glob message comes, so characters are checked before the
  // disk is asked.
  for (const [configured, message] of [
    ['key', 'QOR_SECRET_KEY_FILE must be an absolute file path'],
    [at('a[b]'), 'QOR_SECRET_KEY_FILE must not contain sandbox glob characters'],
    [at('nowhere'), 'QOR_SECRET_KEY_FILE could not be resolved safely'],
  ] as const) {
    assert.throws(() => secretKeyFilePaths(configured), { message });
  }
});

test('only the scripts that came with the application are read from everywhere', () => {
  const folder = at('shipped/skill-scripts');
  mkdirSync(folder, { recursive: true });
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text);
  // Each script holds its own name as text, so the digest of the name is the digest of the file.
  for (const name of ['sum.mjs', 'twice.mjs', 'changed.mjs', 'Upper.mjs']) put(name, name);
  const digests = ['sum.mjs', 'twice.mjs', 'changed.mjs', 'Upper.mjs'].map((name) => [name, sha256Hex(name)]);
  put('manifest.json', JSON.stringify({ version: 1, scripts: Object.fromEntries(digests) }));
  const scripts = hostSkillScripts({ resourcePath: at('shipped'), isPackaged: true });
  // A second hard link lets the content change under another name, so `twice.mjs` is refused
  // despite its matching digest.
  linkSync(join(folder, 'twice.mjs'), at('shipped/other-name'));
  put('changed.mjs', 'other');
  put('unlisted.mjs', '');
  const isVerified = (name: string) => isVerifiedHostSkillScript(join(folder, name), scripts);
  assert.deepEqual(
    ['sum.mjs', 'twice.mjs', 'changed.mjs', 'Upper.mjs', 'unlisted.mjs', '../skill-scripts/none.mjs'].map(isVerified),
    [true, false, false, false, false, false],
  );
  // One unknown field voids the whole manifest. The same `scripts` value now answers differently,
  // so the manifest is read anew at each question.
  put('manifest.json', JSON.stringify({ version: 1, scripts: Object.fromEntries(digests), more: 1 }));
  assert.equal(isVerified('sum.mjs'), false);
});

test('a file is open to a tool when it is no secret and lies where the tool may work', () => {
  // `~/elsewhere` is a folder in the user's home, not the `elsewhere` of the temporary tree.
  const context = { cwd: at('project'), extraAllowedDirectories: ['~/elsewhere'] };
  const ask = (path: string, effect: 'read' | 'write', blockReadsOutsideWorkingDirectories = false) =>
    ensureFileAccess(path, { ...context, blockReadsOutsideWorkingDirectories }, effect)?.output ?? 'open';
  const outside = `Sandbox: path ${at('elsewhere/a')} is outside the sandbox boundary (${at('project')})`;
  assert.equal(ask(at('project/new/folder/a'), 'write'), 'open');
  assert.equal(ask(at('elsewhere/a'), 'read'), 'open');
  assert.equal(ask(at('elsewhere/a'), 'read', true), outside);
  // Writes are held to the allowed folders even without the flag, and the message names the target
  // of the link.
  assert.equal(ask(at('project/out/a'), 'write'), outside);
  assert.equal(ask(at('project/dangling'), 'write'), 'Sandbox: cannot resolve sandbox path (ENOENT)');
  assert.equal(ask(join(homedir(), 'elsewhere/a'), 'write'), 'open');
  assert.equal(ask(at('project/.env'), 'read'), `Sensitive path: ${at('project/.env')} matches **/.env`);
});
