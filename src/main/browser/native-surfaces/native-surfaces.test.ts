/*
 * Tests the page host, its pointer handling and the cursor helpers without a real window. A fake
 * window and fake pages write down what reaches them, while the host's callbacks collect bindings,
 * published states and input messages. The tests drive the host through requests, raw input and
 * fired events, then compare these records.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppWindow, ForwardedInput, PageContents } from '../../../desktop/types.ts';
import { TypedEvents } from '../../../desktop/typed-events.ts';
import type { BrowserNativeInputState } from '../../../shared/browser-native-input.ts';
import type { BrowserNativeSurfaceState } from '../../../shared/browser-native-surface.ts';
import { cursorState, nativeCursorKind } from './native-cursor.ts';
import { BrowserNativeSurfaceHost } from './native-surface-host.ts';

/**
 * Lets promise callbacks that are already waiting run before the test goes on.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/**
 * Builds a fresh host with its own records, so no test sees the pages or sequences of another.
 */
function createHost({ authorizes = true } = {}) {
  const events = () => new TypedEvents<Record<string, any>>();
  const windowEvents = events();
  const documentEvents = events();
  const pages: { id: number; events: ReturnType<typeof events>; input: string[]; place: unknown; loaded: string[] }[] =
    [];
  const window = {
    id: 1,
    destroyed: false,
    visible: true,
    focused: true,
    on: windowEvents.on,
    contents: { on: documentEvents.on, zoom: () => 1, focus() {} },
    async createView() {
      const page = {
        id: 10 + pages.length,
        events: events(),
        input: [] as string[],
        place: null as unknown,
        loaded: [] as string[],
      };
      pages.push(page);
      const contents = {
        id: page.id,
        destroyed: false,
        on: page.events.on,
        // Until something is loaded, the page reports a blank address with a fragment, which the
        // host has to cut off.
        url: () => page.loaded.at(-1) ?? 'about:blank#made-1',
        title: () => '',
        loading: () => false,
        canGoBack: () => false,
        canGoForward: () => false,
        // Goes into the same list as the input, so a test can tell that focus came before the
        // press.
        focus: () => void page.input.push('focus'),
        load: async (url: string) => void page.loaded.push(url),
        sendInput: ({ type, x, y }: ForwardedInput) => void page.input.push(`${type} ${x} ${y}`),
      } as unknown as PageContents;
      return { contents, place: (bounds: unknown) => void (page.place = bounds), close() {} };
    },
  };
  const told: BrowserNativeInputState[] = [];
  const states: (BrowserNativeSurfaceState | null)[] = [];
  const parked: boolean[] = [];
  const host = new BrowserNativeSurfaceHost({
    // Returns the same object each time, as the host compares it with the owner of the page.
    windowForId: () => window as unknown as AppWindow,
    authorizeCreate: () => authorizes,
    attach() {},
    // Notes whether the page was bound as parked, then accepts.
    bind: (_window, request) => (parked.push(request.parked === true), { ok: true }),
    userFocus() {},
    userNavigate() {},
    inputStateChanged: (_window, state) => void told.push(state),
    changed: (_window, state) => void states.push(state),
  });
  // Reduces an answer to its surface or its error text, which keeps the comparisons short.
  const ask = async (request: object) => {
    const answer = await host.request(1, { tabId: 'a', ...request });
    return answer.ok ? answer.surface : answer.error;
  };
  const create = async () => (await ask({ action: 'create' })) as BrowserNativeSurfaceState;
  return { host, window, windowEvents, documentEvents, pages, told, states, parked, ask, create };
}

const bounds = { x: 100, y: 50, width: 200, height: 100 };

test('a page is shown where the window says last, and nothing late is applied to it', async () => {
  const { ask, create, pages, parked, windowEvents } = createHost();
  const { webContentsId, epoch, url, visible } = await create();
  assert.deepEqual([url, visible, parked], ['about:blank', false, [true]]);
  const present = (sequence: number, place: object | null, of = epoch) =>
    ask({ action: 'present', webContentsId, epoch: of, sequence, bounds: place });
  assert.equal(((await present(5, bounds)) as BrowserNativeSurfaceState).visible, true);
  // Sequence 4 comes after 5 was accepted, so the page must stay where it was.
  assert.equal(await present(4, null), 'stale-surface');
  assert.deepEqual(pages[0]!.place, bounds);

  // The fake window still calls itself visible, so the hiding comes from the minimize handler
  // alone.
  windowEvents.fire('minimize', undefined);
  assert.equal(pages[0]!.place, null);
  windowEvents.fire('restore', undefined);
  assert.deepEqual(pages[0]!.place, bounds);

  const again = await create();
  // The second create keeps the one page, hides it and raises its epoch.
  assert.deepEqual([pages.length, pages[0]!.place, again.epoch > epoch], [1, null, true]);
  // Sequence 6 would be high enough, but it carries the old epoch; with the new one, 1 is
  // accepted.
  assert.equal(await present(6, bounds), 'stale-surface');
  assert.equal(((await present(1, bounds, again.epoch)) as BrowserNativeSurfaceState).visible, true);
  // The renewed create parks the page and the placement after it takes it out again.
  assert.deepEqual(parked.slice(-2), [true, false]);
});

test('two requests for the page of a tab get one page, and the later one gets the answer', async () => {
  const { ask, pages } = createHost();
  // Both requests wait for one page. By the time it is ready the epoch is 2, so the first is
  // stale.
  const [first, second] = await Promise.all([ask({ action: 'create' }), ask({ action: 'create' })]);
  assert.deepEqual([first, pages.length], ['stale-surface', 1]);
  assert.equal((second as BrowserNativeSurfaceState).epoch, 2);
});

test('a page loads only what a browser may, and ends with its tab and with the document of the window', async () => {
  const { ask, create, pages, states, documentEvents } = createHost();
  const { webContentsId } = await create();
  // The refused address must not show up in the list of loaded ones checked below.
  assert.equal(await ask({ action: 'navigate', webContentsId, url: 'file:///etc/passwd' }), 'bad-request');
  await ask({ action: 'navigate', webContentsId, url: 'https://example.com/' });
  assert.deepEqual(pages[0]!.loaded, ['https://example.com/']);
  // The first fake page has the id 10, so 99 names no page of this tab.
  assert.equal(await ask({ action: 'back', webContentsId: 99 }), 'stale-surface');
  assert.equal(await ask({ action: 'close', webContentsId }), null);
  assert.equal(await ask({ action: 'reload', webContentsId }), 'stale-surface');
  await create();
  // A new document in the window retires its pages, and the last published state is therefore
  // null.
  documentEvents.fire('did-navigate', { url: '' });
  assert.equal(states.at(-1), null);
  // A refusal comes back as an error text, while a success would be an object.
  assert.equal(typeof (await createHost({ authorizes: false }).ask({ action: 'create' })), 'string');
});

test('a press belongs to the page below it until its release; one that does not fit is taken back', async () => {
  const { host, ask, create, pages, told, window, windowEvents } = createHost();
  const { webContentsId, epoch } = await create();
  await ask({ action: 'present', webContentsId, epoch, sequence: 1, bounds });
  let sequence = 0;
  // Counts the sequence up at each call, so no message is refused for its age unless a test sets
  // that up.
  const input = (type: string, x: number, y: number, held = false, more = {}) => {
    const modifiers = held ? ['leftbuttondown'] : [];
    const rest = { button: 'left', clickCount: 0, modifiers, ...more };
    return host.input(1, { tabId: 'a', webContentsId, epoch, sequence: ++sequence, type, x, y, ...rest });
  };
  // Empties both records as it reads them, so each step is compared with its own effects alone.
  const took = () => [
    pages[0]!.input.splice(0).join(),
    told
      .splice(0)
      .map(({ type }) => type)
      .join(),
  ];

  // The rows build on each other and must keep their order: the drag out of the page and the
  // release there pass because the press before them opened a gesture. The page covers x from 100
  // to below 300, so 110 arrives as 10, 10 as -90, and a press at 300 is beside it.
  for (const [name, act, reached, cancelled] of [
    ['a move over the page', () => input('mouseMove', 110, 60), 'mouseMove 10 10', ''],
    ['a move elsewhere', () => input('mouseMove', 10, 60), '', ''],
    ['a drag from elsewhere', () => input('mouseMove', 110, 60, true), '', ''],
    ['a press', () => input('mouseDown', 110, 60, true), 'focus,mouseDown 10 10', ''],
    ['a drag out of the page', () => input('mouseMove', 10, 60, true), 'mouseMove -90 10', ''],
    ['the release there', () => input('mouseUp', 10, 60), 'mouseUp -90 10', ''],
    ['a second release', () => input('mouseUp', 110, 60), '', ''],
    ['a press beside the page', () => input('mouseDown', 300, 60, true), '', 'cancel'],
    ['a wheel without its turn', () => input('mouseWheel', 110, 60), '', ''],
    ['a wheel', () => input('mouseWheel', 110, 60, false, { deltaX: 0, deltaY: 5 }), 'mouseWheel 10 10', ''],
    ['an old message', () => host.input(1, { sequence: 1 }), '', ''],
  ] as const) {
    act();
    assert.deepEqual(took(), [reached, cancelled], name);
  }
  input('mouseDown', 110, 60, true);
  took();
  // The button is still down here, so losing the window's focus must cancel the press.
  windowEvents.fire('blur', undefined);
  assert.deepEqual(took(), ['', 'cancel']);
  window.focused = false;
  // The position fits, but a press in a window without focus is refused.
  assert.equal(input('mouseDown', 110, 60, true), false);
  await settled();
});

test('the window shows the cursor of the page, drawn ones too when they are small images', async () => {
  // The keyword after an image is used as the kind, and an unknown name becomes auto.
  for (const [style, cursor] of [
    ['grab', 'grab'],
    ['url("x.svg"), zoom-in', 'zoom-in'],
    ['-made-up', 'auto'],
  ] as const)
    assert.equal(nativeCursorKind(style), cursor);

  const png = Buffer.alloc(45);
  png.set([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82]);
  const identity = { tabId: 'a', webContentsId: 1, epoch: 1 };
  const show = (width: number) => {
    // Width and height are written at bytes 16 and 20 as 32-bit big-endian numbers, so the image
    // claims a size without holding any picture.
    png.writeUInt32BE(width, 16);
    png.writeUInt32BE(16, 20);
    // Supplies the image directly, so the test needs no network.
    const fetchImage = async () => `data:image/png;base64,${png.toString('base64')}`;
    return cursorState(identity, 'url("https://a/c.png") 3 4, help', { fetchImage });
  };
  const drawn = await show(32);
  // The hotspot 3, 4 comes from the two numbers behind the address in the cursor text.
  assert.deepEqual(drawn.type === 'custom-cursor' && [drawn.width, drawn.height, drawn.hotspot], [
    32,
    16,
    { x: 3, y: 4 },
  ]);
  // At 129 pixels wide the image is not used, and the keyword help takes its place.
  assert.deepEqual(await show(129), { ...identity, type: 'cursor', cursor: 'help' });
});
