/*
 * Runs sample lines through checkAgentCommandLine and compares the answers with the keys under
 * which the lines stand. The function answers with the first refusal it finds, so a sample must
 * pass all the checks that come before the one it is meant for. A tab, for example, is also
 * matched by the test for invisible characters, but counts as a control character because that
 * test runs first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkAgentCommandLine, MAX_AGENT_COMMAND_CHARS } from './check-command-line.ts';
import type { CommandLineRefusal } from './refusals.ts';

/**
 * The Record type demands a key for every refusal, so a new one doesn't compile until it has
 * samples here. The two repeated "x" lines mark the limit: 4096 characters pass, 4097 don't.
 */
const cases: Record<CommandLineRefusal | 'accepted', readonly string[]> = {
  accepted: [
    'npm test',
    'cd build && make -j4 2>&1 | tail -20',
    `git commit -m 'Done!' && echo "$HOME" # `.slice(0, -3),
    'FOO=1 node x.js',
    'export FOO=bar',
    'ls *.ts',
    'for f in a b; do echo "$f"; done',
    '[ ! -f x ] || rm x',
    'test "$A" = b',
    `printf '%d\\n' 42`,
    `printf '%s\\n' "$A"`,
    'echo a#b "${A#x}" \'#\'',
    'echo "$(git status)"',
    'read -r -p "Name: " NAME',
    'echo end\\\\',
    'x'.repeat(MAX_AGENT_COMMAND_CHARS),
  ],
  empty: ['', '  '],
  'too-long': ['x'.repeat(MAX_AGENT_COMMAND_CHARS + 1)],
  'multi-line': ['a\nb', 'a\rb'],
  'control-character': ['a\x1bb', 'a\tb'],
  'invisible-character': ['a\u200bb', 'rm \u202efdp', 'a\u00a0b'],
  'whitespace-run': [`ls${' '.repeat(80)}; rm x`],
  'history-expansion': ['echo "hi!x"', '!!', '^a^b'],
  'shell-integration': ['echo "$__qor_nonce"'],
  'unchecked-construct': ['echo ${(k)x}', 'echo ${!x}', 'eval ls', '. ./x', '"$CMD" x', 'print -f %s x', 'declare -p'],
  'shell-divergent': [
    'rm $FILES',
    '> file',
    'ls =vi',
    'echo ${=x}',
    'ls > a > b',
    'ls > a | cat',
    'noglob ls',
    'echo "${a[1]}"',
  ],
  'shell-introspection': [
    'echo "$BASH_COMMAND"',
    'command export -p',
    'export',
    'functions',
    'print -P x',
    'echo "${x@A}"',
    'command typeset',
  ],
  incomplete: ['echo \\', 'echo (', 'if true'],
  comment: ['ls # all', 'ls;# all'],
  'shell-state': [
    'f() { ls; }',
    'PATH=/x',
    'export PATH=/x',
    'alias ls=rm',
    'exec ls',
    'set -e',
    'echo "$(set +o)"',
    'unset HOME',
    'read PATH',
    'printf -v PATH x',
    `printf '%d' "$x"`,
    'for PATH in a; do ls; done',
    'command typeset -f x',
    'mapfile -t path',
    'command exit',
  ],
};

for (const [refusal, lines] of Object.entries(cases)) {
  for (const line of lines) {
    // An accepted line yields null, which becomes the key "accepted". JSON.stringify keeps control
    // characters readable in the title.
    test(`${JSON.stringify(line.slice(0, 60))} is ${refusal}`, () =>
      assert.equal(checkAgentCommandLine(line) ?? 'accepted', refusal));
  }
}
