/*
 * Runs shell tools through the executor with a stubbed shell machinery, to pin down when a command
 * is refused, asked about, or run a second time outside the sandbox. The stubs hand out fixed
 * strings as grant and permit, so a test can see which of them reached the tool. Each test
 * overrides just the stubs its case depends on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ShellPathViolation } from '../shell-analysis/contracts.ts';
import type { ToolExecutionContext, ToolInput } from './contracts.ts';
import { startExecutor, tool } from './executor.fixture.ts';
import { createShellCalls, type ShellMachinery } from './shell-calls.ts';

/**
 * The defaults let a command through: no path violation, no unresolved kind, and validation that
 * allows. A test's change is spread last and replaces single functions.
 */
const machinery = (change: Partial<ShellMachinery> = {}): ShellMachinery => ({
  // Without a string command the answer is undefined, which is what the "names no command" row
  // relies on.
  parseInput: (input) =>
    typeof input['command'] === 'string'
      ? {
          command: input['command'],
          timeoutSeconds: 120,
          executionMode: input['executionMode'] === 'host' ? 'host' : 'default',
          runInBackground: false,
        }
      : undefined,
  // The requested mode decides everything here: 'host' gives an unsandboxed plan that needs
  // explicit approval, any other request a sandboxed one.
  planFor: (executionRequest) => ({
    identity: executionRequest,
    mode: executionRequest === 'host' ? 'plain' : 'asrt',
    sandboxed: executionRequest !== 'host',
    executionRequest,
    requiresExplicitUserApproval: executionRequest === 'host',
    capability: { kind: 'asrt', confidence: 'high' },
  }),
  planCacheKey: ({ identity }) => identity,
  shownPlan: ({ identity }) => ({ identity }),
  buildRoute: ({ legacyPlan }) => ({
    plan: { decision: legacyPlan.executionRequest === 'host' ? 'approval-required' : 'selected' },
    audit: {},
  }),
  issueGrant: () => 'grant',
  bind: ({ rawInput }) => rawInput,
  // Follows the approval decision, so a run without one gets no permit.
  issuePermit: ({ approvalDecision }) => (approvalDecision ? 'permit' : undefined),
  checkPaths: () => null,
  unresolvedKind: () => undefined,
  validate: () => ({ decision: 'allow' }),
  ...change,
});

const boundary: ShellPathViolation = { kind: 'sandbox-boundary', reason: 'outside', path: '/etc', candidate: '/etc' };

// The patterns check the wording that the model reads: the reason, what caused the refusal, and
// whether trying again makes sense.
for (const [name, change, input, text] of [
  ['names no command', {}, {}, /^The input of bash is invalid: it names no command/],
  [
    'matches what is never run',
    { validate: () => ({ decision: 'deny', reason: 'no sudo', patternId: 'sudo', operand: 'sudo' }) },
    { command: 'sudo x' },
    /^no sudo Refused because of "sudo": no sudo\. Do not retry it.*simpler form/,
  ],
  [
    'touches a closed folder',
    { checkPaths: () => boundary },
    { command: 'rm /etc' },
    /^outside Refused because of "\/etc".*only after the user grants access\. Allowed folders: \/.*Only writes/,
  ],
] as const) {
  test(`a command that ${name} is refused before anybody is asked`, async () => {
    const bash = tool({ name: 'bash', category: 'shell' });
    using host = startExecutor([bash], {
      shellCalls: createShellCalls(machinery(change as Partial<ShellMachinery>)),
      answer: 'allow-once',
    });
    assert.match((await host.run('bash', input as ToolInput)).content, text);
    // The host would answer 'allow-once', so an empty list shows that the refusal came before the
    // question and not from it.
    assert.equal(host.questions.length, 0);
  });
}

test('without a shell, its tools run nothing', async () => {
  using host = startExecutor([tool({ name: 'bash', category: 'shell' })]);
  assert.equal((await host.run('bash', { command: 'ls' })).content, 'This host cannot run shell commands.');
});

for (const choice of ['allow-once', 'deny-once'] as const) {
  test(`a command that the sandbox stopped may run without it: "${choice}"`, async () => {
    const runs: [ToolInput, unknown, unknown][] = [];
    const bash = tool({
      name: 'bash',
      category: 'shell',
      // Records what the tool was given, then fails in the sandbox and succeeds on the host. The
      // metadata of the failure carries '/work', which the blockedFolder stub reads to make the
      // executor offer the second run.
      execute: async (input, { executionRouteGrant, hostShellExecutionPermit }: ToolExecutionContext) => {
        runs.push([input, executionRouteGrant, hostShellExecutionPermit]);
        const isHost = input['executionMode'] === 'host';
        return { output: isHost ? 'written' : 'half written', isError: !isHost, metadata: { blocked: '/work' } };
      },
    });
    using host = startExecutor([bash], {
      shellCalls: createShellCalls(machinery({ blockedFolder: (metadata) => metadata?.['blocked'] as string })),
      // The sandboxed run is allowed in both cases; the tested choice applies just to the question
      // about the host run.
      answer: ({ id, args }) => ({ requestId: id, choice: args['executionMode'] === 'host' ? choice : 'allow-once' }),
    });
    const result = await host.run('bash', { command: 'make' });
    assert.deepEqual(runs[0], [{ command: 'make' }, 'grant', 'permit']);
    assert.match(host.questions.at(-1)?.approvalPurpose ?? '', /sandbox blocked this command/);
    if (choice === 'allow-once') {
      // The second run replaces the output of the first, has the blocked folder as its cwd, and
      // carries a permit of its own.
      assert.deepEqual([result.content, runs[1]?.[0]['cwd'], runs[1]?.[2]], ['written', '/work', 'permit']);
    } else {
      // After a refusal the model still gets the output of the first run, with the refusal added
      // below. The s flag lets the dot cross line breaks.
      assert.match(result.content, /^half written\n\n.*The user refused it/s);
      assert.equal(runs.length, 1);
    }
  });
}

test('a command outside the sandbox that nobody allowed does not run', async () => {
  const bash = tool({ name: 'bash', category: 'shell' });
  using host = startExecutor([bash], { shellCalls: createShellCalls(machinery()) });
  // Replaces the permission check with a result worked out for a tool of kind 'read', so the host
  // command gets past the check without the user having been asked. The first four arguments are
  // skipped, as just the context is needed. The expected text shows that passing the check does
  // not replace an approval.
  host.manager.checkDetailed = (...call) => {
    const [, , , , context] = call;
    return host.manager.pipelineResult(
      { tool: { name: 'bash', kind: 'read', source: 'builtin' }, mode: 'default', headless: false, rules: {} },
      context,
    );
  };
  const result = await host.run('bash', { command: 'make', executionMode: 'host' });
  assert.equal(result.content, 'Host shell approval receipt is unavailable');
});
