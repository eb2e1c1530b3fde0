/*
 * Runs the host as a child process and judges it from outside: by its exit code, by what it writes
 * to both outputs, and by the files it leaves in its home. A test makes a temporary home, starts
 * the host with arguments and input, and awaits its end. Tests that interrupt the host first wait
 * for a text on standard output, so that the signal arrives at a known stage. Turns are answered
 * by a scripted model server, and tests of serving swap in another entry script.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { type Script, startModelServer } from '../../../test/model-server/model-server.ts';
import { headlessHome, startHeadless } from './headless-process.fixture.ts';

/**
 * The default entry ends --serve with local-api-server-unavailable, as the table of refusals below
 * shows, so tests that need a running server pass this script instead.
 */
const servingHost = join(import.meta.dirname, 'serving-host.fixture.ts');

async function homeWithModel(t: TestContext, script: Script) {
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const home = headlessHome(t);
  home.setModel(server);
  return { ...home, server };
}

/**
 * The filter drops the empty piece after the last newline. A line that is not JSON throws, so
 * stray output fails a test too.
 */
const lines = (text: string) =>
  text
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as { kind: string });

// The command line alone decides these cases, with exit code 2. For --serve --verbose, one
// argument is left once --serve is taken out, which is one too many; an empty command line has
// neither a request nor --serve.
for (const [args, message] of [
  [[], 'Use --exec, --set-secret, or --serve'],
  [['--serve', '--exec=hi'], 'Use --exec, --set-secret, or --serve'],
  [['--serve', '--verbose'], 'Use --exec, --set-secret, or --serve'],
  [['--runtime-check', '--serve'], '--runtime-check must be used alone'],
  [['--exec-foo'], 'unknown flag --exec-foo'],
  [
    ['--verify-permission-audit'],
    'headless: --verify-permission-audit must be used alone except for one non-empty --user-data-dir',
  ],
] as const) {
  test(`"${args.join(' ')}" starts nothing and says why`, async (t) => {
    const home = headlessHome(t);
    const { code, stdout, stderr } = await startHeadless(home, args).ended;
    assert.deepEqual([code, stdout, stderr], [2, '', `${message}\n`]);
    // The fixture made the workspace folder itself, so finding nothing beside it shows that the
    // refusal came before anything was written to the home.
    assert.deepEqual(readdirSync(home.home), ['workspace']);
  });
}

test('a turn is streamed as it happens, and its session is kept', async (t) => {
  const home = await homeWithModel(t, { text: ['Hello ', 'there.'] });
  const { code, stdout } = await startHeadless(home, ['--exec'], { input: 'Greet me\n' }).ended;
  const kinds = lines(stdout).map(({ kind }) => kind);
  assert.deepEqual([code, kinds[0], kinds.at(-1)], [0, 'turn.started', 'turn.completed']);
  // The script gives its answer in two pieces, so a host that gathered the text before writing it
  // would show one delta here.
  assert.equal(kinds.filter((kind) => kind === 'assistant.text.delta').length, 2);
  const [session] = readdirSync(join(home.home, 'sessions')).filter((name) => name.endsWith('.jsonl'));
  // [^] matches newlines as well, so prompt and answer may stand on different lines of the session
  // file, but only in this order.
  assert.match(readFileSync(join(home.home, 'sessions', session!), 'utf8'), /Greet me[^]*Hello there\./);
});

test('a secret is stored for the turn behind it, and is nowhere to be read', async (t) => {
  const home = await homeWithModel(t, { text: 'Done.' });
  // The prompt stands in its argument, which leaves standard input free for the secret.
  const args = ['--set-secret=llm.apiKey.ollama', '--exec=Go', '--exec-output=json'];
  const { code, stdout } = await startHeadless(home, args, { input: 'hush-hush\n' }).ended;
  assert.deepEqual([code, (JSON.parse(stdout) as { text: string }).text], [0, 'Done.']);
  const alone = await startHeadless(home, ['--set-secret=other.key'], { input: 'hush-hush' }).ended;
  assert.deepEqual([alone.code, alone.stdout, alone.stderr], [0, '', '']);
  const stored = readFileSync(join(home.home, 'config', 'qor-secrets.json'), 'utf8');
  // The name of a key stays readable in the file, its value does not; "hush" is part of the value
  // sent in both runs.
  assert.deepEqual([stored.includes('other.key'), stored.includes('hush')], [true, false]);
});

for (const [name, args, input, code, message] of [
  ['an empty secret', ['--set-secret=k'], '\n', 2, 'exec: --set-secret read an empty value from stdin'],
  ['a prompt of blanks', ['--exec'], ' \n\n', 2, 'exec: --exec read an empty prompt'],
  [
    'a folder that is not open',
    ['--exec=x', '--exec-cwd=/usr'],
    '',
    2,
    'exec: /usr is not an authorized workspace project; add it to permissions.additionalDirectories in ~/.qor/config/settings.json or run from the default workspace',
  ],
  [
    'an attestation that nobody can verify',
    ['--exec=x', '--exec-operator-attestation=/a'],
    '',
    1,
    'headless: This build cannot verify an operator attestation',
  ],
  ['a user folder without a name', ['--serve', '--user-data-dir='], '', 1, 'headless: user-data-directory-empty'],
  ['no local API', ['--serve'], '', 1, 'headless: local-api-server-unavailable'],
] as const) {
  test(`the host refuses ${name}`, async (t) => {
    // Even an empty input closes standard input, so a host that reads it meets the end at once
    // instead of waiting.
    const ended = await startHeadless(headlessHome(t), args, { input }).ended;
    assert.deepEqual([ended.code, ended.stdout, ended.stderr], [code, '', `${message}\n`]);
  });
}

test('a model that fails is told on standard error too', async (t) => {
  const home = await homeWithModel(t, { status: 401, message: 'no such key' });
  const { code, stdout, stderr } = await startHeadless(home, ['--exec=Hi']).ended;
  assert.equal(code, 1);
  assert.ok(lines(stdout).some(({ kind }) => kind === 'turn.error'));
  assert.match(stderr, /^exec: turn failed: /);
});

test('a signal in the middle of an answer ends the turn, then the host', async (t) => {
  // The model says these words and then falls silent without ending, which keeps the turn open
  // until the signal comes.
  const home = await homeWithModel(t, { text: 'Once upon a time', ending: 'silence' });
  const host = startHeadless(home, ['--exec=Tell me']);
  // A signal sent before the first words could fall into the boot, which ends with a different
  // error.
  await host.says('Once');
  host.child.kill('SIGTERM');
  const { code, stdout } = await host.ended;
  assert.deepEqual([code, lines(stdout).at(-1)?.kind], [1, 'turn.completed']);
});

test('a reader that goes away ends the turn in order', async (t) => {
  // it goes on writing long after the reader has gone
  const home = await homeWithModel(t, { text: Array.from({ length: 5000 }, (_, n) => `${n} `), pauseMs: 10 });
  const host = startHeadless(home, ['--exec=Count']);
  await host.says('text.delta');
  // With the reading end closed, the host's writes fail, and it takes that error for an
  // interruption just like a signal.
  host.child.stdout!.destroy();
  const { code, stderr } = await host.ended;
  assert.deepEqual([code, stderr], [1, '']);
});

test('a host that is kept alive says when its turn is over and waits for a signal', async (t) => {
  const home = await homeWithModel(t, { text: 'Ready.' });
  const host = startHeadless(home, ['--exec=Go', '--exec-keep-alive']);
  await host.says('{"kind":"exec.completed","exitCode":0}\n');
  assert.equal(host.child.exitCode, null);
  host.child.kill('SIGINT');
  // The code is that of the finished turn; the signal only releases the host from its wait.
  assert.equal((await host.ended).code, 0);
});

test('a server says where it listens, and stops in order', async (t) => {
  const home = headlessHome(t);
  const host = startHeadless(home, ['--serve', `--user-data-dir=${home.home}/data`], { script: servingHost });
  await host.says('\n');
  host.child.kill('SIGTERM');
  const { code, stdout, stderr } = await host.ended;
  const ready = JSON.stringify({ type: 'server-ready', port: 4711, pid: host.child.pid });
  assert.deepEqual([code, stdout], [0, `${ready}\nstopped\n`]);
  assert.match(stderr, /tailnet surface failed to start; serving the local API without it/);
});

test('a signal ends a boot that hangs', async (t) => {
  const home = headlessHome(t);
  // The environment is handed over when the process is spawned, so this has to be set before the
  // start.
  home.environment.TEST_HANG = '1';
  const host = startHeadless(home, ['--serve'], { script: servingHost });
  await host.says('hanging');
  host.child.kill('SIGTERM');
  const { code, stdout, stderr } = await host.ended;
  assert.deepEqual([code, stdout, stderr], [1, 'hanging\n', 'host-bootstrap-interrupted\n']);
});

test('a second host leaves the home of the first alone', async (t) => {
  const home = headlessHome(t);
  const first = startHeadless(home, ['--serve'], { script: servingHost });
  await first.says('server-ready');
  const second = await startHeadless(home, ['--set-secret=k'], { input: 'v' }).ended;
  assert.deepEqual([second.code, second.stderr], [1, 'headless: host-already-running\n']);
  first.child.kill('SIGTERM');
  // The first host has to be gone before the test ends, because the home it uses is removed then.
  await first.ended;
});

test('the runtime check runs the uv that came with the application', async (t) => {
  const home = headlessHome(t);
  const folder = join(home.home, 'resources', 'uv', `${process.platform}-${process.arch}`);
  mkdirSync(folder, { recursive: true });
  // The script prints a version for --version alone and succeeds at any other call; without the
  // owner's execute bit it could not be run.
  writeFileSync(join(folder, 'uv'), '#!/bin/sh\n[ "$1" = --version ] && echo "uv 1.2.3"\nexit 0\n', { mode: 0o700 });
  home.environment.QOR_RESOURCES_DIR = join(home.home, 'resources');
  const { code, stdout } = await startHeadless(home, ['--runtime-check']).ended;
  const { uv, uvx, temporaryCacheRemoved } = JSON.parse(stdout);
  // uvx counts as working although the folder holds no file of that name.
  assert.deepEqual([code, uv.version, uvx.ok, temporaryCacheRemoved], [0, 'uv 1.2.3', true, true]);
});
