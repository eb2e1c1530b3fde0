import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { TourState } from '../../../contract/types/onboarding.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import type { OnboardingCard } from './proposals.ts';
import { registerOnboardingIpc } from './register-onboarding-ipc.ts';

const { onboarding, tour } = CHANNELS;

const copy = (headline: string) => ({ headline, body: 'b', actionLabel: 'Go', composerPrompt: 'Do it' });
const highlight = (id: string, priority?: number, locale = 'en') => ({
  id,
  copy: { [locale]: copy(id) },
  action: { kind: 'open' },
  ...(priority !== undefined && { priority }),
});
const card = (id: string, block: OnboardingCard['onboarding'], more: Partial<OnboardingCard> = {}): OnboardingCard => ({
  id,
  loadStatus: 'loaded',
  active: true,
  onboarding: block,
  ...more,
});
/**
 * Out of order on purpose, with entries that must not appear: a highlight only in Korean, a card
 * that is not active, one that failed to load, and one whose highlight id looks like a path.
 */
const cards = [
  card('z', { highlights: [highlight('late', 200), highlight('b'), highlight('a'), highlight('ko-only', 1, 'ko')] }),
  card(
    'mail',
    { highlights: [highlight('b')], firstTask: { locales: { en: copy('first') }, priority: 9 } },
    { name: 'Mail' },
  ),
  card('off', { highlights: [highlight('x')] }, { active: false }),
  card('broken', { highlights: [highlight('x')] }, { loadStatus: 'failed' }),
  card('odd', { highlights: [highlight('../x')] }),
];

function start(features = {}) {
  const windows = openTestWindows();
  registerOnboardingIpc({
    ...windows.context,
    settingsService: { get: () => features as never },
    pluginRuntime: { listPluginCards: () => cards },
  });
  // Reduces a list of proposals to its keys; an answer without one, such as an error, comes back
  // whole and so shows up in the failed comparison.
  const keys = (answer: object) =>
    'pending' in answer ? (answer.pending as { key: string }[]).map(({ key }) => key) : answer;
  return { ...windows, keys };
}

test('proposals come in one order; an answer holds for good, "later" until the next start', async (t) => {
  temporaryHome(t);
  const { ask, keys, main, second } = start();
  // Priority comes first: the first task has 9, late has 200, and those without a priority fall
  // between. Ties go by plugin and then by id, so z:a precedes z:b although the card lists them
  // the other way round. The request for en-GB is served from the en texts.
  const all = ['mail:first-task', 'mail:b', 'z:a', 'z:b', 'z:late'];
  assert.deepEqual(keys(await ask(onboarding.listPending, { locale: 'en-GB' })), all);
  const shown = main.heard[0]?.payload as Record<string, unknown>;
  assert.deepEqual([shown.id, shown.pluginDisplayName, shown.title], ['proposal:mail:first-task', 'Mail', 'first']);
  assert.deepEqual(shown.source, {
    kind: 'proposal',
    pluginId: 'mail',
    proposalId: 'first-task',
    action: { kind: 'composer', prompt: 'Do it' },
  });
  const answer = (key: string, disposition: 'never' | 'later') =>
    ask(onboarding.answer, { key, disposition, locale: 'en' });
  // Sent together, so that the two answers overlap; the next list shows that neither was lost.
  await Promise.all([answer('mail:first-task', 'later'), answer('mail:b', 'never')]);
  assert.deepEqual(keys(await answer('z:a', 'later')), ['z:b', 'z:late']);
  // Proposals are shown in the main window only.
  assert.deepEqual(second.heard, []);
  // After the restart the two put off with later are back, while mail:b, answered with never,
  // stays away.
  assert.deepEqual(keys(await start().ask(onboarding.listPending)), ['mail:first-task', 'z:a', 'z:b', 'z:late']);
});

// The last key is well formed, so there the disposition alone is refused. The first request lacks
// both, and the key is the one reported.
for (const [request, error] of [
  [undefined, 'invalid-proposal-key'],
  [{ key: 'mail', disposition: 'never' }, 'invalid-proposal-key'],
  [{ key: 'a:__proto__/x', disposition: 'never' }, 'invalid-proposal-key'],
  [{ key: 'mail:b', disposition: 'perhaps' }, 'invalid-disposition'],
] as const) {
  test(`the answer ${JSON.stringify(request)} is refused`, async (t) => {
    temporaryHome(t);
    assert.equal(((await start().askRaw(onboarding.answer, [request])) as { error: string }).error, error);
  });
}

const stateOf = (answer: object) => ('state' in answer ? (answer.state as TourState) : undefined);

test('a tour that was left stays left when the user goes on another one', async (t) => {
  temporaryHome(t);
  const { ask, askRaw, main, second } = start();
  assert.deepEqual(stateOf(await ask(tour.getState))?.completedScenarios, []);
  await ask(tour.dismiss, { scenarioId: 'first-boot' });
  // The scenario that was dismissed counts as completed too, and finishing another one adds to the
  // list without replacing it. Afterwards dismissedAt is null.
  const state = stateOf(await ask(tour.markComplete, { scenarioId: 'panes' }));
  assert.deepEqual(state, {
    completedScenarios: ['first-boot', 'panes'],
    lastSeenScenario: 'panes',
    dismissedAt: null,
  });
  // A fresh start reads the same state back, so it was written to the home.
  assert.deepEqual(stateOf(await start().ask(tour.getState)), state);

  for (const channel of [tour.start, tour.dismiss, tour.markComplete]) {
    assert.equal(((await askRaw(channel, [{ scenarioId: '' }])) as { error: string }).error, 'invalid-scenario-id');
  }
  // Neither the refused requests nor dismissing and completing a tour send anything to the main
  // window.
  assert.deepEqual(main.heard, []);
  await ask(tour.start, { scenarioId: 'panes' });
  // A start is told to both windows, and just once, unlike a proposal.
  for (const { heard } of [main, second])
    assert.deepEqual(heard, [{ channel: tour.start, payload: { scenarioId: 'panes' } }]);
});

test('who knew the application before sees no first tour; a damaged state is neither guessed nor overwritten', async (t) => {
  const home = temporaryHome(t);
  const { ask } = start({ onboardingCompleted: true });
  // Nothing has been stored yet, so the completed first tour comes from the setting alone.
  assert.deepEqual(stateOf(await ask(tour.getState))?.completedScenarios, ['first-boot']);
  mkdirSync(join(home, 'onboarding'), { recursive: true });
  // Cut off in the middle, so that it does not parse as JSON.
  writeFileSync(join(home, 'onboarding/tour-state.json'), '{"completedScenarios":');
  assert.deepEqual(await ask(tour.getState), { ok: false, error: 'read-failed', message: 'Unable to read tour state' });
  // The change has to fail as well: starting over from an empty state would wipe out what the
  // damaged file still holds.
  assert.equal(((await ask(tour.dismiss, { scenarioId: 'x' })) as { error: string }).error, 'write-failed');
});
