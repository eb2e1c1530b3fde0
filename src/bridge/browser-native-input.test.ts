/*
 * Runs installBrowserNativeInput against a hand-made document and pair of channels, so no browser
 * is needed. Each test builds its own fixture, fires events at it by type and x position, and
 * checks what was sent; hear plays the host's side. Hover, held press and sequence number carry
 * over from one event to the next within a fixture, so the order of the steps is part of what is
 * tested.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installBrowserNativeInput } from './browser-native-input.ts';
import type { Channels } from './channels.ts';

// Two pages side by side: below x = 100 the first, up to 200 the second, and nothing beyond.
function documentWithPages() {
  const surfaces = ['a', 'b'].map((tabId) => ({ tabId, webContentsId: 7, epoch: 1 }));
  const holes = surfaces.map((surface) => ({
    getAttribute: () => JSON.stringify(surface),
    style: { cursor: '' },
    closest: () => undefined as unknown,
  }));
  // An element finds itself through closest, which can only be wired once the object exists.
  for (const hole of holes) hole.closest = () => hole;
  const listeners = new Map<string, (event: object) => void>();
  const sent: Record<string, unknown>[] = [];
  let hear = (_state: unknown) => {};
  const document = {
    documentElement: { clientHeight: 600 },
    addEventListener: (type: string, listener: (event: object) => void) => void listeners.set(type, listener),
    // x = 50 gives index 0 and x = 150 index 1. x = 250 gives index 2, which has no element, so
    // the fallback reports that no page encloses the point.
    elementFromPoint: (x: number) => holes[Math.floor(x / 100)] ?? { closest: () => null },
    querySelectorAll: () => holes,
  } as unknown as Document;
  const channels = {
    send: (_channel: string, input: Record<string, unknown>) => void sent.push(input),
    subscribe: (_channel: string, listener: typeof hear) => {
      hear = listener;
      return () => {};
    },
  } as unknown as Channels;
  installBrowserNativeInput(channels, document);
  const fire = (type: string, clientX: number, event: object = {}) => {
    // Both ways of stopping an event set the same flag. The fields passed to fire are spread last,
    // so a step can override any default, even isTrusted.
    const done = { prevented: false, stopped: false };
    const mouse = { isTrusted: true, clientX, clientY: 5, button: 0, buttons: 0, detail: 0, deltaX: 0, deltaMode: 0 };
    const stop = () => (done.stopped = true);
    const calls = {
      preventDefault: () => (done.prevented = true),
      stopPropagation: stop,
      stopImmediatePropagation: stop,
    };
    listeners.get(type)!({ type, ...mouse, ...calls, ...event });
    return done;
  };
  // Taking empties the list, so each assertion sees only what was sent since the one before, while
  // the sequence numbers go on rising.
  const take = () => sent.splice(0).map(({ tabId, type, sequence }) => [sequence, tabId, type].join(' '));
  return { fire, take, sent, holes, hear: (state: unknown) => hear(state) };
}

const press = { buttons: 1, detail: 1 };

test('what the pointer does over a page goes on to it, and a press holds until its release', () => {
  const { fire, take } = documentWithPages();
  // The press at 50 makes page a the owner of the move and the release at 250, outside both pages.
  // Its mouseLeave is held back meanwhile and goes out as number 8, with the next press. That
  // press hits no page, so the held move and the release after it send nothing, even over page a.
  const steps: [type: string, x: number, event: object, sent: string[]][] = [
    ['mousemove', 250, {}, []],
    ['mousemove', 50, {}, ['1 a mouseMove']],
    ['mousemove', 150, {}, ['2 a mouseLeave', '3 b mouseMove']],
    ['mousemove', 250, {}, ['4 b mouseLeave']],
    ['mousedown', 50, press, ['5 a mouseDown']],
    ['mousemove', 250, press, ['6 a mouseMove']],
    ['mouseup', 250, {}, ['7 a mouseUp']],
    ['mousedown', 250, press, ['8 a mouseLeave']],
    ['mousemove', 50, press, []],
    ['mouseup', 50, {}, []],
    ['mousemove', 50, { isTrusted: false }, []],
  ];
  for (const [type, x, event, sent] of steps) {
    fire(type, x, event);
    assert.deepEqual(take(), sent, `${type} at ${x}`);
  }
});

test('wheel, buttons and keys travel in the terms of the page, and the window does nothing with them itself', () => {
  const { fire, sent } = documentWithPages();
  const wheel = fire('wheel', 50, { deltaY: 3, deltaMode: 1, shiftKey: true });
  assert.deepEqual(wheel, { prevented: true, stopped: true });
  fire('wheel', 50, { deltaY: -2.5 });
  fire('mousedown', 50, { button: 2, buttons: 2, detail: 4 });
  const told = sent.map(({ deltaY, button, clickCount, modifiers }) => ({ deltaY, button, clickCount, modifiers }));
  // Three lines at 16 pixels, with the sign turned, make -48. A fourth click is reported as 3, and
  // a press carries no deltaY at all.
  assert.deepEqual(told, [
    { deltaY: -48, button: 'left', clickCount: 0, modifiers: ['shift'] },
    { deltaY: 2.5, button: 'left', clickCount: 0, modifiers: [] },
    { deltaY: undefined, button: 'right', clickCount: 3, modifiers: ['rightbuttondown'] },
  ]);
  assert.deepEqual(fire('contextmenu', 50), { prevented: true, stopped: true });
  assert.deepEqual(fire('contextmenu', 250), { prevented: false, stopped: false });
});

test('the host takes a press back, and gives the pointer its look', () => {
  const { fire, take, hear, holes } = documentWithPages();
  const identity = { tabId: 'a', webContentsId: 7, epoch: 1 };
  fire('mousedown', 50, press);
  // The held press has sequence 1, so a cancel for 9 leaves it alone and the next move is still
  // sent. The cancel for 1 ends it, after which a held move has no owner.
  hear({ ...identity, type: 'cancel', sequence: 9 });
  fire('mousemove', 50, press);
  assert.deepEqual(take(), ['1 a mouseDown', '2 a mouseMove']);
  hear({ ...identity, type: 'cancel', sequence: 1 });
  fire('mousemove', 50, press);
  assert.deepEqual(take(), []);
  hear({ ...identity, type: 'cursor', cursor: 'pointer' });
  assert.deepEqual(
    holes.map(({ style }) => style.cursor),
    ['pointer', ''],
  );
  assert.throws(
    () => hear({ ...identity, type: 'cursor', cursor: 'hand' }),
    /^Error: invalid-native-browser-input-state$/,
  );
});
