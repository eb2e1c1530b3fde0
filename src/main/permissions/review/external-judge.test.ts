/*
 * Tries ExternalJudge over both of its transports, with real child processes and a local HTTP
 * server. The answer parser comes first on its own, then programs that answer, fail, flood their
 * output or are missing. After that an abort has to end a grandchild process too, and last a
 * service answers well, redirects, breaks or says too much. Failures are told apart by kind and
 * message.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, watch } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { ExternalJudge } from './external-judge.ts';
import { parseJudgeAnswer } from './judge-answer.ts';
import { judgeRequest } from './judge.fixture.ts';

/**
 * The abort test leaves a process id here and watches the folder for it; the hook removes it once
 * the tests are through.
 */
const root = mkdtempSync(join(tmpdir(), 'qor-judge-'));
after(() => rmSync(root, { recursive: true }));

// From the third on, each answer breaks just one rule, so the message shows which check caught it.
// A version belongs in the request, but is an unknown key in an answer.
for (const [answer, reason] of [
  ['yes', 'is not JSON'],
  ['[]', 'is not an object'],
  ['{"decision":"allow","rationale":"x","version":1}', 'has unknown keys: version'],
  ['{"decision":"maybe","rationale":"x"}', 'decision must be allow | ask | deny'],
  ['{"decision":"allow","rationale":" "}', 'rationale must be a non-empty string'],
  ['{"decision":"allow","rationale":"x","confidence":1.5}', 'confidence must be a number in [0, 1]'],
  ['{"decision":"allow","rationale":"x","suggestedRule":""}', 'suggestedRule must be a non-empty string'],
] as const) {
  test(`an outside judge that says ${answer} says nothing`, () => {
    assert.throws(() => parseJudgeAnswer(answer), {
      kind: 'unparseable',
      message: `external judge response ${reason}`,
    });
  });
}

/**
 * Runs the script in the same Node binary as the tests, so no other program has to be installed.
 * env lists names of variables to hand on, not their values.
 */
const program = (script: string, env?: string[]) =>
  new ExternalJudge({ command: [process.execPath, '-e', script], ...(env && { env }) }, undefined);
/**
 * Nobody keeps the controller, so this signal is never aborted.
 */
const never = new AbortController().signal;

test('a program judges a call that it reads, and sees no more of the host than it was given', async () => {
  // Both are set in this process, but only the first is named for the child.
  process.env.QOR_JUDGE_GIVEN = 'given';
  process.env.QOR_JUDGE_SECRET = 'secret';
  const judge = program(
    `let text = '';
     process.stdin.on('data', (part) => (text += part)).on('end', () => {
       const { version, request } = JSON.parse(text);
       const { QOR_JUDGE_GIVEN, QOR_JUDGE_SECRET } = process.env;
       console.error('looked');
       const rationale = [version, request.tool.name, request.tool.input.path, QOR_JUDGE_GIVEN, QOR_JUDGE_SECRET].join();
       console.log(JSON.stringify({ decision: 'allow', rationale, confidence: 0.9 }));
     });`,
    ['QOR_JUDGE_GIVEN'],
  );
  // The 1 in front is the protocol version. The rationale ends in a comma because join() writes an
  // undefined variable as an empty text: the second variable did not reach the child.
  assert.deepEqual(await judge.judge(judgeRequest(), never), {
    decision: 'allow',
    rationale: '1,write_file,a,given,',
    confidence: 0.9,
    diagnostics: { stderr: 'looked\n' },
  });
  // The script still answers allow, but 10,000 characters of content are cut in the record, so the
  // judge lowers the answer to ask.
  const { decision } = await judge.judge(judgeRequest({}, { content: 'x'.repeat(10_000) }), never);
  assert.equal(decision, 'ask', 'it saw only a part of the call');
});

// Setting exitCode instead of calling exit lets the stderr text get out first. The second script
// would write for ever, so its test ends only because the size limit does.
for (const [name, script, expected] of [
  [
    'fails',
    'console.error("no model"); process.exitCode = 3',
    { kind: 'error', message: 'external judge exited with code 3', diagnostics: { stderr: 'no model\n' } },
  ],
  [
    'never stops talking',
    'const more = () => process.stdout.write("x".repeat(65536), more); more()',
    { kind: 'unparseable', message: 'external judge response exceeds size limit' },
  ],
] as const) {
  test(`a program that ${name} judges nothing`, () =>
    assert.rejects(program(script).judge(judgeRequest(), never), expected));
}

// A command that can't be started counts as unavailable, not as error. The tail of the message
// differs between systems, so just its beginning is compared.
test('a program that is not there is told of', () =>
  assert.rejects(new ExternalJudge({ command: ['/nowhere/judge'] }, undefined).judge(judgeRequest(), never), {
    kind: 'unavailable',
    message: /^external judge failed to start: /,
  }));

test('with the call ends the program, and what it started', async () => {
  const note = join(root, 'pid');
  // The program writes down the id of its own child, because killing the program alone would leave
  // that child running, and the test has to notice.
  const judge = program(
    `const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
     require('node:fs').writeFileSync(${JSON.stringify(note)}, String(child.pid));
     setInterval(() => {}, 1000);`,
  );
  const controller = new AbortController();
  const written = Promise.withResolvers<void>();
  // Set up before the judge runs, or the file could be written unseen.
  using watcher = Object.assign(watch(root), { [Symbol.dispose]: () => watcher.close() });
  // The file can exist before its text is in it, so an empty one is passed over until a later
  // change.
  watcher.on('change', () => existsSync(note) && readFileSync(note, 'utf8') !== '' && written.resolve());
  const run = judge.judge(judgeRequest(), controller.signal);
  // The run may reject while the note is still awaited; this handler keeps that from being an
  // unhandled rejection.
  run.catch(() => undefined);
  await written.promise;
  controller.abort(new Error('enough'));
  await assert.rejects(run, /enough/);
  const pid = Number(readFileSync(note, 'utf8'));
  // The run may reject before the grandchild is gone, so its end is polled for.
  while (isAlive(pid)) await new Promise((resolve) => setTimeout(resolve, 5));
});

/**
 * Reads the process status that Linux offers. State Z is a zombie, dead but not yet collected by
 * its parent, and counts as gone, as does a process without an entry.
 */
function isAlive(pid: number): boolean {
  try {
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}

test('a service is asked at the address that the user named, and nowhere else', async (t) => {
  const server = createServer((request, response) => {
    // The redirect leads to a path that answers well, so a judge that followed it would get a
    // verdict and fail the test.
    if (request.url === '/moved') response.writeHead(302, { location: '/' }).end();
    else if (request.url === '/broken') response.writeHead(500).end('oh');
    else if (request.url === '/long') response.end('x'.repeat(100_000));
    else response.end('{"decision":"deny","rationale":"no"}\n');
  });
  t.after(() => server.close());
  // Port 0 lets the system choose a free one, which ask then reads from the server.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const ask = (path: string) => {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
    return new ExternalJudge({ url }, fetch).judge(judgeRequest(), never);
  };
  assert.deepEqual(await ask('/'), { decision: 'deny', rationale: 'no' });
  await assert.rejects(ask('/moved'), { kind: 'unavailable', message: /^external judge unreachable: / });
  await assert.rejects(ask('/broken'), { kind: 'error', message: 'external judge HTTP 500' });
  await assert.rejects(ask('/long'), { kind: 'unparseable', message: 'external judge response exceeds size limit' });
});
