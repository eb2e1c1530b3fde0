/*
 * Checks by tables which argument lists `resolveVerifiedArgv` proves and what kind of proof it
 * gives. Every row is a command line with an expected answer; the line is split at blanks,
 * resolved, and the proof is reduced to one short text for comparison. The first table runs as
 * Bash and the second as PowerShell, where the same word can be judged differently.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveVerifiedArgv } from './verified-argv.ts';

/**
 * Data is tested before change of state, so printing commands show as `data`. A literal evaluation
 * shows the positions of the words it would run.
 */
function prove(argv: readonly (string | undefined)[], dialect = 'bash') {
  const proof = resolveVerifiedArgv(argv, dialect);
  if (proof.kind === 'unproven') return 'unproven';
  if (proof.kind === 'literal-evaluation') return `evaluates ${proof.payloadIndexes.join()}`;
  return proof.dataOnly ? 'data' : proof.changesState ? 'changes' : 'reads';
}

// A lone `?` becomes undefined, standing for a word known only at run time. Raw words are not
// passed, so nothing in the tables counts as quoted.
for (const [line, expected] of [
  ['ls -la src', 'reads'],
  ['ls --color=auto', 'reads'],
  ['ls ?', 'unproven'],
  ['ls --colour', 'unproven'],
  ['cat -- -x', 'reads'],
  ['head -n -5 a', 'reads'],
  ['head -n', 'unproven'],
  ['grep -i', 'unproven'],
  ['grep -in x a', 'reads'],
  ['grep -ex a', 'reads'],
  ['cut -d , a', 'unproven'],
  ['cut -d, -f1 a', 'reads'],
  ['cp a', 'unproven'],
  ['cp -r a b', 'changes'],
  ['rm a', 'changes'],
  ['curl http://x', 'unproven'],
  ['curl -q http://x', 'changes'],
  ['printf %s%%%5.2f a', 'data'],
  ['printf %n', 'unproven'],
  ['printf 5%', 'unproven'],
  ['printf -v x', 'unproven'],
  ['echo -n -e x -y', 'data'],
  ['echo -x', 'unproven'],
  ['eval ls -l', 'evaluates 1,2'],
  ['eval', 'unproven'],
  ['eval -x', 'unproven'],
  ['cd', 'changes'],
  ['cd -', 'unproven'],
  ['env cd x', 'unproven'],
  ['env A=1 ls', 'unproven'],
  ['env -- cat a', 'reads'],
  ['command -v ls', 'unproven'],
  ['builtin ls', 'unproven'],
  ['builtin pwd', 'reads'],
  ['./ls', 'unproven'],
  ['constructor', 'unproven'],
  ['echo pwsh -enc x', 'unproven'],
] as const) {
  test(`${line}: ${expected}`, () =>
    assert.equal(prove(line.split(' ').map((word) => (word === '?' ? undefined : word))), expected));
}

// Positions count from the cmdlet at 0, so the named payload of `Invoke-Expression -Command ls` is
// word 2.
for (const [line, expected] of [
  ['Get-ChildItem -Recurse -Depth 2 src', 'reads'],
  ['Get-ChildItem -Depth x', 'unproven'],
  ['Get-ChildItem -Rec', 'unproven'],
  ['Set-Content -Path a', 'unproven'],
  ['Set-Content -Path a -Value:b', 'changes'],
  ['Set-Content a b -Force:$false', 'changes'],
  ['Set-Content a b -Force:x', 'unproven'],
  ['New-Item -ItemType File a', 'unproven'],
  ['New-Item -ItemType Directory a', 'changes'],
  ['Invoke-WebRequest http://x', 'reads'],
  ['Invoke-WebRequest http://x -OutFile a', 'changes'],
  ['Invoke-Expression -Command ls', 'evaluates 2'],
  ['Invoke-Expression -ls', 'unproven'],
  ['eval ls', 'unproven'],
] as const) {
  test(`PowerShell ${line}: ${expected}`, () => assert.equal(prove(line.split(' '), 'powershell'), expected));
}
