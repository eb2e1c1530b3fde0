/*
 * Feeds printed output to parseHookDecision and compares the whole answer, one test for each row
 * of the table. The rows cover silence, the older form with `action`, the form with `decision`,
 * and the answers specific to an event. An expected undefined means that the output cannot be
 * understood, which is not the same as allowing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type HookDecision, parseHookDecision } from './hook-decision.ts';
import type { HookEventType } from './hook-events.ts';

const json = JSON.stringify;
const fenced = (text: string) => `\`\`\`json\n${text}\n\`\`\``;
const specific = (hookSpecificOutput: object) => json({ hookSpecificOutput });
/**
 * Carries no reason, so the default one shows. It is used for its own event and for a different
 * one, where it must not count.
 */
const denied = { hookEventName: 'PreToolUse', permissionDecision: 'deny' };

/**
 * The comparison is strict: an answer without `block` must lack the key altogether. Two rows
 * differ only in form: after a log line an `action` is still read, while a `decision` is not, as
 * it must stand alone or in a fence.
 */
const cases: [name: string, type: HookEventType | undefined, output: string, expected: HookDecision | undefined][] = [
  ['nothing, of a known event', 'pre', ' \n', { action: 'allow', reason: 'hook completed' }],
  ['nothing, of no event', undefined, '', undefined],
  [
    'an action after a log line',
    'pre',
    `checked\n${json({ action: 'deny', reason: 'x' })}`,
    { action: 'deny', reason: 'x' },
  ],
  [
    'a long reason',
    'pre',
    json({ action: 'deny', reason: 'x'.repeat(300) }),
    { action: 'deny', reason: 'x'.repeat(280) },
  ],
  [
    'an action with changes that nobody makes',
    'pre',
    json({ action: 'allow', reason: '', updatedInput: {} }),
    undefined,
  ],
  ['a decision after a log line', 'pre', `checked\n${json({ decision: 'block' })}`, undefined],
  [
    'a decision in a fence',
    'pre',
    fenced(json({ decision: 'block', reason: 'no' })),
    { action: 'deny', reason: 'no', block: true },
  ],
  ['a stop', 'pre', json({ continue: false }), { action: 'deny', reason: 'hook completed' }],
  [
    'a block without a reason',
    'post',
    json({ decision: 'block' }),
    { action: 'deny', reason: 'hook blocked', block: true },
  ],
  [
    'a block that also stops',
    'pre',
    json({ decision: 'block', continue: false, stopReason: 'over' }),
    { action: 'deny', reason: 'hook blocked' },
  ],
  ['a refused tool', 'pre', specific(denied), { action: 'deny', reason: 'hook denied tool use' }],
  ['the answer to another event', 'perm', specific(denied), undefined],
  [
    'a refused permission',
    'perm',
    specific({ hookEventName: 'PermissionRequest', decision: { behavior: 'deny', message: 'ask me' } }),
    { action: 'deny', reason: 'ask me' },
  ],
  ['an answer from one who watches', 'post', specific({ hookEventName: 'PostToolUse' }), undefined],
  ['an unknown key', 'pre', json({ decision: 'allow', suppressOutput: true }), undefined],
  ['no object', 'pre', '[1]', undefined],
];

for (const [name, type, output, expected] of cases) {
  // Parsing happens inside the test, so an exception fails that row alone.
  test(`output of a hook: ${name}`, () => assert.deepEqual(parseHookDecision(output, type), expected));
}
