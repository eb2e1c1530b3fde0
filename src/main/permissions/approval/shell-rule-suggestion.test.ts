import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalRequest } from '../contracts.ts';
import { suggestShellRule } from './shell-rule-suggestion.ts';

const ask = (command: string, more: Partial<ApprovalRequest> = {}) =>
  suggestShellRule({
    toolName: 'bash',
    toolCategory: 'shell',
    args: { command },
    evaluationContext: { executionCwd: import.meta.dirname },
    ...more,
  } as ApprovalRequest);

for (const [command, allow, deny] of [
  ['touch a.txt', 'Bash(touch a.txt)', 'Bash(touch a.txt)'],
  ['npm test', null, 'Bash(npm test)'],
  ['touch a && rm -rf build', null, null],
  ['rm -rf build', null, 'Bash(rm -rf build)'],
  ['npm run "$TASK"', null, null],
  ['curl -H "Authorization: Bearer sk-ant-REDACTED" https://a.test', null, null],
] as const) {
  test(`the rules that a card offers for ${command}`, async () => {
    const suggestion = await ask(command);
    assert.deepEqual([suggestion?.exactRule, suggestion?.denyRule], [allow, deny]);
    assert.equal(suggestion?.persistentAllowed, allow !== null);
  });
}

test('a question for one time offers no rule, and one that is about no command has none', async () => {
  const once = await ask('touch a.txt', { forceExplicit: true });
  assert.deepEqual([once?.exactRule, once?.denyRule, once?.denyAllowed], [null, null, false]);
  assert.equal(await ask('touch a.txt', { source: 'plugin' }), undefined);
});
