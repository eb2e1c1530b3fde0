/*
 * Checks two readings of command wrappers against tables of examples. stripCommandWrappers works
 * on parsed shell words and yields the remaining words or a reason for refusal; bindWrapperChain
 * works on a plain argv and yields the index of the program with what is uncertain about it. They
 * differ in strictness: the first refuses `nice -10 ls`, while the second passes over `nice -5`. A
 * test between the tables checks the environment changes that stripping records.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripCommandWrappers } from './command-wrappers.ts';
import { analyzeShellSource } from '../syntax/shell-parser.ts';
import { wordDisplayText } from '../syntax/shell-words.ts';
import { bindWrapperChain } from './wrapper-binding.ts';

/**
 * The text must parse and begin with a simple command, or the assertion fails; later statements
 * are ignored.
 */
function strip(text: string) {
  const analysis = analyzeShellSource(text);
  assert.ok(analysis.ok && analysis.program.statements[0]?.kind === 'command');
  return stripCommandWrappers(analysis.program.statements[0].words);
}

// The second entry is either the words that remain or the exact reason for refusal.
for (const [text, expected] of [
  ['timeout 5 ls', 'ls'],
  ['timeout -s KILL 5 ls', 'ls'],
  ['timeout --kill-after=3 -- 5 ls -l', 'ls -l'],
  ['nice -n10 /usr/bin/time -p nohup ls', 'ls'],
  ['env -- X=/bin/ls cp a b', 'cp a b'],
  ['command -v ls', 'command -v ls'],
  ['timeout', 'Missing timeout wrapper duration'],
  ['timeout --', 'Missing timeout duration'],
  ['nice -10 ls', 'Unsupported nice wrapper option: -10'],
  ['env -S "ls -l"', 'Unsupported env wrapper option: -S'],
  ['env -C a -C b ls', 'Multiple env working-directory options are unsupported'],
  ['env 1=2 ls', 'Unresolved env wrapper operand'],
  ['env -u "$x" ls', 'Unresolved environment wrapper option'],
  ['nice $x ls', 'Unresolved nice wrapper operand'],
  ['xargs rm', 'Unsupported stream or string execution wrapper: xargs'],
  ['"$x" rm', 'Unresolved executed command'],
] as const) {
  test(`behind the wrappers of "${text}": ${expected}`, () => {
    const { words, unsupported } = strip(text);
    // A reason takes precedence over the words, so an unexpected refusal shows up in the failure
    // message.
    assert.equal(unsupported ?? words.map(wordDisplayText).join(' '), expected);
  });
}

test('the environment changes in the order in which the wrappers say so', () => {
  const command = strip('/usr/bin/env -i FOO=1 -u BAR -C /tmp ls');
  assert.deepEqual(
    command.environmentTransitions.map(({ kind }) => kind),
    ['reset', 'set', 'unset', 'cwd'],
  );
  // The directory given to `-C` appears twice: as `cwd` and among the wrapper paths, behind the
  // path of `env` itself.
  assert.equal(command.cwd && wordDisplayText(command.cwd), '/tmp');
  assert.deepEqual(command.wrapperPaths.map(wordDisplayText), ['/usr/bin/env', '/tmp']);
  assert.deepEqual(command.wrappers, ['env']);
});

// The comparison is strict and whole, so an extra field such as `code` fails a case that expects
// an index alone. In the last case 17 times `nice` and `rm` make 18 words; the index 18 lies past
// the end, and the range starts at the seventeenth `nice`.
for (const [text, expected] of [
  ['ls -l', { index: 0 }],
  ['sudo -u root nice -5 env A=1 rm x', { index: 7 }],
  ['env -- A=1 rm x', { index: 3 }],
  ['timeout -k 3 5s sh -c x', { index: 4 }],
  ['command -v rm', { index: 3 }],
  ['bash x', { index: 0 }],
  ['su root -c reboot', { index: 3, code: { range: { from: 3, to: 4 } } }],
  ['env -Sreboot', { index: 1, code: { range: { from: 1, to: 2 } } }],
  ['runuser -u me rm x', { index: 3 }],
  ['watch -n 2 ls', { index: 3, nestedDialect: true }],
  ['watch ls;rm', { index: 1, code: { range: { from: 1, to: 2 } } }],
  ['watch -x ls;rm', { index: 2 }],
  ['xargs -n 1 rm', { index: 3, runtimeArgv: true }],
  ['nice --odd 4 rm', { index: 4, ordinaryAsk: 'unsupported wrapper option', candidateRange: { from: 2, to: 4 } }],
  ['nice ? rm', { index: 3, ordinaryAsk: 'opaque wrapper command binding', candidateRange: { from: 2, to: 3 } }],
  [
    `${'nice '.repeat(17)}rm`,
    { index: 18, ordinaryAsk: 'wrapper analysis limit exceeded', candidateRange: { from: 16, to: 18 } },
  ],
] as const) {
  test(`the program of "${text.slice(0, 40)}"`, () => {
    // A lone `?` stands for a word whose value is unknown. Splitting at spaces means that no
    // example can hold a quoted space.
    const argv = text.split(' ').map((word) => (word === '?' ? undefined : word));
    assert.deepEqual(bindWrapperChain(argv), expected);
  });
}
