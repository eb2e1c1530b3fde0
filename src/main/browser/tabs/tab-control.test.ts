/*
 * Drives the tab authority through the ways control of a tab can move, and checks the resulting
 * mode, abort signal, lease and error text. The table runs each row's steps against a freshly
 * opened tab, and the later tests follow longer sequences: refused leases, turns that end early,
 * resuming, binding a new page and popups. Every test builds its own tabs with openTabs, so no
 * lease or pause carries over. Order matters inside a sequence, because a step often reads the
 * lease or page that an earlier step left on the tab.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserTabRecord } from '../contracts.ts';
import { actor, openTabs, testGuest, WINDOW } from './tab-authority.fixture.ts';

type Tabs = ReturnType<typeof openTabs>['tabs'];
type Step = (tabs: Tabs, tab: BrowserTabRecord) => unknown;

const acquire: Step = (tabs, tab) => tabs.acquireControl(tab, actor());
/**
 * The lease is read when the step runs, so an acquire must come before it. A click in between is
 * fine: pausing leaves the lease on the tab, and the later release still finds it.
 */
const release: Step = (tabs, tab) => tabs.releaseControl(tab.handle, tab.lease!.id);
const click: Step = (tabs, tab) => tabs.userInput(tab.guest!.id);
const pause: Step = (tabs, tab) => tabs.pauseRecord(tab, false);
const stop: Step = (tabs, tab) => tabs.pauseRecord(tab, true);
/**
 * The assertion sits in the step, so a row whose resume is refused fails right here and not at the
 * final mode check.
 */
const resume: Step = (tabs, tab) => assert.equal(tabs.resumeRecord(tab), true);
const endTurn: Step = (tabs) => tabs.endTurnControl('s', 'turn');
/**
 * With false as the last argument, tabs that hold no lease stay with their agent. A tab with a
 * lease stays too, because its lease was taken in 'turn' and not in 'another turn'.
 */
const endOtherTurn: Step = (tabs) => tabs.endTurnControl('s', 'another turn', false);

// Who is in control after each way through a tab, and whether an agent could act there.
const ways: [string, 'user' | 'agent', Step[], string, boolean][] = [
  ["the user's own tab", 'user', [], 'human', true],
  ['an agent borrows it', 'user', [acquire], 'agent-active', true],
  ['and gives it back', 'user', [acquire, release], 'human', true],
  ['the user works in his own tab', 'user', [click], 'human', true],
  ['he works where an agent acts', 'user', [acquire, click], 'human-paused', false],
  ['and the agent lets go', 'user', [acquire, click, release], 'human-paused', false],
  ['and he gives it back', 'user', [acquire, click, release, resume], 'human', true],
  ["an agent's own tab", 'agent', [], 'agent-active', true],
  ['after an action', 'agent', [acquire, release], 'agent-active', true],
  ['after the turn', 'agent', [endTurn], 'human', true],
  ['after a turn that is not the last', 'agent', [endOtherTurn], 'agent-active', true],
  ['after a turn in the middle of an action', 'agent', [acquire, endTurn], 'human', true],
  ['after the end of a turn that the action is not of', 'agent', [acquire, endOtherTurn], 'agent-active', true],
  ['the user works in it', 'agent', [click], 'human-paused', false],
  ['he works in it after the turn', 'agent', [endTurn, click], 'human-paused', false],
  ['a turn ends while he has it', 'agent', [click, endTurn], 'human-paused', false],
  ['he pauses and resumes', 'agent', [pause, pause, resume], 'agent-active', true],
  ['he stops it', 'agent', [acquire, stop], 'human-paused', false],
  ['he resumes in the middle of an action', 'agent', [acquire, pause, resume], 'agent-active', true],
];

// Take the row where the user works in an agent's tab after the turn: ending the turn sets 'human'
// but keeps the owner, so the click still counts as taking the tab from an agent and the mode
// becomes 'human-paused'. The same click in the user's own tab finds neither owner nor lease and
// changes nothing.
for (const [name, opener, steps, mode, mayAct] of ways) {
  test(`control of a tab: ${name}`, async () => {
    // The turn is the same at every call, so each lease taken here is noted under 'turn', the id
    // that endTurn names.
    const { tabs, userTab, agentTab } = openTabs({ currentTurn: () => ({ sessionId: 's', turnId: 'turn' }) });
    const tab = opener === 'user' ? userTab('browser:1') : await agentTab('browser:1');
    for (const step of steps) step(tabs, tab);
    assert.equal(tab.controlMode, mode);
    // The signal is looked up only after the steps, since they renew the tab's actions; one
    // fetched earlier could belong to an action that is already over.
    assert.equal(!tab.actions.signal.aborted, mayAct);
  });
}

test('one action at a time, of one conversation', async () => {
  const turn = { sessionId: 's', turnId: 'turn' };
  const { tabs, userTab, agentTab } = openTabs({ currentTurn: () => turn });
  const borrowed = userTab('browser:1');
  const owned = await agentTab('browser:2');
  const lease = tabs.acquireControl(borrowed, actor());
  assert.equal(lease.lifetime, 'borrowed');
  // Each row meets a different check. The borrowed tab has no owner, so a foreign conversation is
  // stopped by the lease, while the owned tab is refused by its owner although it has no lease.
  // The last row is a copy with the same handle, which does not count as the tab.
  const refusals: [BrowserTabRecord, string, string][] = [
    [borrowed, 's', 'another browser action is still controlling this tab'],
    [borrowed, 'other', 'this browser tab is controlled by another conversation'],
    [owned, 'other', 'this browser tab belongs to another conversation'],
    [{ ...borrowed }, 's', 'no such live browser tab'],
  ];
  for (const [tab, sessionId, message] of refusals)
    assert.throws(() => tabs.acquireControl(tab, actor(sessionId)), { message });

  // The action still runs when its turn ends.
  tabs.endTurnControl('s', 'turn');
  // The ended turn has cleared the tab's lease and parked it as settling, so a new acquire passes
  // the lease check and stops at the settling check. Releasing with the old id removes the parked
  // entry, and the next lease gets a new number.
  const next = () => tabs.acquireControl(borrowed, actor());
  assert.throws(next, { message: 'the previous browser action is still settling' });
  tabs.releaseControl(borrowed.handle, lease.id);
  assert.notEqual(next().id, lease.id);
});

test('a lease from outside a turn outlives the turns', () => {
  // Neither case ties the lease to a turn: one has no turn at all, the other has a turn of the
  // same id but of another session. Ending 'turn' for 's' therefore must not match it.
  for (const turn of [undefined, { sessionId: 'other', turnId: 'turn' }]) {
    const { tabs, userTab } = openTabs({ currentTurn: () => turn });
    const tab = userTab('browser:1');
    const lease = tabs.acquireControl(tab, actor());
    tabs.endTurnControl('s', 'turn');
    assert.equal(tab.lease, lease);
  }
});

test('a tab comes back under new authority, and only with a page of the web', async () => {
  const { tabs, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  const page = tab.guest as ReturnType<typeof testGuest>;
  const { controlGeneration } = tab;
  // Stopping hands over the opener and the agent's origin but keeps the owner, which is why the
  // tab can still be resumed below.
  tabs.pauseRecord(tab, true);
  assert.deepEqual([tab.opener, tab.agentOrigin], ['user', null]);
  page.address = 'file:///etc/passwd';
  assert.equal(tabs.resumeRecord(tab), false);
  page.address = 'https://a.test/';
  assert.equal(tabs.resumeRecord(tab), true);
  // Exactly one step up: neither the pause nor the refused resume on the file address may raise
  // the generation.
  assert.equal(tab.controlGeneration, controlGeneration + 1);
  // The tab is no longer paused, so a second resume has nothing to give back.
  assert.equal(tabs.resumeRecord(tab), false);
});

test('an agent gets no new page in a tab that the user has taken, until he gives it back', async () => {
  const { tabs, ops, attach, userTab } = openTabs();
  const tab = userTab('browser:1');
  tabs.acquireControl(tab, actor());
  // The click marks the tab as taken by the user, and that mark has to survive the loss of the
  // page in the next line.
  tabs.userInput(tab.guest!.id);
  tabs.guestDestroyed(tab.guest!.id);
  const request = { op: 'new', url: 'https://a.test/', sessionId: 's', inTabId: 'browser:1', actor: actor() } as const;
  const opened = tabs.requestTabOp(WINDOW, request);
  const { id: webContentsId } = attach(testGuest('https://typed-by-the-user.test/'));
  const { requestId } = ops.at(-1)!;
  // Binding succeeds for the page itself although the agent's request is answered with 'aborted':
  // the page stays in the tab, but the agent gets no control of it.
  assert.deepEqual(tabs.bindTab(WINDOW, { tabId: 'browser:1', webContentsId, requestId }), { ok: true });
  assert.deepEqual(await opened, { ok: false, error: 'aborted' });
  assert.deepEqual([tab.controlMode, tab.opener, tab.agentOrigin], ['human-paused', 'user', null]);
  assert.equal(tabs.resumeRecord(tab), true);
});

test('pages open their windows as tabs of the agent that acts in them', async () => {
  const { tabs, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  const { id } = tab.guest!;
  const opened: string[] = [];
  // Reads the tab's lease and signal at the time of the call, so it must be called after
  // acquireControl and before anything renews the actions.
  const contextOf = (openSitePopup?: (url: string) => Promise<void>) => ({
    ...{ tab, signal: tab.actions.signal, leaseId: tab.lease!.id, authorizeSite: async () => {} },
    ...(openSitePopup && { openSitePopup }),
  });
  assert.equal(tabs.offerPopup(id, 'https://p.test/', false), false);
  const lease = tabs.acquireControl(tab, actor());
  tabs.grantBrowserPopupAuthority(contextOf(async (url) => void opened.push(url)));
  assert.equal(tabs.offerPopup(id, 'https://p.test/', false), true);
  await tabs.awaitBrowserPopups(id, lease.id);
  assert.deepEqual(opened, ['https://p.test/']);

  // The offer is accepted, and the failure shows only when the action waits for its popups.
  assert.equal(tabs.offerPopup(id, 'https://p.test/form', true), true);
  await assert.rejects(tabs.awaitBrowserPopups(id, lease.id), { message: /^Browser popup could not open: .*form/ });
  tabs.pauseRecord(tab, false);
  // The pause leaves the lease on the tab, so its id is still the current one; even so the offer
  // is declined, and waiting under that id fails.
  assert.equal(tabs.offerPopup(id, 'https://p.test/', false), false, "the user's own click opens what it opens");
  await assert.rejects(tabs.awaitBrowserPopups(id, lease.id), {
    message: 'Browser popup could not open: Browser popup authority changed',
  });
});

test('waiting for a popup ends with the lease, whatever the user does about its site', async () => {
  const { tabs, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  const lease = tabs.acquireControl(tab, actor());
  // Neither the site's authorization nor the opening ever settles, so only the release can end the
  // wait. Waiting must begin before the release, or the test would not cover a wait in progress.
  const never = () => new Promise<void>(() => {});
  tabs.grantBrowserPopupAuthority({
    ...{ tab, signal: tab.actions.signal, leaseId: lease.id, authorizeSite: never, openSitePopup: never },
  });
  tabs.offerPopup(tab.guest!.id, 'https://p.test/', false);
  const waiting = tabs.awaitBrowserPopups(tab.guest!.id, lease.id);
  tabs.releaseControl(tab.handle, lease.id);
  await assert.rejects(waiting, { message: /authority changed/ });
});
