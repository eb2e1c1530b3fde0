/*
 * Runs the approval gate against fake windows and checks who may answer, what an answer may grant
 * and how a question ends without one. The open helper builds a gate with one page registered for
 * session 's', ask puts a request and returns its promise with the card that arrived, and answer
 * turns that card into a valid response that a test can spoil in one place. Two tables cover the
 * answers that the host takes or refuses and the network questions that are refused before they
 * are shown.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { ApprovalCard, ApprovalResponse } from '../../../shared/approval.ts';
import { bindRemoteControllerToSession } from '../../../shared/remote-controller.ts';
import { type ApprovalDecision, type ApprovalRequest, NO_APPROVER_REASON } from '../contracts.ts';
import { ApprovalGate, type ApprovalGateNeeds } from './approval-gate.ts';
import { type ApprovalSurface, ApprovalSurfaceRegistry } from './approval-surfaces.ts';
import { isExpiredApprovalDecision, isHostRejectedApprovalDecision } from './decision-marks.ts';

/**
 * A window that only records what it is sent.
 */
class Page implements ApprovalSurface {
  readonly id: number;
  destroyed = false;
  readonly heard: [string, unknown][] = [];
  constructor(id: number) {
    this.id = id;
  }
  send(channel: string, payload: unknown): void {
    this.heard.push([channel, payload]);
  }
  get cards(): ApprovalCard[] {
    // Other messages, such as the one that a question is settled, are left out, so the last entry
    // is the newest card.
    return this.heard.flatMap(([channel, card]) => (channel === CHANNELS.approval.request ? [card as never] : []));
  }
}

/**
 * Gives each request its own id, because the gate refuses one that is already being asked.
 */
let asked = 0;
const request = (more: Partial<ApprovalRequest> = {}): ApprovalRequest => ({
  id: `r${++asked}`,
  category: 'tool',
  toolName: 'write_file',
  toolCategory: 'write',
  sessionId: 's',
  args: { path: '/w/a.txt' },
  reason: 'It changes a file.',
  createdAt: 0,
  ...more,
});

/**
 * Anything in needs replaces the defaults, so a test can shorten the wait or make the host
 * headless.
 */
function open(t: TestContext, needs: Partial<ApprovalGateNeeds> = {}) {
  const surfaces = new ApprovalSurfaceRegistry();
  const page = new Page(1);
  surfaces.register('s', page);
  const rows: string[] = [];
  const auditLogger = { log: (row: object) => rows.push((row as { output: string }).output) };
  const gate = new ApprovalGate({ surfaces: surfaces.resolver, auditLogger, ...needs });
  // Ends what a test left open, so that no question outlives its test.
  t.after(() => gate.disposeAll());
  const ask = async (more?: Partial<ApprovalRequest>) => {
    const decision = gate.requestAndWait(request(more));
    // The gate awaits a suggestion before it shows anything. One turn of the event loop lets that
    // pass, and the card has arrived.
    await new Promise(setImmediate);
    // The promise is wrapped in an object on purpose: returned bare from an async function, it
    // would be awaited and ask would hang until the answer.
    return { decision, card: page.cards.at(-1)! };
  };
  return { gate, surfaces, page, rows, ask };
}

/**
 * Repeats nonce and hmac from the card, which the gate demands, and allows once unless told
 * otherwise.
 */
const answer = ({ id, nonce, hmac }: ApprovalCard, more: Partial<ApprovalResponse> = {}): ApprovalResponse => ({
  requestId: id,
  choice: 'allow-once',
  nonce,
  hmac,
  ...more,
});

test('a question is shown where its conversation is, answered there once, and taken away', async (t) => {
  const notified: unknown[] = [];
  const { gate, page, ask, rows } = open(t, { notify: (notification) => notified.push(notification) });
  const { decision, card } = await ask();
  assert.deepEqual(gate.listPending(page), [card]);
  assert.deepEqual(gate.pendingSessionApproval('s'), { toolName: 'write_file', target: '/w/a.txt' });
  assert.match(JSON.stringify(notified), /Write a\.txt file · Conversation s/);

  const other = new Page(2);
  // The proof is right but the window is not, so the answer is dropped and the refusal is logged.
  assert.equal(gate.respond(answer(card), other), undefined);
  assert.match(rows.at(-1)!, /^\[approval:surface-owner-required\] r\d+ .*answeredBy=desk -> response-rejected$/);
  // Changes only the last digit and keeps the length, so the comparison itself is tested. The
  // empty and the longer text in the loop below fail on length.
  const forged = `${card.hmac.slice(0, -1)}${card.hmac.endsWith('0') ? 1 : 0}`;
  for (const hmac of [forged, '', `${card.hmac}0`]) gate.respond(answer(card, { hmac }), page);
  assert.equal(gate.listPending(page).length, 1, 'a forged answer neither grants nor ends anything');

  gate.respond(answer(card), page);
  assert.deepEqual(await decision, { requestId: card.id, choice: 'allow-once' });
  // The question is settled by now, so a second answer finds nothing and can't turn the allowance
  // into a denial.
  assert.equal(gate.respond(answer(card, { choice: 'deny-once' }), page), undefined);
  assert.deepEqual(page.heard.at(-1), [CHANNELS.approval.settled, { requestId: card.id }]);
});

test('without an answer a question ends as a denial, and says why', async (t) => {
  // Five milliseconds of waiting time, so the first question runs out by itself.
  const { gate, ask, surfaces, page } = open(t, { userWaitMs: 5 });
  const late = await (await ask()).decision;
  assert.deepEqual([late.choice, isExpiredApprovalDecision(late)], ['deny-once', true]);

  // No window is registered for this session. The refusal comes without a card and is also marked
  // as expired.
  const nobody = await gate.requestAndWait(request({ sessionId: 'elsewhere' }));
  assert.deepEqual([nobody.rememberPattern, isExpiredApprovalDecision(nobody)], [NO_APPROVER_REASON, true]);

  const patient = open(t);
  // The signal has fired before the question is put, so it is denied without a card ever being
  // sent.
  const fired = await patient.gate.requestAndWait(request({ abortSignal: AbortSignal.abort() }));
  assert.deepEqual([fired.choice, patient.page.cards.length], ['deny-once', 0]);
  const caller = new AbortController();
  const given = await patient.ask({ abortSignal: caller.signal });
  caller.abort();
  assert.equal((await given.decision).choice, 'deny-once');
  const cancelled = await patient.ask();
  // A matching id is not enough: the session must be the one that asked.
  assert.equal(patient.gate.cancelPendingRequest(cancelled.card.id, 'other'), false);
  assert.equal(patient.gate.cancelPendingRequest(cancelled.card.id, 's', 'session-close'), true);
  assert.equal((await cancelled.decision).rememberPattern, 'approval cancelled: session-close');

  const last = await patient.ask();
  patient.gate.disposeAll();
  assert.equal((await last.decision).choice, 'deny-once');
  surfaces.release('s');
  // Only the question that ran out was shown here; the one from the other session never reached
  // this page.
  assert.equal(page.cards.length, 1);
});

test('an open card goes to the window that takes the conversation over, and ends with the last one', async (t) => {
  const { gate, surfaces, page, ask } = open(t);
  const { decision, card } = await ask();
  const next = new Page(2);
  // Between release and registration the conversation has no window. Both happen in the same turn
  // of the event loop, and the open question survives the gap.
  surfaces.releaseOwner(page);
  surfaces.register('s', next);
  await new Promise(setImmediate);
  assert.deepEqual([gate.listPending(page), gate.listPending(next)], [[], [card]]);
  // The same card with the same proof moves over, so it is not signed again.
  assert.deepEqual(next.cards, [card]);
  // Now nobody takes over, and the question ends as if there had been no approver.
  next.destroyed = true;
  surfaces.releaseOwner(next);
  assert.equal((await decision).rememberPattern, NO_APPROVER_REASON);
});

test('a headless host refuses at once and tells who is refused', async (t) => {
  const denied: string[] = [];
  const { gate, page } = open(t, { headless: { onDenied: ({ toolName }) => denied.push(toolName) } });
  // A page is registered for this session all the same: being headless outweighs it.
  assert.equal((await gate.requestAndWait(request())).rememberPattern, NO_APPROVER_REASON);
  assert.deepEqual([gate.isHeadlessExec, denied, page.cards], [true, ['write_file'], []]);
});

const folder: Partial<ApprovalRequest> = {
  kind: 'out-of-allowed-dir',
  outOfAllowedDir: { candidatePath: '/d/x/a.txt', suggestedParent: '/d/x' },
};
/**
 * Offers session and project but not 'always', which the table below uses as the scope that goes
 * too far.
 */
const egressHost = { host: 'a.test', port: 443, network: 'public', scopes: ['session', 'project'] } as const;
const egress: Partial<ApprovalRequest> = {
  kind: 'egress-host',
  egressHost,
  allowedChoices: ['allow-once', 'deny-once'],
  durableApprovalRecordAllowed: false,
};
const site: Partial<ApprovalRequest> = { browserSite: { url: 'https://a.test/x', site: 'a.test' } };
const ownTab: Partial<ApprovalRequest> = { userOwnedSurface: 'browser' };

// Each row holds a name, changes to the request, changes to the answer and whether it is granted.
// The cast lets rows carry values that the types forbid, such as 'allow-all'.
for (const [name, more, response, isGranted] of [
  ['the offered folder', folder, { choice: 'allow-session', rememberPattern: '/d/x' }, true],
  ['the whole disk', folder, { choice: 'allow-always', rememberPattern: '/' }, false],
  ['no folder', folder, { choice: 'allow-always' }, false],
  ['a folder for an ordinary call', {}, { choice: 'allow-always', rememberPattern: '/d' }, false],
  ['a choice that is none', {}, { choice: 'allow-all' }, false],
  ['a lasting answer to a question for one time', { forceExplicit: true }, { choice: 'allow-always' }, false],
  ['an offered network scope', egress, { egressScope: 'project' }, true],
  ['a wider network scope', egress, { egressScope: 'always' }, false],
  ['a site choice', site, { browserSiteChoice: 'any-site' }, true],
  ['a site choice where no site was asked about', {}, { browserSiteChoice: 'any-site' }, false],
  ['a choice for the own tabs', ownTab, { userOwnedSurfaceChoice: 'auto' }, true],
  [
    'the same after a review',
    { ...ownTab, userOwnedSurfaceReviewFallback: true },
    { userOwnedSurfaceChoice: 'auto' },
    false,
  ],
  ['input that nobody asked for', {}, { elicitationContent: { a: 1 } }, false],
] as [string, Partial<ApprovalRequest>, Partial<ApprovalResponse>, boolean][]) {
  test(`an answer with ${name} is ${isGranted ? 'taken' : 'refused by the host'}`, async (t) => {
    const { gate, page, ask } = open(t);
    const { decision, card } = await ask(more);
    gate.respond(answer(card, response), page);
    const given = await decision;
    // The mark tells a refusal by the host from a person's own denial, as both have the choice
    // 'deny-once'.
    assert.equal(isHostRejectedApprovalDecision(given), !isGranted);
    assert.equal(given.choice, isGranted ? (response.choice ?? 'allow-once') : 'deny-once');
  });
}

const tab = 'terminal:0a1b2c3d-1';
// Each row spoils one thing in the otherwise valid network request, and the pattern makes sure
// that it fails for that reason and not for another.
for (const [name, more, message] of [
  ['no scope', { egressHost: { ...egressHost, scopes: [] } }, /needs egressHost with at least one valid scope/],
  ['an unknown network', { egressHost: { ...egressHost, network: 'x' } }, /names its network/],
  ['a lasting local one', { egressHost: { ...egressHost, network: 'local' } }, /never offered a persistent scope/],
  ['a tab without a terminal', { egressHost: { ...egressHost, scopes: ['tab'] } }, /only a terminal tab's/],
  ['a strange tab', { egressHost: { ...egressHost, terminalTabId: 'x' } }, /is not a terminal tab id/],
  ['a foreign tab', { sessionId: 'b', egressHost: { ...egressHost, terminalTabId: tab } }, /binding mismatch/],
  ['a session for a tab', { egressHost: { ...egressHost, terminalTabId: tab } }, /offered This tab, not This session/],
  ['more choices', { allowedChoices: ['allow-once'] }, /offers exactly allow-once and deny-once/],
  ['a record', { durableApprovalRecordAllowed: true }, /never recorded in the user-approval store/],
  ['another kind', { kind: 'tool' }, /only valid on an egress-host request/],
] as [string, Partial<ApprovalRequest>, RegExp][]) {
  test(`a network question with ${name} is never shown`, async (t) => {
    const { gate, surfaces, page } = open(t);
    // The tab belongs to 's'. So the row with session 'b' fails on the binding, while the row that
    // offers a session scope gets past it and fails on the scope.
    surfaces.bindTerminalSession(tab, 's');
    await assert.rejects(gate.requestAndWait(request({ ...egress, ...more })), message);
    // The rejection must come before any card is sent.
    assert.deepEqual(page.cards, []);
  });
}

test('who drives a conversation from outside must still be who they were', async (t) => {
  let isCurrent = true;
  // The quick check and the refreshing one read the same flag, so a test can end the identity
  // between question and answer.
  const guard = { isCurrent: () => isCurrent, refreshCurrent: async () => isCurrent };
  const controller = { kind: 'tailnet-controller', actorId: 'a', pairedShare: {}, pairedShareGuard: guard } as const;
  const remoteControllerAuthority = bindRemoteControllerToSession(controller, 's');
  const { gate, page, ask } = open(t);
  const first = await ask({ remoteControllerAuthority });
  // Throws instead of denying, and the question stays open: the next line answers it with the same
  // card.
  assert.throws(() => gate.respond(answer(first.card), page), { code: 'approval-fresh-identity-required' });
  await gate.resolveFromDesktopRendererWithFreshIdentity(first.card.id, answer(first.card), page);
  assert.equal((await first.decision).choice, 'allow-once');

  const second = await ask({ remoteControllerAuthority });
  isCurrent = false;
  // With the identity gone, the question is hidden although it is still open.
  assert.equal(gate.getRequestSnapshot(second.card.id), undefined);
  // The answer says allow and carries the right proof, yet the lost identity turns it into a
  // denial.
  await gate.resolveWithFreshIdentity(second.card.id, answer(second.card), 'platform-bridge');
  assert.match((await second.decision).rememberPattern!, /^Remote controller authentication/);
});

test('receipts are given out once, and only for what was asked about', async (t) => {
  const { gate, page, ask } = open(t);
  // Returns the decision object itself, which matters because receipts are looked up by identity.
  const decide = async (more: Partial<ApprovalRequest>, response: Partial<ApprovalResponse>) => {
    const { decision, card } = await ask(more);
    gate.respond(answer(card, response), page);
    return decision;
  };
  const opened = await decide(site, { browserSiteChoice: 'this-site' });
  // The wrong site gets nothing and uses nothing up: the next line still collects the receipt,
  // with another path on the right site. The third try finds it spent.
  assert.equal(gate.consumeBrowserSiteChoice(opened, 's', 'https://b.test/'), undefined);
  assert.equal(gate.consumeBrowserSiteChoice(opened, 's', 'https://a.test/other'), 'this-site');
  assert.equal(gate.consumeBrowserSiteChoice(opened, 's', 'https://a.test/other'), undefined);
  const own = await decide(ownTab, { userOwnedSurfaceChoice: 'auto' });
  assert.equal(gate.consumeUserOwnedSurfaceChoice(own, 's', 'host-terminal'), undefined);
  assert.equal(gate.consumeUserOwnedSurfaceChoice(own, 's', 'browser'), 'auto');
});

test('observers see what is open, and a broken one disturbs nobody', async (t) => {
  const { gate, page, ask } = open(t);
  const seen: string[] = [];
  gate.observePendingApprovals({
    // Thrown while the question is being opened; the second observer must still hear of it, and
    // the answer must still arrive.
    onPending: () => {
      throw new Error('broken');
    },
    onSettled: () => {},
  });
  gate.observePendingApprovals({
    onPending: ({ toolName, nonce }) => seen.push(`${toolName} ${nonce.length}`),
    onSettled: (_id, { choice }: ApprovalDecision) => seen.push(choice),
  });
  const { card, decision } = await ask();
  gate.respond(answer(card, { choice: 'deny-once' }), page);
  await decision;
  // The nonce is 16 random bytes written as hex, hence 32 characters.
  assert.deepEqual(seen, ['write_file 32', 'deny-once']);
});
