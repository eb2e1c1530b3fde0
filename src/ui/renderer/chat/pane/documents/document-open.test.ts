/*
 * Tests both halves of opening a document: a pane that waits until its tab shows, and the
 * dispatcher that picks a pane and acknowledges the result. The first half runs against a fake
 * panel held in one variable, where the test itself decides when the tab appears. The second half
 * uses plain objects as panes and a fake bridge that counts its listeners.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DocumentOpenAck, DocumentOpenRequest } from '../../../../../contract/types/preview.ts';
import { DocumentOpenDispatcher, type PreviewBridge } from './document-open-dispatcher.ts';
import { DocumentOpenHandshake, type DocumentOpenInputs } from './document-open-handshake.ts';
import type { SidePanelOfPane, SidePanelState } from './side-panel-of-pane.ts';

function open(state: Partial<SidePanelState> = {}) {
  let shown: SidePanelState = {
    panelHidden: false,
    panelVisible: false,
    tabs: [],
    activeTabId: null,
    targets: [],
    ...state,
  };
  const opened: string[] = [];
  const panel: SidePanelOfPane = {
    subscribe: () => () => {},
    getSnapshot: () => shown,
    addTarget: (_session, target) => (shown = { ...shown, targets: [...shown.targets, target] }),
    // Records the request without opening a tab, so a document stays pending until the test calls
    // show.
    openInEphemeral: ({ targetId }) => void opened.push(targetId),
    openPanel: () => {},
  };
  // With no root element the pane would count as not visible, but opening a document does not ask
  // for that.
  const inputs: DocumentOpenInputs = { sessionId: 's1', rootElement: () => null, panel };
  const pane = new DocumentOpenHandshake(inputs);
  return {
    pane,
    opened,
    show: (targetId: string, panelVisible = true) => {
      shown = {
        ...shown,
        panelVisible,
        tabs: [{ id: 'p', content: { source: 'preview', targetId } }],
        activeTabId: 'p',
      };
      // Plays the part of the hook, which passes the inputs on after each render.
      pane.update(inputs);
    },
    load: (sessionId: string) => pane.update({ ...inputs, sessionId }),
  };
}
const soon = () => Date.now() + 60_000;

test('a document counts as opened once its tab is on screen', async () => {
  const { pane, opened, show } = open();
  const answer = pane.openDocument('docs/plan.pdf', soon());
  // The right tab is active but the panel is hidden, so this must not settle the answer yet.
  show('document:docs/plan.pdf', false);
  show('document:docs/plan.pdf');
  assert.equal(await answer, true);
  assert.deepEqual(opened, ['document:docs/plan.pdf']);
});

test('what was asked for last wins; another conversation ends the wait', async () => {
  const { pane, show, load } = open();
  const first = pane.openDocument('a.pdf', soon());
  // Replaces the first request, which settles as false at once.
  const second = pane.openDocument('b.pdf', soon());
  show('document:b.pdf');
  const third = pane.openDocument('c.pdf', soon());
  // The third request belongs to s1, so moving to s2 ends it with false.
  load('s2');
  assert.deepEqual(await Promise.all([first, second, third]), [false, true, false]);
});

test('a request that came too late touches nothing; one that nobody shows in time fails', async () => {
  const { pane, opened } = open();
  assert.equal(await pane.openDocument('a.pdf', Date.now() - 1), false);
  assert.deepEqual(opened, []);
  // Nothing shows the tab, so the timer gives up after about 5 ms.
  assert.equal(await pane.openDocument('a.pdf', Date.now() + 5), false);
});

test('only a visible pane of the same conversation is asked, and the agent hears the outcome', async () => {
  const acks: DocumentOpenAck[] = [];
  let request: (request: DocumentOpenRequest) => void = () => {};
  let listeners = 0;
  const { promise, resolve } = Promise.withResolvers<void>();
  const bridge: PreviewBridge = {
    onDocumentOpen: (handler) => {
      request = handler;
      listeners += 1;
      return () => void (listeners -= 1);
    },
    acknowledgeDocumentOpen: async (ack) => {
      // The new length of the list is 2 when both requests have been answered, and that releases
      // the test.
      if (acks.push(ack) === 2) resolve();
      return { ok: true };
    },
  };
  const dispatcher = new DocumentOpenDispatcher();
  const paneOf = (sessionId: string, isVisible: boolean) => ({
    sessionId: () => sessionId,
    isVisible: () => isVisible,
    openDocument: async () => true,
  });
  // The second pane would agree to open anything, so a false for it can only come from its not
  // being visible.
  const stops = [dispatcher.register(bridge, paneOf('s1', true)), dispatcher.register(bridge, paneOf('s2', false))];
  const asked = { path: 'a.pdf', expiresAt: soon() };
  request({ requestId: 'r1', sessionId: 's1', ...asked });
  request({ requestId: 'r2', sessionId: 's2', ...asked });
  await promise;
  // Sorted by request id, so the check does not depend on which acknowledgement came first.
  assert.deepEqual(
    acks.toSorted((a, b) => a.requestId.localeCompare(b.requestId)).map(({ opened }) => opened),
    [true, false],
  );
  // Two panes share one listener, which goes away when the last of them is removed.
  assert.equal(listeners, 1);
  for (const stop of stops) stop();
  assert.equal(listeners, 0);
});
