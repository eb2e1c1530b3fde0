/*
 * Checks when the signal of an agent's work aborts and with which reason. The table applies each
 * ending to a fresh, leased tab after watching has begun; the other tests cover what is refused at
 * the start and what stopping releases.
 */
import assert from 'node:assert/strict';
import { setImmediate } from 'node:timers/promises';
import { test } from 'node:test';
import { browserControlLifecycle } from './control-lifecycle.ts';
import { actor, openTabs, type testGuest } from './tab-authority.fixture.ts';

/**
 * The signal, document and control generation are read only after the lease is taken, so context
 * and approval describe the tab as the agent holds it.
 */
async function work() {
  const { tabs, agentTab } = openTabs();
  const tab = await agentTab('browser:1');
  const { id: leaseId } = tabs.acquireControl(tab, actor());
  const caller = new AbortController();
  const guest = tab.guest as ReturnType<typeof testGuest>;
  const context = { tab, signal: tab.actions.signal, leaseId, callerSignal: caller.signal };
  const { handle: tabId, documentId, controlGeneration } = tab;
  const approval = { tabId, origin: 'https://a.test:443', documentId, controlGeneration };
  return { tabs, tab, leaseId, caller, guest, context, approval };
}
type Work = Awaited<ReturnType<typeof work>>;

/**
 * The last entry is the expected reason; undefined means that the work survives.
 */
const endings: [string, (work: Work) => void, string | undefined][] = [
  ['a new document', ({ tabs, guest }) => tabs.navigationStarted(guest.id, 'https://b.test/'), undefined],
  [
    'the user',
    ({ tabs, guest }) => tabs.userInput(guest.id),
    'browser control is paused; ask the user to resume this tab',
  ],
  [
    'the end of its lease',
    ({ tabs, tab, leaseId }) => tabs.releaseControl(tab.handle, leaseId),
    'browser control was released',
  ],
  ['the call', ({ caller }) => caller.abort(new Error('the turn was stopped')), 'the turn was stopped'],
  ['the end of its page', ({ tabs, guest }) => tabs.guestDestroyed(guest.id), 'the browser tab was closed'],
  [
    'a new document, and then the user',
    ({ tabs, guest }) => {
      // The navigation leaves the tab valid at first, so the check is put off to a microtask. The
      // user takes the tab before that runs, which is why the reason is the closed tab and not the
      // pause.
      tabs.navigationStarted(guest.id, 'https://b.test/');
      tabs.userInput(guest.id);
    },
    'the browser tab was closed',
  ],
];
for (const [name, end, message] of endings) {
  test(`an agent's work on a page is ${message ? 'ended' : 'left alone'} by ${name}`, async () => {
    const given = await work();
    const { signal, cancel } = browserControlLifecycle(given.context, given.guest);
    end(given);
    // Lets the queued microtask run first: before it, the signal has not yet moved on to the tab's
    // next controller.
    await setImmediate();
    assert.equal((signal.reason as Error | undefined)?.message, message);
    // Ends the work that survived. Where the signal has aborted already, this changes nothing, as
    // a signal keeps its first reason.
    cancel();
    assert.ok(signal.aborted);
  });
}

test('work begins only on what was approved, under a lease that holds', async () => {
  const { tabs, tab, context, guest, approval, leaseId } = await work();
  const begin = (changes: object) => browserControlLifecycle({ ...context, ...changes }, guest);
  // The unchanged approval must pass, or the refusals below would prove nothing about the one
  // field each of them changes.
  begin({ approval }).stop();
  const { documentId, controlGeneration } = approval;
  const refused = { code: 'document-changed' };
  assert.throws(() => begin({ approval: { ...approval, documentId: documentId - 1 } }), refused);
  assert.throws(() => begin({ approval: { ...approval, controlGeneration: controlGeneration - 1 } }), refused);
  assert.throws(() => begin({ leaseId: undefined }), refused);
  tabs.releaseControl(tab.handle, leaseId);
  // The release has aborted the signal in `context`. With the tab's current one, the refusal comes
  // from the missing lease.
  assert.throws(() => begin({ signal: tab.actions.signal }), refused);
});

test('work that has stopped watching hears nothing any more', async () => {
  const { caller, context, guest } = await work();
  let leave = false;
  // The inner function stands for the unsubscribing that `onDestroyed` returns; stopping must call
  // it.
  const lifecycle = browserControlLifecycle(context, guest, () => () => (leave = true));
  lifecycle.stop();
  caller.abort();
  assert.deepEqual([lifecycle.signal.aborted, leave], [false, true]);
});
