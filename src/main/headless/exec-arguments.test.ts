/*
 * Checks the command line parser from both sides: a table of refused commands with their exact
 * messages, then accepted ones with the complete request they give. The folders that `--exec-cwd`
 * is tried on are real, made once for all tests and removed at the end. Most refusals go through
 * one helper, which fixes the platform so that they do not depend on the machine.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { hasHeadlessExecFlags, parseHeadlessExecArgs } from './exec-arguments.ts';

/**
 * The temporary folder may itself lie behind a link. The parser answers real folders, so the
 * expected paths have to be real too.
 */
const launch = realpathSync(mkdtempSync(join(tmpdir(), 'qor-launch-')));
mkdirSync(join(launch, 'project'));
symlinkSync(join(launch, 'project'), join(launch, 'link'));
writeFileSync(join(launch, 'file'), '');
after(() => rmSync(launch, { recursive: true }));

/**
 * Reduces a result to its message. Both a request and null become 'accepted', so a command that
 * should have been refused fails with a readable difference.
 */
const error = (args: string[], platform: NodeJS.Platform = 'linux', folder: string | undefined = launch) => {
  const parsed = parseHeadlessExecArgs(args, folder, platform);
  return parsed && 'error' in parsed ? parsed.error : 'accepted';
};

/**
 * A valid pair; the cases below take one half to show that neither works alone.
 */
const broker = ['--exec-workload-broker=/run/b.sock', '--exec-workload-capability=/run/c'];
const attestation = '--exec-operator-attestation=/run/a';

// Each command has to get past the checks that come before the one it is meant for. A flag that
// lacks its value is reported as unknown when it is one of the plain options, as `--exec-cwd` is,
// and with a hint when it belongs to a path or a secret.
for (const [args, message] of [
  [['--exec='], '--exec was given an empty prompt'],
  [['--exec', '--exec-approve=all'], '--exec-approve must be "default" or "allow", got "all"'],
  [['--exec', '--exec-output=text'], '--exec-output must be "stream-json" or "json", got "text"'],
  [['--exec', '--exec-max-rounds=0'], '--exec-max-rounds must be a whole number of at least 1, got "0"'],
  [
    ['--exec-operator-attestation'],
    '--exec-operator-attestation needs an absolute path, as --exec-operator-attestation=<path>',
  ],
  [['--exec-operator-attestation='], '--exec-operator-attestation was given an empty path'],
  [['--exec-operator-attestation=a'], '--exec-operator-attestation must be an absolute path'],
  [[attestation, attestation], '--exec-operator-attestation may be specified only once'],
  [
    ['--exec-workload-broker'],
    '--exec-workload-broker needs an absolute Unix socket path, as --exec-workload-broker=<path>',
  ],
  [
    ['--exec-workload-capability'],
    '--exec-workload-capability needs an absolute file path, as --exec-workload-capability=<path>',
  ],
  [['--set-secret'], '--set-secret needs a key, as --set-secret=<key>'],
  [['--set-secret='], '--set-secret was given an empty key'],
  [['--exec-foo'], 'unknown flag --exec-foo'],
  [['--exec-cwd'], 'unknown flag --exec-cwd'],
  [['--exec-keep-alive'], '--exec-keep-alive requires --exec with --exec-output=stream-json'],
  [
    ['--exec', '--exec-keep-alive', '--exec-output=json'],
    '--exec-keep-alive requires --exec with --exec-output=stream-json',
  ],
  [[attestation], '--exec-operator-attestation requires --exec'],
  [['--exec=x', attestation, '--set-secret=k'], '--exec-operator-attestation cannot be combined with --set-secret'],
  [['--exec', broker[0]!], '--exec-workload-broker and --exec-workload-capability must be specified together'],
  [broker, 'workload broker flags require --exec'],
  [['--exec=x', ...broker, '--set-secret=k'], 'workload broker flags cannot be combined with --set-secret'],
  [['--exec', ...broker, attestation], 'workload broker flags cannot be combined with --exec-operator-attestation'],
  [['--exec', '--set-secret=k'], '--set-secret consumes stdin, so --exec needs an inline prompt'],
] as const satisfies readonly (readonly [readonly string[], string])[]) {
  // Copied because the table is readonly and the helper takes a mutable array.
  test(`"${args.join(' ')}" is refused`, () => assert.equal(error([...args]), message));
}

test('the workload broker is not there on Windows, and a folder has to be known', () => {
  const text =
    '--exec-workload-capability selects the workload broker, which is the Linux route and is not supported on native Windows';
  // The path is valid and its partner is missing, yet the platform is reported: that check comes
  // while the argument is read, before the pairs are compared.
  assert.equal(error([broker[1]!], 'win32'), text);
  // Called directly, because the helper would replace an undefined folder by its default.
  const unknown = parseHeadlessExecArgs(['--exec'], undefined);
  assert.deepEqual(unknown, { error: 'the launch directory was not captured for this run' });
  // One exists but is no folder, the other cannot be looked up; they fail at different steps.
  for (const folder of ['file', 'nowhere']) assert.match(error(['--exec', `--exec-cwd=${folder}`]), /--exec-cwd/);
});

test('what is not ours is left alone, and the last of equal options counts', () => {
  // `--executor` shares only the first letters: neither the exact name nor the prefix `--exec-`
  // fits.
  assert.equal(parseHeadlessExecArgs(['--serve', '--executor', '-x'], launch), null);
  // `--exec-cwd` only shapes a turn and does not ask for one, so it does not count.
  assert.deepEqual([['--exec=1'], ['--set-secret'], ['--exec-cwd=/'], ['--execute']].map(hasHeadlessExecFlags), [
    true,
    true,
    false,
    false,
  ]);
  // The defaults. The comparison is strict: a `maxRounds` or `keepAlive` that is present but
  // undefined would fail it.
  const turn = { prompt: null, cwd: launch, approveMode: 'default', output: 'stream-json' };
  // The later bare `--exec` wins and turns the prompt back to standard input.
  assert.deepEqual(parseHeadlessExecArgs(['--exec=a=b', '--exec'], launch), { secret: null, turn });
  // Only the first equals sign separates, so the prompt keeps its own, and the link is answered as
  // the folder behind it.
  assert.deepEqual(
    parseHeadlessExecArgs(
      ['--set-secret=a', '--set-secret=b', '--exec=a=b', '--exec-cwd=link', '--exec-max-rounds=3', '--exec-keep-alive'],
      launch,
    ),
    {
      secret: { key: 'b' },
      turn: { ...turn, prompt: 'a=b', cwd: join(launch, 'project'), maxRounds: 3, keepAlive: true },
    },
  );
});
