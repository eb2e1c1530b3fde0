/*
 * Runs tellStartFailure once for each kind of failure and checks whether a window is shown and
 * what its detail says. A fake showError collects the texts in place of a real window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CodedError } from '../../shared/coded-error.ts';
import { tellStartFailure } from './start-failure.ts';

/**
 * Has the shape of a Node system error. Without a path, as for the full disk, the message falls
 * back to the home folder.
 */
const systemError = (code: string, path?: string) => Object.assign(new Error(`${code}: no`), { code, path });

for (const [name, error, detail] of [
  ['a home that another host holds', new CodedError('host-already-running'), /without windows.*QOR_HOME/],
  ['a full disk', systemError('ENOSPC'), /disk .* full.*Free some space/],
  ['a full disk, told by the database', Object.assign(new Error('full'), { errcode: 13 }), /disk .* full/],
  ['a home that cannot be written', systemError('EROFS', '/home/me/.qor/x'), /cannot write to \/home\/me\/\.qor\/x/],
  ['a file in place of the home', systemError('EEXIST', '/home/me/.qor'), /\/home\/me\/\.qor should be a folder/],
  ['what it has words for', new CodedError('home', 'Move /a out of /b and restart Qor.'), /^Move \/a out/],
  ['anything else', new TypeError('x is not a function'), /x is not a function/],
  ['a missing display', new CodedError('no-display', 'There is no display.'), undefined],
] as const) {
  test(`a start that fails because of ${name} says ${detail ? 'so in a window' : 'it in the log alone'}`, async () => {
    const shown: string[][] = [];
    const showError = async (...texts: string[]) => void shown.push(texts);
    await tellStartFailure(error, { language: 'en', showError });
    // A row without a detail expects no window at all.
    assert.equal(shown.length, detail ? 1 : 0);
    // Index 1 is the detail; the title at index 0 is not compared.
    if (detail) assert.match(shown[0]![1]!, detail);
  });
}
