/*
 * Runs whole calls through the executor to check that an allowed call does not open every address.
 * The first table drives a tool that asks for two destinations in turn and ends with either its
 * own output or the guard's message. The browser tests visit a site through a stubbed approval
 * gate that records each question, so both the outcome and the number of questions can be checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ApprovalDecision, ApprovalRequest } from '../../permissions/contracts.ts';
import type { ToolExecutionContext } from '../contracts.ts';
import { startExecutor, tool } from '../executor.fixture.ts';
import type { NetworkRulesAnswer } from '../ports.ts';

/**
 * Repeats the guard's message word for word, because the results are compared whole: a change to
 * the text in network-guard.ts has to be made here too.
 */
const REFUSED = 'Network destination requires a new permission decision';

for (const [name, mode, rules, second, expected] of [
  ['stays on the site that the user allowed', 'strict', 'ask', 'https://a.b/next', 'arrived'],
  ['leaves it', 'strict', 'ask', 'https://c.d/', REFUSED],
  ['leaves it for one that a rule allows', 'strict', 'allow', 'https://c.d/', 'arrived'],
  ['goes on, where only the mode allowed the call', 'allow', 'ask', 'https://a.b/next', REFUSED],
] as const) {
  test(`a request that ${name}: ${expected}`, async () => {
    const fetching = tool({
      name: 'web_fetch',
      category: 'network',
      execute: async (input, { authorizeNetworkTarget }: ToolExecutionContext) => {
        await authorizeNetworkTarget!(new URL(input['url'] as string));
        await authorizeNetworkTarget!(new URL(second));
        return { output: 'arrived', isError: false };
      },
    });
    using host = startExecutor([fetching], { answer: 'allow-once' });
    host.manager.setMode(mode);
    const answer: NetworkRulesAnswer = { decision: rules };
    // Both addresses get the same answer. Under 'ask' the first still passes, being the call's own
    // address, so the result hangs on the second.
    Object.assign(host.manager, { checkNetworkRules: () => answer });
    assert.equal((await host.run('web_fetch', { url: 'https://a.b/' })).content, expected);
  });
}

const visit = tool({
  name: 'browser_read_text',
  execute: async (input, { authorizeBrowserSite }: ToolExecutionContext) => {
    await authorizeBrowserSite!(input['url'] as string);
    return { output: 'opened', isError: false };
  },
});

function startBrowser(rules: NetworkRulesAnswer, answerOf: (request: ApprovalRequest) => Partial<ApprovalDecision>) {
  const questions: ApprovalRequest[] = [];
  const host = startExecutor([visit], {
    approvalGate: {
      async requestAndWait(request) {
        questions.push(request);
        // The refusal comes first in the object, so an answer without a choice of its own counts
        // as a no.
        return { requestId: request.id, choice: 'deny-once', ...answerOf(request) };
      },
      consumeBrowserSiteChoice: ({ browserSiteChoice }, _sessionId, url) =>
        URL.canParse(url) ? browserSiteChoice : undefined,
    },
  });
  Object.assign(host.manager, { checkNetworkRules: () => rules });
  return { host, questions };
}

test('the agent opens a site once the user agreed to it, and the next page without a question', async () => {
  const { host: browser, questions } = startBrowser({ decision: 'allow' }, () => ({
    choice: 'allow-once',
    browserSiteChoice: 'this-site',
  }));
  // A using declaration can't destructure, hence the second name for the host.
  using host = browser;
  assert.equal((await host.run('browser_read_text', { url: 'https://a.b/' })).content, 'opened');
  assert.deepEqual(questions[0]?.browserSite, { url: 'https://a.b/', site: 'a.b' });
  assert.equal((await host.run('browser_read_text', { url: 'https://a.b/next' })).content, 'opened');
  // Both visits share one host; a second question would mean that the choice for the site had not
  // been kept.
  assert.equal(questions.length, 1);
});

// Each row expects a text of its own, which shows at which stage the opening was stopped and not
// merely that it was.
for (const [name, rules, answer, context, text] of [
  ['a rule forbids it', { decision: 'deny' }, {}, {}, 'Browser destination denied'],
  ['a rule asks and the user says no', { decision: 'ask' }, {}, {}, 'Browser navigation denied'],
  ['the user does not want the site', { decision: 'allow' }, {}, {}, 'Browser site opening denied'],
  [
    'nobody can be asked',
    { decision: 'allow' },
    {},
    { headless: true },
    'Nobody can approve this request; do not retry.',
  ],
] as const) {
  test(`the agent opens no page when ${name}`, async () => {
    const { host: browser } = startBrowser(rules, () => answer);
    using host = browser;
    const permissionContext = { trustOrigin: 'user-keyboard', ...context } as const;
    const result = await host.run('browser_read_text', { url: 'https://a.b/' }, { permissionContext });
    assert.equal(result.content, text);
  });
}
