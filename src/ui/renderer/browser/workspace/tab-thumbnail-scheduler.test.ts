/*
 * Runs the scheduler against a faked clock, a faked document visibility and a preview call whose
 * answers each test releases by hand. createScheduler bundles these controls: tick moves time,
 * picture answers the newest call, hide flips visibility, and card registers an element that
 * records what it receives. Because time moves only through tick, the tests can pin the spacing
 * between captures to the millisecond.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, mock, test } from 'node:test';
import { TabThumbnailScheduler, type ThumbnailTarget } from './tab-thumbnail-scheduler.ts';

type Answer = Awaited<ReturnType<ConstructorParameters<typeof TabThumbnailScheduler>[0]['preview']>>;

let visibility: DocumentVisibilityState;
/**
 * Unregister functions of the cards made by a test, run in afterEach while the fake timers and
 * visibility are still in place.
 */
const removals: (() => void)[] = [];
beforeEach(() => {
  visibility = 'visible';
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  mock.method(document, 'visibilityState', () => visibility, { getter: true });
});
afterEach(() => {
  for (const remove of removals.splice(0)) remove();
  mock.timers.reset();
  mock.restoreAll();
  document.body.replaceChildren();
});

/**
 * Only setTimeout and Date are faked, so setImmediate really fires, after the pending promise
 * callbacks have run.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
const page = (tabId: string, documentGeneration = 1): ThumbnailTarget => ({ tabId, documentGeneration });

function createScheduler() {
  // Each call stays open until its answer function is used, which lets a test act while a capture
  // is under way.
  const asked: { tabId: string; answer: (value: Answer) => void }[] = [];
  const scheduler = new TabThumbnailScheduler({
    preview: ({ tabId }) => new Promise((answer) => asked.push({ tabId, answer })),
  });
  const tick = async (ms = 0) => {
    mock.timers.tick(ms);
    await settled();
  };
  /** Answers the newest request for a picture. */
  const picture = async (target: ThumbnailTarget, data = 'AAAA') => {
    const dataUrl = `data:image/jpeg;base64,${data}`;
    asked.at(-1)!.answer({ ok: true, value: { ...target, dataUrl, width: 320, height: 200 } });
    await settled();
  };
  const hide = (hidden: boolean) => {
    visibility = hidden ? 'hidden' : 'visible';
    document.dispatchEvent(new Event('visibilitychange'));
  };
  const card = (target: ThumbnailTarget) => {
    const seen: string[] = [];
    const element = document.body.appendChild(document.createElement('li'));
    // Keeps the part after the comma of the data URL, so a test compares 'AAAA' and not the whole
    // URL.
    removals.push(scheduler.register(element, target, ({ dataUrl }) => seen.push(dataUrl.split(',')[1]!)));
    return { seen };
  };
  return { scheduler, asked: () => asked.map(({ tabId }) => tabId), tick, picture, hide, card };
}

test('one picture serves all who want the page, and pictures keep their distance', async () => {
  const { scheduler, asked, tick, picture, card } = createScheduler();
  const [first, second] = [card(page('a')), card(page('a'))];
  const wanted = scheduler.request(page('a'));
  const other = scheduler.request(page('b'));
  await tick();
  await picture(page('a'));
  assert.deepEqual([first.seen, second.seen, (await wanted)?.width], [['AAAA'], ['AAAA'], 320]);
  // The capture of 'a' began at 1,000,000, so the next may start at 1,001,600: nothing happens
  // after 1599 ms, and one more millisecond lets 'b' through.
  await tick(1599);
  assert.deepEqual(asked(), ['a']);
  await tick(1);
  await picture(page('b'));
  assert.ok(await other);
  assert.deepEqual(asked(), ['a', 'b']);
  assert.ok(await scheduler.request(page('b')));
  assert.equal(asked().length, 2, 'a fresh picture is not taken again');
});

test('what is pictured while the window is hidden shows nothing of now', async () => {
  const { scheduler, asked, tick, picture, hide, card } = createScheduler();
  const shown = card(page('a'));
  await tick();
  // Joins while the capture for the card is running; hiding the window then resolves it with
  // undefined before the picture arrives.
  const waiting = scheduler.request(page('a'));
  hide(true);
  await picture(page('a'));
  assert.deepEqual([await waiting, shown.seen, await scheduler.request(page('a'))], [undefined, [], undefined]);
  hide(false);
  await tick(1600);
  await picture(page('a'), 'BBBB');
  assert.deepEqual([shown.seen, asked()], [['BBBB'], ['a', 'a']]);
});

test('a picture of another document is none, and the longest waiting gives way to the newest', async () => {
  const { scheduler, tick, picture } = createScheduler();
  const requests = [scheduler.request(page('0'))];
  await tick();
  // Request 0 is running, so the sixteenth one added here makes 17 waiting. That exceeds the limit
  // of 16, and request 1, the oldest not running, gives way.
  for (let at = 1; at <= 16; at += 1) requests.push(scheduler.request(page(`${at}`)));
  assert.equal(await requests[1], undefined);
  // The answer carries generation 2 where 1 was asked for, so it is discarded.
  await picture(page('0', 2));
  assert.equal(await requests[0], undefined);
  await tick(1600);
  await picture(page('2'));
  assert.ok(await requests[2]);
});
