/*
 * Runs the first-run store against a made-up API and compares the calls it makes, in their order,
 * with those expected. A helper builds the store for one kind of user, waits for its start and
 * returns it with the list of calls. The table covers the start alone, the last test what the end
 * of a tour sets off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TourState } from '../../../contract/types/onboarding.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { FirstRunTour } from './first-run-tour.ts';

interface Given {
  tour?: Partial<TourState> | 'unreadable' | 'broken';
  onboardingCompleted?: boolean;
  keys?: string[];
  cannotAskForKeys?: boolean;
  startFails?: boolean;
}

async function begin({ tour = {}, onboardingCompleted = false, keys = [], cannotAskForKeys, startFails }: Given) {
  const did: string[] = [];
  const state = { completedScenarios: [], lastSeenScenario: null, dismissedAt: null };
  const settings = { ...DEFAULT_SETTINGS, features: { ...DEFAULT_SETTINGS.features, onboardingCompleted } };
  const store = new FirstRunTour({
    locale: () => 'ko',
    api: {
      getSettings: async () => settings as AppSettings,
      tour: {
        getState: async () => {
          // 'broken' rejects while 'unreadable' answers with ok false; the store takes both as no
          // state and looks at the settings instead.
          if (tour === 'broken') throw new Error('no handler');
          return tour === 'unreadable'
            ? { ok: false, error: 'read-failed' }
            : { ok: true, state: { ...state, ...tour } };
        },
        start: async (scenarioId: string) => {
          did.push(`tour ${scenarioId}`);
          if (startFails) throw new Error('no window');
          return { ok: true, scenarioId };
        },
      } as never,
      onboarding: {
        listPending: async (locale: string) => {
          did.push(`proposals ${locale}`);
          return { ok: true, pending: [] };
        },
      } as never,
      ...(!cannotAskForKeys && {
        hasApiKey: async (vendor?: string) => {
          // One provider that cannot be asked must not hide the key of another, so the store has
          // to take this failure as no key for this one alone.
          if (vendor === 'openai') throw new Error('locked');
          // Asked without a name, the store means the chosen provider, which a test gives as
          // 'chosen'.
          return keys.includes(vendor ?? 'chosen');
        },
      }),
    },
  });
  await store.begin();
  return { store, did };
}

const TOUR = ['tour first-boot'];
const PROPOSALS = ['proposals ko'];
for (const [name, given, expected] of [
  ['a new user is shown around', {}, TOUR],
  ['who completed the tour gets proposals', { tour: { completedScenarios: ['first-boot'] } }, PROPOSALS],
  ['who left it too', { tour: { lastSeenScenario: 'first-boot', dismissedAt: '2026-01-01' } }, PROPOSALS],
  ['a key for any provider is enough to know the way', { keys: ['groq'] }, []],
  ['an unreadable state never replays the tour', { tour: 'unreadable' }, []],
  ['nor does a failing one', { tour: 'broken' }, []],
  ['then the older setting counts', { tour: 'broken', onboardingCompleted: true }, PROPOSALS],
  ['where keys cannot be asked for, nobody is new', { cannotAskForKeys: true }, []],
] as [string, Given, string[]][]) {
  test(name, async () => assert.deepEqual((await begin(given)).did, expected));
}

test('proposals come after the tour that was started here was completed, once', async () => {
  const { store, did } = await begin({});
  store.end('completed');
  // The second end changes nothing, as the first has already given up the claim on the tour.
  // listPending is called within end() itself, so its entry is there without waiting.
  store.end('completed');
  assert.deepEqual(did, [...TOUR, ...PROPOSALS]);
  assert.equal(store.getSnapshot().documentEngineOnboardingOpen, true);

  // Three ways to no proposals: the tour was dismissed, it failed to start, or a key kept it from
  // starting. In the latter two the store does not own a tour, so even 'completed' is passed over.
  for (const given of [{}, { startFails: true }, { keys: ['chosen'] }]) {
    const other = await begin(given);
    other.store.end(given === undefined || 'startFails' in given || 'keys' in given ? 'completed' : 'dismissed');
    assert.ok(!other.did.includes(PROPOSALS[0]!));
    assert.equal(other.store.getSnapshot().documentEngineOnboardingOpen, false);
  }
});
