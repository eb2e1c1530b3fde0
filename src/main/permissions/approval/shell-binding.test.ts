import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalRequest } from '../contracts.ts';
import { approvalMatchesShellBinding, noteApprovedShellBinding, type ShellBinding } from './shell-binding.ts';

const plan = { executionRequest: 'host' };
const binding: ShellBinding = {
  planIdentity: 'p',
  plan,
  toolName: 'bash',
  toolUseId: 't',
  command: 'npm publish',
  executionCwd: '/w',
  resolvedCwd: '/w',
  timeoutSeconds: 120,
  executionMode: 'host',
  justification: 'It needs the keyring.',
  runInBackground: false,
  allowedDirectories: ['/w', '/x'],
};
const args = { command: 'npm publish', executionMode: 'host', justification: 'It needs the keyring.' };

for (const [name, request, run, choice, matches] of [
  ['the command that was shown', {}, {}, 'allow-once', true],
  ['a denied one', {}, {}, 'deny-once', false],
  ['another command', { args: { ...args, command: 'npm test' } }, {}, 'allow-once', false],
  ["a plugin's command", { source: 'plugin' }, {}, 'allow-once', false],
  ['one that goes on in the background', {}, { runInBackground: true }, 'allow-once', false],
  ['folders in another order', {}, { allowedDirectories: ['/x', '/w'] }, 'allow-once', false],
  ['a plan that only looks the same', {}, { plan: { ...plan } }, 'allow-once', false],
] as [string, Partial<ApprovalRequest>, Partial<ShellBinding>, 'allow-once' | 'deny-once', boolean][]) {
  test(`an answer vouches for ${name}: ${matches}`, () => {
    const shown = { category: 'tool', toolName: 'bash', toolCategory: 'shell', args, ...request } as ApprovalRequest;
    const decision = { requestId: 'r', choice };
    noteApprovedShellBinding({ ...shown, hostShellExecutionPermitBinding: binding }, decision);
    assert.equal(approvalMatchesShellBinding(decision, { ...binding, ...run }), matches);
  });
}
