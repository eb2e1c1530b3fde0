/*
 * Runs the sed reader over sample calls in two tables. The first table flattens the slots into one
 * string of file effects, nested commands and a dynamic mark, and compares it whole, so an extra
 * finding fails just as a missing one does. The second looks only at whether sed edits its input
 * files in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readSedArguments, sedOperandSlots } from './sed.ts';

for (const [argv, expected] of [
  [['s/a/b/w out.txt', 'in.txt'], 'write out.txt'],
  [['s/x/y/e', 'f'], 'dynamic'],
  [['1e date', 'f'], 'run date'],
  [['-f', 'script.sed', 'f'], 'read script.sed'],
  [['-n', '/[^/]*x/p;s/[^/]*$//', 'f'], ''],
  [['s x date e', 'f'], 'dynamic'],
  [['--expr=1e date', 'f'], 'run date'],
  [['-if', '1e date', 'f'], 'run date'],
  [['-ne', '1e date', 'f'], 'run date'],
  [[':a;e date', 'f'], 'run date'],
  [['s/[/]/;/e', 'f'], 'dynamic'],
  [['/a/,/b/{s,x,y,;w o', '}'], 'write o'],
  [['$!N;$a\\\nw x\ns/a/b/ # we', 'f'], ''],
  [['y/we/ab/;r in', 'f'], 'read in'],
  [['k', 'f'], 'dynamic'],
] as const) {
  test(`sed ${argv.join(' ')}: ${expected || 'nothing'}`, () => {
    const slots = sedOperandSlots(['sed', ...argv]);
    const found = [
      ...slots.extraCandidates.map(({ effect, value }) => `${effect} ${value}`),
      ...slots.nestedCommands.map(({ value }) => `run ${value}`),
      ...(slots.dynamicExecution ? ['dynamic'] : []),
    ];
    assert.equal(found.join(', '), expected);
  });
}

// The letter i counts only where it is an option: in "-n -e i f" it is the script, and in "-ei f"
// it is the value attached to "-e".
for (const [text, expected] of [
  ['-i.bak p f', true],
  ['-ni p f', true],
  ['--in p f', true],
  ['-n -e i f', false],
  ['-ei f', false],
] as const) {
  test(`sed ${text} ${expected ? 'changes' : 'keeps'} its files`, () =>
    assert.equal(readSedArguments(['sed', ...text.split(' ')]).inPlace, expected));
}
