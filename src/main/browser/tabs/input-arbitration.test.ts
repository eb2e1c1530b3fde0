/*
 * Sends input to a page that an agent controls and checks who has the tab afterwards. An agent's
 * mouse press has to be announced first, and each announcement covers one event. The table plays
 * short sequences; the last test reads what a watch has counted and when a new watch is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserGuestInput } from '../contracts.ts';
import { actor, openTabs } from './tab-authority.fixture.ts';

const input = (type: string, fromAgent: boolean, button = 0): BrowserGuestInput => ({
  ...{ type, x: 1, y: 1, button, fromAgent },
});

/**
 * The strings stand for calls that prepare the authority; an object is input that arrives at the
 * page.
 */
type Step = BrowserGuestInput | 'arm press' | 'arm release' | 'watch wheel';

// Which input takes a page from the agent that works there.
const cases: [string, Step[], 'agent-active' | 'human-paused'][] = [
  [
    "the agent's click",
    ['arm press', input('pointerdown', true), 'arm release', input('pointerup', true)],
    'agent-active',
  ],
  ["the user's click", [input('pointerdown', false)], 'human-paused'],
  ["the user's click instead of the agent's", ['arm press', input('pointerdown', false)], 'human-paused'],
  ['a press that nobody has announced', [input('pointerdown', true)], 'human-paused'],
  ['a second press', ['arm press', input('pointerdown', true), input('pointerdown', true)], 'human-paused'],
  ['another button than the announced one', ['arm press', input('pointerdown', true, 2)], 'human-paused'],
  ['a release from elsewhere', [input('pointerup', false)], 'agent-active'],
  ["a release of the user's in the middle of a click", ['arm press', input('pointerup', false)], 'human-paused'],
  ["the agent's typing", [input('keydown', true)], 'agent-active'],
  ["the user's typing", [input('keydown', false)], 'human-paused'],
  ["the agent's wheel", ['watch wheel', input('wheel', true)], 'agent-active'],
  ['a wheel that turns on', ['watch wheel', input('wheel', true), input('wheel', true)], 'human-paused'],
  ["the user's wheel", ['watch wheel', input('wheel', false)], 'human-paused'],
  ["the user's finger", [input('touchstart', false)], 'human-paused'],
];

// In the second press, for example, one `arm press` is used up by the first pointerdown. The next
// finds no announcement and pauses the agent, although it is marked as the agent's.
for (const [name, steps, mode] of cases) {
  test(`input in a page of an agent: ${name}`, async () => {
    const { tabs, agentTab } = openTabs();
    const tab = await agentTab('browser:1');
    const { id } = tab.guest!;
    tabs.acquireControl(tab, actor());
    let isWatched = false;
    for (const step of steps) {
      if (step === 'watch wheel') tabs.watchWheel(id);
      else if (typeof step === 'object') tabs.userInput(id, step);
      else {
        // One watch covers both press and release, so it is opened at the first announcement only.
        // Cases without one run unwatched.
        if (!isWatched) tabs.watchMouse(id);
        isWatched = true;
        tabs.armMouse(id, step === 'arm press' ? 'mouseDown' : 'mouseUp');
      }
    }
    assert.equal(tab.controlMode, mode);
  });
}

test('a watch proves what reached its page, and that nothing went elsewhere', async () => {
  const { tabs, agentTab } = openTabs();
  const [{ guest: page }, { guest: other }] = [await agentTab('browser:1'), await agentTab('browser:2')];
  const watch = tabs.watchMouse(page!.id);
  // A release cannot be announced before its press.
  assert.throws(() => tabs.armMouse(page!.id, 'mouseUp'), { message: 'invalid native mouse dispatch sequence' });
  tabs.armMouse(page!.id, 'mouseDown');
  const arming = { message: 'no available native mouse dispatch expectation' };
  // The first announced press has not arrived yet, so there is no room for another.
  assert.throws(() => tabs.armMouse(page!.id, 'mouseDown'), arming);
  tabs.userInput(page!.id, input('pointerdown', true));
  // Of these two presses on the other page only the one marked as the agent's counts as
  // `elsewhere`, which gives 1 and not 2.
  tabs.userInput(other!.id, input('pointerdown', true));
  tabs.userInput(other!.id, input('pointerdown', false)); // the user works beside the agent
  assert.deepEqual(watch.delivery(), { pressed: true, released: false, elsewhere: 1 });

  const busy = { message: 'another native pointer sequence is active in this window' };
  // The watch belongs to the whole window: it blocks a wheel on the other page too, until it is
  // stopped.
  assert.throws(() => tabs.watchWheel(other!.id), busy);
  watch.stop();
  const wheel = tabs.watchWheel(other!.id);
  tabs.userInput(other!.id, input('wheel', true));
  // A single wheel event both starts and ends the sequence. The new watch counts afresh, so the
  // earlier stray press is not in it.
  assert.deepEqual(wheel.delivery(), { started: true, ended: true, elsewhere: 0 });
  tabs.guestDestroyed(page!.id);
  assert.throws(() => tabs.watchMouse(page!.id), { message: 'no live native pointer recipient' });
});
