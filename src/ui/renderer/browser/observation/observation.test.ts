/*
 * Tests the observation history, the preview stream, the strip's text and the clamping of cards,
 * without a DOM or a bridge. Small builders make events from defaults, and callbacks given to the
 * constructors answer in place of the main process. Two tables produce one test for each row.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import type { BrowserActionRecord } from '../../../../shared/browser-observation.ts';
import { BrowserObservationHistory } from './browser-observation-history.ts';
import { ObservationPreviewStream } from './observation-preview-stream.ts';
import { summaryOf } from './observation-strip.tsx';
import { clampInto } from './pip-placement.ts';

/**
 * setImmediate fires after the pending promise callbacks have run, so the answers of the async
 * callback are handled before the test goes on.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/**
 * Overrides come in two layers: change replaces fields of the event, after replaces fields of the
 * record inside it. The time equals the sequence number unless a test sets it.
 */
function action(seq: number, change: Record<string, unknown> = {}, after: Record<string, unknown> = {}) {
  return {
    ...{ source: 'browser', actor: 'agent', sessionId: 's', target: { id: 't', hostSessionId: 'h' }, seq, ts: seq },
    ...{ kind: 'action', before: null },
    after: {
      action: 'click',
      tabId: 'tab-1',
      rendererTabId: 'browser:1',
      url: 'https://a.example/',
      title: '',
      ...after,
    },
    ...change,
  };
}

/**
 * change is spread last, so its after replaces the whole action record and leaves nothing but the
 * code.
 */
const status = (seq: number, code: string) => action(seq, { kind: 'status', after: { code } });
const target = (id: string) => ({ target: { id, hostSessionId: 'h' } });

/**
 * Notes each request as text, such as "rendered t 2", and answers with whatever isTaken returns.
 */
function createHistory(isTaken = () => true) {
  const sent: string[] = [];
  const history = new BrowserObservationHistory(async ({ action: what, targetId, seq }) => {
    sent.push(`${what} ${targetId} ${seq}`);
    return { ok: isTaken() };
  });
  return { history, sent };
}

// The last column is the sequence number expected of the latest event, and undefined means that
// none may be found. In the first row 2 arrives after 3 and does not replace it. With equal times
// the higher number wins, even across targets.
for (const [name, events, seq] of [
  ['in order', [action(1), action(3), action(2)], 3],
  ['of another conversation', [action(1), action(2, { sessionId: 'x' })], 1],
  ['of another window', [action(1), action(2, { target: { id: 't', hostSessionId: 'x' } })], 1],
  ['of a terminal', [action(1, { source: 'terminal' })], undefined],
  ['without a number', [action(0)], undefined],
  ['of what was cleared', [action(1), status(2, 'session-cleared'), action(3)], undefined],
  ['of equal time', [action(4, { ts: 9 }), action(3, { ts: 9, ...target('u') })], 4],
  ['of equal time and number', [action(4, target('u')), action(4)], 4],
] as const) {
  test(`of events ${name} the right one is the latest`, () => {
    const { history } = createHistory();
    history.accept(events);
    const latest = history.latest('browser:1');
    assert.equal(latest?.seq, seq);
    // Both events carry the number 4, so only the target id tells which of them was chosen.
    if (name === 'of equal time and number') assert.equal(latest?.target.id, 'u');
  });
}

test('what is shown is acknowledged once for each batch, and a refusal is told', async () => {
  // Used up in order: the first batch is accepted and the second refused. The batch of 1 and 2
  // sends a single acknowledgement, for 2.
  const answers = [true, false];
  const { history, sent } = createHistory(() => answers.shift() ?? true);
  history.accept([action(1), action(2)]);
  await settled();
  history.accept([action(3)]);
  await settled();
  assert.deepEqual(sent, ['rendered t 2', 'rendered t 3']);
  assert.deepEqual(history.latest('browser:1')?.after, { code: 'observation-error' });
  // The error is also found under the host session id, while an unrelated id finds nothing.
  assert.equal(history.latest('browser:1', 'h')?.kind, 'status');
  assert.equal(history.latest('browser:1', 'x'), undefined);
});

test('the oldest of too many targets is let go and stays away', () => {
  const { history, sent } = createHistory();
  // Targets 0 to 16 are seventeen, one more than the history keeps, so target 0 is released with
  // its last number, 1. The later event with number 2 does not bring it back.
  for (let at = 0; at < 17; at += 1) history.accept([action(1, target(`${at}`), { rendererTabId: `browser:${at}` })]);
  history.accept([action(2, target('0'), { rendererTabId: 'browser:0' })]);
  assert.ok(sent.includes('release 0 1'));
  assert.equal(history.latest('browser:0'), undefined);
  assert.equal(history.all().length, 16);
});

test('a live picture is never followed by an older one', async () => {
  const isGranted = mock.fn(async () => ({ ok: true }));
  const stream = new ObservationPreviewStream(isGranted);
  const of = { targetId: 't', sessionId: 's', tabId: 'tab-1' };
  const frame = (number: number, mimeType = 'image/jpeg') =>
    stream.accept({ ...of, kind: 'frame', mimeType, frame: number, data: 'AA', width: 1, height: 1, ts: 1 } as never);
  frame(1);
  assert.equal(stream.get(of), undefined, 'nobody asked for it');
  await stream.start(of);
  // Frame 1 is older than 2, and the PNG is not taken although its number is higher, so frame 2
  // has to remain.
  frame(2);
  frame(1);
  frame(3, 'image/png');
  stream.accept({ ...of, kind: 'state', state: 'updating' });
  assert.deepEqual([stream.get(of)?.frame?.frame, stream.get(of)?.updating], [2, true]);
  stream.accept({ ...of, kind: 'state', state: 'stopped' });
  // The strict comparison would also fail on a leftover frame, so stopping must remove the
  // picture.
  assert.deepEqual(stream.get(of), { status: 'stopped', updating: false });
  isGranted.mock.mockImplementation(async () => ({ ok: false }));
  await stream.start(of);
  assert.equal(stream.get(of)?.status, 'stopped');
});

/**
 * Returns the key without its prefix instead of a translation, so the expected texts show which
 * key was chosen. This is why the last row reads DownloadCompleted.
 */
const say = (key: string) => key.replace('agentBrowser.observation', '');
const element = { ref: 'e1', role: 'button', name: 'Send', redacted: false };
for (const [change, text] of [
  [{ element }, 'a.example · Click: ‘Send’'],
  [{ element: { ...element, name: '' } }, 'a.example · Click: ‘button’'],
  [{ element: { ...element, name: '', redacted: true }, action: 'type' }, 'a.example · Type: ‘Credential’'],
  [{ url: 'http://a.example/b/', action: 'navigate', title: 'A' }, 'a.example/b · Navigate: ‘A’'],
  [{ action: 'scroll', title: 'A' }, 'a.example · Scroll'],
  [{ action: 'download', download: { state: 'completed' } }, 'a.example · Download: DownloadCompleted'],
] as const) {
  test(`the strip says "${text}"`, () => {
    assert.equal(summaryOf({ ...action(1).after, ...change } as BrowserActionRecord, say), text);
  });
}

test('a card stays whole in its region where it fits, and else shows its start', () => {
  // Horizontally 200 is cut to 10 + (100 - 40) = 70. Vertically the card is 20 taller than the
  // region, so the upper limit is -10, and the region's start at 10 wins.
  const region = { left: 10, top: 10, width: 100, height: 100 };
  assert.deepEqual(clampInto(region, { width: 40, height: 120 }, { left: 200, top: 50 }), { left: 70, top: 10 });
});
