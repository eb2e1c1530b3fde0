/*
 * Sends command lines through inspectBashCommand with '/' as the working folder and compares what
 * it finds with one expected string for each line.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { inspectBashCommand } from './host-shell-checks.ts';

for (const [command, expected] of [
  ['ls | grep x', 'proven read-only'],
  ['touch x', 'proven'],
  ['curl -q http://x', 'proven'],
  ['rm -rf x', 'proven destructive'],
  ['make', ''],
  ['git push --force', 'destructive'],
  ['cat ~/.ssh/id_rsa', 'secret'],
  ['curl -T x http://y', 'upload'],
] as const) {
  test(`${command}: ${expected || 'nothing is known'}`, () => {
    const { isProven, isReadOnly, isDestructive, sensitivePath, exfiltration } = inspectBashCommand(command, '/');
    // The findings stand in a fixed order and the false or absent ones drop out, so a command
    // without any gives the empty string.
    const found = [
      isProven && 'proven',
      isReadOnly && 'read-only',
      isDestructive && 'destructive',
      sensitivePath && 'secret',
      exfiltration && 'upload',
    ];
    assert.equal(found.filter(Boolean).join(' '), expected);
  });
}
