/*
 * Checks when a remembered answer spares the user a second question. Each case runs a tool once to
 * get a real question, records an approval under that question's identity, runs the tool again and
 * counts the questions.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { RiskLevel } from '../../../shared/risk-verdict.ts';
import { approvalMemoryIdentity } from '../../permissions/answers/approval-memory-identity.ts';
import { recordUserApproval } from '../../permissions/answers/approval-memory.ts';
import { folderIdentityOf } from '../../permissions/folder-identity.ts';
import { startExecutor, tool } from '../executor.fixture.ts';

for (const [name, now, input, isAsked] of [
  ['the same call again', 'medium', { text: 'x' }, false],
  ['a call that got riskier', 'high', { text: 'x' }, true],
  ['other arguments, with nobody to review them', 'medium', { text: 'y' }, true],
] as const) {
  test(`an answer that the user wanted remembered, for ${name}: ${isAsked ? 'asks' : 'runs'}`, async () => {
    const note = tool({
      name: 'note',
      category: 'write',
      approvalMemoryScope: () => ({ kind: 'command' }),
      // One key for every input lets text 'y' find the answer given for 'x', so the third case
      // depends on the comparison of arguments.
      approvalCacheKey: () => 'note',
    });
    const level: RiskLevel = now;
    // Both runs get the same level; the escalation lies between 'high' here and the 'medium'
    // recorded below.
    using host = startExecutor([note], { classifyRisk: () => ({ level, reason: '' }) });
    const sessionId = randomUUID();
    const options = { sessionId };
    await host.run('note', { text: 'x' }, options); // the card that is answered
    const { approvalCacheKey, approvalMemory } = host.questions[0]!;
    await recordUserApproval(
      {
        toolName: 'note',
        args: { text: 'x' },
        source: 'builtin',
        trustOrigin: 'user-keyboard',
        identity: approvalMemoryIdentity(approvalCacheKey, approvalMemory),
      },
      {
        scope: 'session',
        sessionId,
        verdictAtApproval: 'medium',
        workingDirectoryIdentity: folderIdentityOf(host.project)!,
      },
    );
    await host.run('note', input, options);
    // The first run accounts for one question, so 2 means that the second run asked again.
    assert.equal(host.questions.length, isAsked ? 2 : 1);
  });
}
