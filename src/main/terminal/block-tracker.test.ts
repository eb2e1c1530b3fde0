/*
 * Feeds a tracker with reports written by hand, so neither a shell nor a terminal is needed. Each
 * test makes a tracker of its own, whose clock stands still until `wait` moves it. Helpers build
 * the sequences that a shell would send, and the tests compare what the tracker recorded, what
 * state it gives for the prompt and what it passes on to the window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TerminalBlockTracker } from './block-tracker.ts';

const nonce = 'ab'.repeat(16);
const token = 'cd'.repeat(16);
const osc = (...fields: string[]) => `\x1b]133;${fields.join(';')}\x07`;
/**
 * A whole prompt in the shell's order: its description, its beginning, the drawn `$ ` and its end,
 * which carries the token instead of the nonce. The `;` in the folder is written as `%3B`, since a
 * bare one would split the field.
 */
const prompt = (facts = 'Keys=emacs;Paste=1;NotFound=0;Edit=1') =>
  osc('P', 'Cwd=/p%3Bq', facts, `B=${token}`, 'Pid=42', nonce) + osc('A', nonce) + '$ ' + osc('B', token);
const command = (line: string) => osc('C', `cmdline_url=${line}`, nonce);

function tracker() {
  let now = 1_000_000;
  const blocks = new TerminalBlockTracker({ nonce, marksPromptEnd: true, now: () => now });
  return { blocks, wait: (ms: number) => void (now += ms) };
}

test('a command is known with its folder, its output and its end; the window sees marks without the secret', () => {
  const { blocks } = tracker();
  const seen = blocks.recordOutput(
    prompt() + 'ls -a\r\n' + command('ls%20-a') + 'one\r\ntwo\r\n' + osc('D', '3', nonce) + prompt(),
  );
  assert.deepEqual(
    blocks
      .list()
      .map(({ id, command: line, cwd, exitCode, status, source }) => [id, line, cwd, exitCode, status, source]),
    [[1, 'ls -a', '/p;q', 3, 'done', 'osc133']],
  );
  assert.equal(blocks.get(1)?.output, 'one\ntwo\n');
  assert.ok(!seen.includes(nonce) && !seen.includes(token));
  assert.ok(seen.includes(osc('C', 'qor_block=1', `qor_view=${blocks.viewToken}`)));
});

test('reports without the secret change nothing, and marks for the window cannot be forged', () => {
  const { blocks } = tracker();
  blocks.recordOutput(prompt() + command('cat%20file'));
  // The first has a wrong nonce and the second none. Both are passed on unchanged, as text that is
  // no report.
  const forged = osc('D', '0', 'ff'.repeat(16)) + osc('C', 'cmdline_url=rm', '');
  assert.equal(blocks.recordOutput(forged), forged);
  // A mark in the form meant for the window is removed instead, and only the `z` after it is left.
  assert.equal(blocks.recordOutput(osc('C', 'qor_block=7', 'qor_view=x') + 'z'), 'z');
  assert.equal(blocks.promptState(), 'command-running');
  blocks.recordOutput(osc('B', token));
  assert.equal(blocks.promptState(), 'command-running', 'a prompt cannot end while a command runs');
});

test('reports may come in pieces, and text around them keeps its place', () => {
  const { blocks } = tracker();
  const whole = prompt() + 'x\r\n' + command('x') + 'out\x1b[31mred\x1b[0m\r\n' + osc('D', '0', nonce);
  // One character at a time cuts each sequence at every possible place.
  for (const char of whole) blocks.recordOutput(char);
  assert.equal(blocks.get(1)?.output, 'outred\n');
});

for (const [name, facts, state] of [
  ['an empty prompt', undefined, 'ready'],
  ['vi keys', 'Keys=vi;Paste=1;NotFound=0;Edit=0', 'vi-editing-mode'],
  ['no bracketed paste', 'Keys=emacs;Paste=0;NotFound=0;Edit=1', 'no-bracketed-paste'],
  ['a search for unknown commands', 'Keys=emacs;Paste=1;NotFound=1;Edit=1', 'not-found-handler'],
] as const) {
  test(`${name}: an agent may type or not (${state})`, () => {
    const { blocks } = tracker();
    assert.equal(blocks.promptState(), 'no-shell-integration');
    blocks.recordOutput(prompt(facts));
    assert.equal(blocks.promptState(), state);
  });
}

test('typing makes the prompt the user’s until the next one is drawn; answers of the view do not', () => {
  const { blocks, wait } = tracker();
  // `\x1b[c` asks the terminal what it is, and `\x1b[?1;2c` is the answer. It arrives as input but
  // must not count as typing.
  blocks.recordOutput(`${prompt()}\x1b[c`);
  blocks.recordInput('\x1b[?1;2c');
  assert.equal(blocks.promptState(), 'ready');
  blocks.recordInput('l');
  // Far more than the window for recent input, so the prompt stays the user's because of the key
  // itself. It also lets the next prompt be ready at once, with no recent key in the way.
  wait(60_000);
  assert.deepEqual([blocks.promptState(), blocks.idlePromptState()], ['pending-input', 'pending-input']);
  blocks.recordOutput(osc('D', '130', nonce) + prompt());
  assert.deepEqual([blocks.promptState(), blocks.idlePromptState()], ['ready', 'idle']);
  blocks.recordExit();
  assert.equal(blocks.promptState(), 'exited');
});

test('the shell tells which line is being edited, for this prompt alone', () => {
  const { blocks } = tracker();
  blocks.recordOutput(`${prompt()}git st`);
  assert.equal(blocks.editLineText(), 'git st');
  // The nonce is right but the token belongs to another prompt: the report is hidden from the
  // window and changes nothing.
  assert.equal(blocks.recordOutput(osc('E', 'Line=git%20st', `B=${'00'.repeat(16)}`, nonce)), '');
  assert.equal(blocks.editLineReport(), null);
  blocks.recordOutput(osc('E', 'Line=git%20st', `B=${token}`, nonce));
  assert.deepEqual(blocks.editLineReport(), { generation: 1, line: 'git st' });
  blocks.recordInput('a');
  assert.equal(blocks.editLineReport(), null);
});

test('live output never holds the secret, not even in parts', () => {
  const { blocks } = tracker();
  blocks.recordOutput(prompt());
  const parts: string[] = [];
  assert.throws(() => blocks.subscribeBlockOutput(2, () => {}), /does not name an available next block/);
  blocks.subscribeBlockOutput(1, (text) => parts.push(text));
  // The 7 characters of `before ` and 9 of the nonce make 16, fewer than the 31 that are held
  // back, so nothing is handed out yet. The next piece completes the nonce, which is then replaced
  // as a whole.
  blocks.recordOutput(`${command('env')}before ${nonce.slice(0, 9)}`);
  blocks.recordOutput(`${nonce.slice(9)} after\r\n`);
  blocks.recordOutput(`rest${osc('D', '0', nonce)}`);
  assert.ok(parts.every((part) => !part.includes(nonce.slice(0, 9))));
  assert.equal(parts.join(''), 'before [terminal-nonce] after\r\nrest');
});

test('a shell that reports nothing is cut at each Enter, until it does report', () => {
  const { blocks } = tracker();
  blocks.recordOutput('% make');
  blocks.recordInput('\r');
  blocks.recordOutput('\r\nbuilt\r\n% ');
  // Without reports the prompt cannot be told from the command, so the `%` stays in the text.
  assert.deepEqual([blocks.get(1)?.source, blocks.get(1)?.command], ['heuristic', '% make']);
  blocks.recordOutput(prompt());
  // The first report has closed the guessed block and ended the guessing: this Enter opens none,
  // and the next id stays 2.
  blocks.recordInput('\r');
  assert.deepEqual([blocks.get(1)?.status, blocks.nextBlockId()], ['done', 2]);
});
