import assert from 'node:assert/strict';
import { setImmediate as nextStep, setTimeout as delay } from 'node:timers/promises';
import { test } from 'node:test';
import type { AppWindow, Download } from '../../../desktop/types.ts';
import type { ObservationEvent } from '../../../shared/observation.ts';
import {
  runWithAgentObservationInvocation,
  runWithAgentObservationTurn,
} from '../../conversation/agent-observation.ts';
import { ObservationDaemon } from '../../observation/observation-daemon.ts';
import type { BrowserActionName } from '../../../shared/browser-observation.ts';
import type { ObserveElement } from '../actions/types.ts';
import type { BrowserTabRecord } from '../contracts.ts';
import { browserWorld } from '../tools/browser-tools.fixture.ts';
import { BrowserObservation } from './browser-observation.ts';
import { observeAgentBrowserCommand } from './observe-command.ts';

const PAGE = 7;
const turn = { sessionId: 'session', turnId: 't1' };

/** A window that shows the conversation "session", and the agent's tab in it. */
function watched() {
  const { addTab, needs, tabs } = browserWorld();
  const sent: unknown[] = [];
  const leaving = new Map<string, () => void>();
  const window = {
    ...{ id: 1, destroyed: false },
    contents: {
      ...{ id: PAGE, destroyed: false },
      send: (_channel: string, payload: unknown) => void sent.push(payload),
      on: (event: string, listener: () => void) => (leaving.set(event, listener), () => leaving.delete(event)),
    },
  } as unknown as AppWindow;
  const ended: unknown[] = [];
  const observation = new BrowserObservation({
    daemon: new ObservationDaemon(),
    tabs: { ...needs.tabs, liveTabInWindow: tabs.liveTabInWindow!, endTurnControl: (...ids) => void ended.push(ids) },
    windowOf: (sessionId) => ({ windowId: 1, hostSessionId: sessionId }),
    hostOf: (sessionId) => (sessionId === 'session' ? window : undefined),
  });
  const tab = addTab('agent', 'https://me:secret@a.example/');
  const lease = () => needs.tabs.acquireControl(tab, { sessionId: 'session' });
  const act = (
    action: BrowserActionName,
    run: (observe?: ObserveElement) => Promise<unknown>,
    on: BrowserTabRecord = tab,
  ) =>
    runWithAgentObservationInvocation({ sessionId: 'session', toolUseId: 'call' }, () =>
      observeAgentBrowserCommand(
        { tab: on, action, signal: tab.actions.signal, expectedUrl: 'https://a.example/f' },
        run,
      ),
    );
  const events = async () => {
    await delay(5);
    return (sent.flat() as ObservationEvent[]).filter(({ source }) => source === 'browser');
  };
  return {
    ...{ observation, tab, lease, act, events, sent, leaving, ended, addTab },
    [Symbol.dispose]: () => observation[Symbol.dispose](),
  };
}

test("the window of a conversation hears what its agent did, and forgets it at the turn's end", async () => {
  using world = watched();
  const { tab, lease, act, events, ended } = world;
  await runWithAgentObservationTurn(turn, async () => {
    lease();
    const element = { ref: 'e1', role: 'textbox', name: 'hunter2', redacted: true };
    await act('type', async (observe) => observe?.(element));
    await assert.rejects(
      act('click', () => Promise.reject(new Error('gone'))),
      /gone/,
    );
    await act('click', async () => void Object.assign(tab, { controlMode: 'human-paused' }));
    const [typed, ...others] = await events();
    assert.deepEqual(others, []);
    assert.deepEqual(typed?.after, {
      ...{ action: 'type', tabId: 'tab-1', rendererTabId: 'r-tab-1', url: 'https://a.example/' },
      ...{ title: 'Title of https://me:secret@a.example/', element: { ...element, name: '' } },
    });
  });
  assert.deepEqual((await events()).at(-1)?.after, { code: 'session-cleared' });
  assert.deepEqual(ended, [['session', 't1', true]]);
});

test("what the agent does in the user's tab without having it is not shown, and runs", async () => {
  using world = watched();
  await runWithAgentObservationTurn(turn, async () => {
    let hasRun = false;
    await world.act('click', async () => (hasRun = true), world.addTab('user', 'https://b.example/'));
    assert.deepEqual([hasRun, await world.events()], [true, []]);
  });
});

test('a file that an action brings is told with its end', async () => {
  using world = watched();
  const { observation, tab, lease, act, events } = world;
  await runWithAgentObservationTurn(turn, async () => {
    lease();
    let finish: ((progress: { state: 'completed' }) => void) | undefined;
    const on = ((_event, listener) => ((finish = listener as typeof finish), () => undefined)) as Download['on'];
    await act('navigate', async () => {
      for (const url of ['https://a.example/f', 'https://ads.example/f']) {
        observation.observeDownload({ contents: tab.guest!, url, on });
      }
    });
    finish?.({ state: 'completed' });
    const told = (await events()).map(({ after }) => after as { action: string; download?: { state: string } });
    assert.deepEqual(
      told.map(({ action, download }) => [action, download?.state]),
      [
        ['download', 'started'],
        ['navigate', undefined],
        ['download', 'completed'],
      ],
    );
  });
});

test('only the page that follows the agent may answer, and none after it has gone on to another document', async () => {
  using world = watched();
  const { observation, lease, act, events, leaving } = world;
  await runWithAgentObservationTurn(turn, async () => {
    lease();
    await act('click', nextStep);
    const [event] = await events();
    const targetId = event!.target.id;
    const ack = { action: 'rendered', targetId, sessionId: 'session', seq: 1 };
    const preview = { action: 'start', targetId, sessionId: 'session', tabId: 'tab-9', frame: 0 };
    assert.deepEqual(observation.acknowledge(PAGE, ack), { ok: true });
    assert.deepEqual(observation.acknowledge(8, ack), { ok: false, error: 'unauthorized' });
    assert.deepEqual(observation.acknowledge(PAGE, { ...ack, more: 1 }), { ok: false, error: 'bad-request' });
    for (const [page, request, error] of [
      [PAGE, preview, 'not-agent-tab'],
      [PAGE, { ...preview, action: 'rendered', frame: 3 }, 'not-previewing'],
      [PAGE, { ...preview, frame: 3 }, 'bad-request'],
      [8, preview, 'unauthorized'],
    ] as const) {
      assert.deepEqual(await observation.requestPreview(page, request), { ok: false, error });
    }
    leaving.get('did-navigate')!();
    assert.deepEqual(await observation.requestPreview(PAGE, preview), { ok: false, error: 'unauthorized' });
  });
});

test('an action that nobody could follow does not run', async () => {
  const never = async () => assert.fail('it ran');
  using world = watched();
  const { act, lease, tab, addTab } = world;
  await runWithAgentObservationTurn(turn, async () => {
    lease();
    await act('click', () => assert.rejects(act('hover', never), /already active/));
    const elsewhere = Object.assign(addTab('agent', 'https://c.example/'), { windowId: 2, lease: tab.lease });
    await assert.rejects(act('click', never, elsewhere), /window identity mismatch/);
  });
});
