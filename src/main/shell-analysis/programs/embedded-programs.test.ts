/*
 * Runs findEmbeddedPrograms over tables of argument lists, one test per row, first as bash and
 * then as PowerShell. Each result is flattened to a string of dialect, word index and text, so a
 * row pins all three at once, and an empty string means that nothing was found. The last test
 * covers the argument check and the decoding of encoded PowerShell programs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findEmbeddedPrograms, type ProgramArgument } from './embedded-programs.ts';
import { checkPowerShellArguments, collectPowerShellInvocationValues } from '../powershell/invocation.ts';

const show = (argv: readonly ProgramArgument[], dialect: 'bash' | 'powershell', stdin?: string) =>
  findEmbeddedPrograms(argv, dialect, [], stdin)
    .map(({ text, dialect: found, index }) => `${found} ${index}: ${text}`)
    .join('; ');

for (const [argv, expected, stdin] of [
  [['bash', '-c', 'P'], 'bash 2: P'],
  [['bash', '-cx', 'P'], 'bash 2: P'],
  [['sh', '-c', '-x', 'P', 'a'], 'posix 3: P'],
  [['bash', '-c', '--', 'P'], 'bash 3: P'],
  [['bash', '-c', '-o', 'errexit', 'P'], 'bash 4: P'],
  [['bash', '--rcfile', 'f', '+x', '-ec', 'P'], 'bash 5: P'],
  [['bash', 'script', '-c', 'P'], ''],
  [['bash'], 'bash 1: I', 'I'],
  [['bash', '-s', 'a'], 'bash 3: I', 'I'],
  [['bash', 'a'], '', 'I'],
  [['eval', '--', 'echo', 'hi'], 'bash 2: echo hi'],
  [['eval', undefined], ''],
  [['exec', 'nice', 'bash', '-c', 'P'], 'bash 4: P'],
  [['exec', 'nice', 'ls'], ''],
  [['sed', '1e date', 'f'], 'posix 1: date'],
  [['sqlite3', 'a', '.shell date'], 'posix 2: date'],
  [['pwsh', '-c', 'Get-Item', 'x'], 'powershell 2: Get-Item x'],
  [['pwsh', '-File', 'x', '-c', 'y'], ''],
  [['cmd', '/c', 'dir'], 'powershell 2: dir'],
  [['ls'], ''],
] as [ProgramArgument[], string, string?][]) {
  test(`programs in ${JSON.stringify(argv)}`, () => assert.equal(show(argv, 'bash', stdin), expected));
}

// Arrays and objects stand for PowerShell words that are more than text. In the last row the index
// is that of the parameter word itself, because its first value is attached.
for (const [argv, expected] of [
  [['iex', 'ls'], 'powershell 1: ls'],
  [['&', { kind: 'expression', argv: ['iex', 'ls'] }], ''],
  [['&', '[scriptblock]::Create', { kind: 'parenthesized', values: ['ls'] }], 'powershell 2: ls'],
  [['Invoke-Command', '-ScriptBlock', { kind: 'scriptblock', text: 'ls' }], 'powershell 2: ls'],
  [['%', '-MemberName', 'InvokeScript', '-ArgumentList', 'ls'], 'powershell 4: ls'],
  [['Start-Process', 'bash', '-ArgumentList', ['-c', 'ls']], 'bash 3: ls'],
  [['Start-Process', '-FilePath', "a 'b", '-ArgumentList:x', 'y'], "powershell 3: & 'a ''b' x y"],
] as [ProgramArgument[], string][]) {
  test(`PowerShell programs in ${JSON.stringify(argv)}`, () => assert.equal(show(argv, 'powershell'), expected));
}

test('encoded programs are refused, and can be read by whoever decides', () => {
  assert.equal(checkPowerShellArguments(['pwsh', '\u2013enc', 'x']), 'encoded PowerShell argument exclusion');
  assert.equal(checkPowerShellArguments(['pwsh', '-c', '$x']), 'unproven PowerShell argument characters');
  assert.equal(checkPowerShellArguments(['grep', '-e', '$x', 'pwsh']), null);
  // PowerShell expects an encoded command as base64 over UTF-16LE, so another text encoding would
  // not decode to the expected line.
  const encoded = Buffer.from('Remove-Item x', 'utf16le').toString('base64');
  const line = `nice pwsh -NoProfile -ep Bypass -enc ${encoded}; pwsh -Command -enc y`;
  assert.deepEqual(collectPowerShellInvocationValues(line, 'bash'), ['Remove-Item x']);
});
