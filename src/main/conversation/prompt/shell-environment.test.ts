/*
 * Checks which messages the shell section of the prompt is made of, and in which order, for a
 * table of plans. Each rendered line is traced back to the key of its English message, so the
 * expectations are short keys and a new wording does not break them. The two tag lines are cut off
 * before the comparison, and the pipeline note is added to the expectation of every row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import en from '../../../i18n/messages/en/shellExecution.ts';
import { shellExecutionEnvironment, type ShellPlan } from './shell-environment.ts';

const plain: ShellPlan = {
  mode: 'plain',
  fallbackReason: 'none',
  requiresExplicitUserApproval: false,
  platform: 'linux',
  substrate: 'none',
  capability: {},
};
/**
 * The substrate stays 'none' here; the rows that use this plan set their own, because only 'mxc'
 * adds a line.
 */
const sandboxed: ShellPlan = {
  ...plain,
  mode: 'asrt',
  capability: { confines: { filesystem: true, process: true, network: false } },
};
const host = ['location', 'hostHome', 'hostAuthentication', 'currentUser', 'confinementUnspecified', 'defaultRoute'];
const sandbox = ['location', 'temporaryHome', 'isolatedAuthentication', 'currentUser', 'confinement', 'defaultRoute'];

/** The message that a line was made from. */
const keyOf = (line: string) =>
  Object.entries(en)
    .find(([, text]) => line.startsWith(text.split('{')[0]!))?.[0]
    .replace('shellExecution.', '');

// The inner rows change only the reason and the approval flag of the plain plan. Their third value
// is the line expected in front of the host's usual ones, or nothing when the reason calls for no
// remark.
for (const [name, plan, canRequestHost, expected] of [
  ['the host itself', plain, true, [...host, 'hostRequest']],
  ['a sandbox', { ...sandboxed, substrate: 'asrt' }, true, [...sandbox, 'hostRequest']],
  [
    'a container',
    { ...sandboxed, substrate: 'mxc' },
    false,
    [...sandbox, 'mxcBashUnavailable', 'noInteractiveApproval'],
  ],
  [
    'no place at all',
    { ...plain, mode: 'blocked', fallbackReason: 'requested-sandbox-unavailable' },
    true,
    ['blocked', 'confinementUnspecified', 'defaultRoute', 'hostRequest'],
  ],
  ...(
    [
      ['requested-sandbox-unavailable', false, ['sandboxUnavailable']],
      ['requested-sandbox-unavailable', true, ['sandboxUnavailableAsk']],
      ['disabled-by-setting', true, ['boundaryUnverifiedAsk']],
      ['disabled-by-setting', false, []],
      ['windows-partial-shell-acl-unsafe', true, []],
    ] as const
  ).map(([fallbackReason, requiresExplicitUserApproval, first]) => [
    `${fallbackReason}, asking ${requiresExplicitUserApproval}`,
    { ...plain, fallbackReason, requiresExplicitUserApproval },
    true,
    [...first, ...host, 'hostRequest'],
  ]),
] as [string, ShellPlan, boolean, string[]][]) {
  test(`the agent is told where its commands run: ${name}`, () => {
    const lines = shellExecutionEnvironment({ plan, canRequestHost }).split('\n');
    // The comparison counts on one line per message: a line break inside a message would add an
    // entry and fail the row.
    assert.deepEqual(lines.slice(1, -1).map(keyOf), [...expected, 'pipelineStatus']);
  });
}
