import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { ShellCwdProbeFilter, withCwdProbe } from './cwd-probe.ts';
import { createMaskedOutputWriter } from './masked-output-writer.ts';
import { ShellOutputCollector } from './output-collector.ts';
import { MAX_OUTPUT_CHARS } from './output-text.ts';

const { start, end } = withCwdProbe('');

for (const [name, text, output, cwd] of [
  ['a report', `a${start}/x\n${end}b`, 'ab', '/x'],
  ['two reports', `${start}/x${end}-${start}/y${end}`, '-', '/y'],
  ['half a marker', `a${start.slice(0, 9)}`, `a${start.slice(0, 9)}`, undefined],
  ['a marker without an end', start + 'z'.repeat(20_000), start + 'z'.repeat(20_000), undefined],
] as const) {
  test(`${name} in any pieces leaves "${output.slice(0, 20)}"`, () => {
    for (const size of [1, 7, text.length]) {
      const filter = new ShellCwdProbeFilter({ start, end });
      const parts: Buffer[] = [];
      const bytes = Buffer.from(text);
      for (let at = 0; at < bytes.length; at += size) parts.push(filter.push(bytes.subarray(at, at + size)));
      assert.equal(Buffer.concat([...parts, filter.flush()]).toString(), output);
      assert.equal(filter.reportedCwd, cwd);
    }
  });
}

function capture(answers: boolean[] = []) {
  const kept: Buffer[] = [];
  const drain = Promise.withResolvers<void>();
  const factory = () => ({
    captureId: 'c',
    append: (bytes: Uint8Array) => (kept.push(Buffer.from(bytes)), answers.shift() ?? true),
    waitForDrain: () => drain.promise,
    finish: async () => ({ captureId: 'c' }) as never,
    abandon: () => undefined,
  });
  return { factory, kept: () => Buffer.concat(kept).toString(), drain };
}

test('long output is kept whole from its first byte, and shown by its beginning and its end', async () => {
  const { factory, kept } = capture();
  const collector = new ShellOutputCollector([], { captureFactory: factory });
  const lines = Array.from({ length: 40_000 }, (_, at) => `line ${at} 가\n`);
  for (const line of lines) collector.collect(Buffer.from(line));
  assert.deepEqual(await collector.finish(false), { outputArtifact: { captureId: 'c' } });
  assert.equal(kept(), lines.join(''));
  const shown = collector.format({ code: 2, signal: null });
  assert.match(shown, /^line 0 가\n/);
  assert.match(shown, /\n\[… \d+ bytes of output left out …\]\n.*\nline 39999 가\n\[exit code 2\]$/s);
  assert.ok(shown.length < MAX_OUTPUT_CHARS + 10_000 && !shown.includes('\uFFFD'));
});

test('output that is only a little too long is shown whole', () => {
  const collector = new ShellOutputCollector([], {});
  const text = 'x'.repeat(MAX_OUTPUT_CHARS + 100);
  collector.collect(Buffer.from(text));
  assert.equal(collector.format(), text);
  assert.equal(new ShellOutputCollector([], {}).format({ code: 0, signal: null }), '(no output)');
});

test('a command waits for a disk that is slower', async () => {
  const { factory, drain } = capture([false, false]);
  const pipe = new PassThrough();
  const collector = new ShellOutputCollector([pipe], { captureFactory: factory });
  pipe.resume();
  collector.collect(Buffer.alloc(MAX_OUTPUT_CHARS + 1, 'x'));
  assert.ok(pipe.isPaused());
  drain.resolve();
  await new Promise(setImmediate);
  assert.ok(!pipe.isPaused());
});

test('what was moved to the background goes on there, and no character is halved', () => {
  const collector = new ShellOutputCollector([], { retainForHandoff: true });
  const [first, second] = [Buffer.from('한').subarray(0, 2), Buffer.from('한').subarray(2)];
  collector.collect(Buffer.concat([Buffer.from('a'), first]));
  assert.deepEqual(collector.handoffSnapshot(), { output: 'a', truncated: false });
  let later = '';
  collector.handOffOutput((text) => (later += text));
  collector.collect(second);
  collector.finishBackground();
  assert.equal(later, '한');
});

const mask = (text: string) => text.replace(/key=\S+/g, 'key=***');
const key = `-----BEGIN PRIVATE KEY-----\n${'A'.repeat(60)}\n-----END PRIVATE KEY-----\n`;
for (const [name, text, options, expected] of [
  ['a secret', 'the key=abcdef is\n', {}, 'the key=*** is\n'],
  ['an open private key', `a\n${key.slice(0, 50)}`, {}, 'a\n[REDACTED:PRIVATE_KEY]'],
  ['a line without an end', `${'x'.repeat(3000)} key=abc`, {}, `${'x'.repeat(3000)} key=***`],
  [
    'a private key beyond the limit',
    `a\n-----BEGIN PRIVATE KEY-----${'A'.repeat(2000)}-----END PRIVATE KEY-----b`,
    { maxHeldChars: 600 },
    'a\n[REDACTED:PRIVATE_KEY]b',
  ],
] as const) {
  test(`${name} in any pieces is masked as one`, () => {
    for (const size of [1, 5, text.length]) {
      let shown = '';
      const writer = createMaskedOutputWriter((piece) => (shown += piece), mask, options);
      for (let at = 0; at < text.length; at += size) writer.write(text.slice(at, at + size));
      writer.end();
      assert.equal(shown, expected);
    }
  });
}
