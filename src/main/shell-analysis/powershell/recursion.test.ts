/*
 * Checks which commands count as walking a whole folder, and how archivers are sorted. Each
 * command line is split at spaces into a name and words, and a small stand-alone reader makes
 * elements of the words, so the real parser is not involved. The recursion table expects a plain
 * yes or no, while the archive table has a middle answer for words that leave the matter open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { classifyArchiveTraversal } from './archive-traversal.ts';
import type { PowerShellElement } from './elements.ts';
import { isDefinitePowerShellRecursion } from './recursion.ts';

/** "-Name:value" is a parameter, "$x" is not known, everything else is a word. */
const elements = (text: string): PowerShellElement[] =>
  text.split(' ').map((word) => {
    // A leading `$` makes the value unknown, also behind a colon: `-Recurse:$x` gets a dynamic
    // argument.
    const value = (given: string) =>
      given.startsWith('$') ? ({ kind: 'dynamic' } as const) : ({ kind: 'literal', value: given } as const);
    // Letters must follow the single dash, so `--create` and `--%` remain plain words, while
    // `-czf` becomes a parameter named `czf`.
    const [, name, argument] = /^-([A-Za-z]+)(?::(.+))?$/.exec(word) ?? [];
    if (name === undefined) return value(word);
    // Without a colon the `argument` key is left out altogether, which tells `-Recurse` from
    // `-Recurse:false`.
    return { kind: 'parameter', name, ...(argument !== undefined && { argument: value(argument) }) };
  });

test('commands that surely walk a whole folder', () => {
  // A switch with an unknown value counts as on, and so does a depth of 0. For native tools the
  // neighbours matter: `/MIR` recurses but `/mirror` does not, and a switch behind `--%` is not
  // seen.
  for (const [command, recurses] of [
    ['Get-ChildItem -Recurse', true],
    ['Get-ChildItem -s', true],
    ['Get-ChildItem -Recurse:false', false],
    ['Get-ChildItem -Recurse:$x', true],
    ['Get-ChildItem -d 0', true],
    ['Get-ChildItem src', false],
    ['Remove-Item a -r', true],
    ['Get-Content -r', false],
    ['robocopy a b /MIR', true],
    ['C:\\Windows\\System32\\robocopy.exe a b /e', true],
    ['robocopy a b /mirror', false],
    ['robocopy a b --% /e', false],
    ['xcopy a b /y/s', true],
    ['xcopy a b /exclude:a/s', false],
    ['xcopy a b /t', true],
    ['findstr -s x', true],
    ['findstr /S x', true],
    ['findstr /c:x/s', false],
    ['tar -czf a.tgz src', true],
    ['tar czf a.tgz src', true],
    ['tar fcz a.tgz src', true],
    ['7z a x.7z src/', true],
  ] as const) {
    // The name goes in as written, with its path and `.exe`, because cutting these off is part of
    // what is tested.
    const [name = '', ...words] = command.split(' ');
    assert.equal(isDefinitePowerShellRecursion(name, elements(words.join(' '))), recurses, command);
  }
});

test('archivers: certain, harmless, or not to be told', () => {
  // `undefined` means that the command is no archiver, which differs from `none`, an archiver that
  // packs no folder. The abbreviation `--cre` is long enough to be certain, `--co` is not.
  for (const [command, expected] of [
    ['tar --create -f a', 'definite'],
    ['tar --cre -f a', 'definite'],
    ['tar --extract -f a', 'none'],
    ['tar --co a', 'undecidable'],
    ['tar -f c.tar -x', 'none'],
    ['tar $x', 'undecidable'],
    ['compress-archive -Path src/ a.zip', 'definite'],
    ['compress-archive src\\* a.zip', 'definite'],
    ['compress-archive -LiteralPath a* x.zip', 'undecidable'],
    ['compress-archive a/,b/ x.zip', 'undecidable'],
    ['zip -r a.zip src', 'definite'],
    ['unzip a.zip', 'none'],
    ['expand-archive a.zip', 'none'],
    ['cat a', undefined],
  ] as const) {
    const [name = '', ...words] = command.split(' ');
    assert.equal(classifyArchiveTraversal(name, elements(words.join(' '))), expected, command);
  }
});
