/*
 * Tests the settings pages from the outside: a page is rendered with canned host answers, used by
 * its labels and roles, and judged by the visible text, the saved patches and the arguments the
 * host received. A few tests call plain functions or the document engine status directly. Queries
 * such as getByText throw when nothing matches, so a line with such a query alone is an assertion
 * too. Many tests first refuse a request and then accept it, to show that a refusal loses nothing.
 */
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import ChatTab from './chat/chat-tab.tsx';
import { DocumentEngineStatus } from './chat/document-engine-status.ts';
import { readWorkspaceStats, type StatsApi } from './general/workspace-stats.ts';
import { newRoleId } from './roles/role-id.ts';
import RolesTab from './roles/roles-tab.tsx';
import { renderPage } from './settings.fixture.tsx';
import ShortcutsTab from './shortcuts/shortcuts-tab.tsx';
import { TelemetrySection } from './audit/telemetry-section.tsx';
import WebTab from './web/web-tab.tsx';

// A page left in the document would give the next test's single-match queries a second match.
afterEach(cleanup);
/**
 * The async act also lets the promises started by the click settle, so the tests can look at the
 * result right after it.
 */
const click = (element: HTMLElement) => act(async () => fireEvent.click(element));

// The second argument holds the earlier numbers. Agents refuse to answer and keep their 7, while
// skills answer with one item and replace the 9. The tools add up over the cards: two on the first
// and none on the second, which has no tools field, make 2.
test('the workspace is counted piece by piece; what does not answer keeps its number', async () => {
  const refuse = async () => Promise.reject(new Error('not there'));
  const source = (enabled: boolean, state: string) => ({ enabled, status: { state } });
  const api = {
    listPluginUiExtensions: async () => [{}, {}],
    listPluginCards: async () => [{ tools: [1, 2] }, {}],
    listAgentProfiles: refuse,
    listSkills: async () => ({ skills: [1] }),
    listPersonaPromptSummaries: async () => ({ prompts: [] }),
    gitMarketplace: {
      // One source that is up to date is enough for online, even beside a broken one.
      listSources: async () => ({ ok: true, value: [source(true, 'broken'), source(true, 'up-to-date')] }),
    },
  } as unknown as StatsApi;
  const { lastSyncedAt, ...counts } = await readWorkspaceStats(api, { agentCount: 7, skillCount: 9 });
  assert.ok(lastSyncedAt);
  const expected = { pluginCount: 2, toolCount: 2, agentCount: 7, skillCount: 1, roleCount: 0 };
  assert.deepEqual(counts, { ...expected, marketplace: { configured: true, online: true } });
  // The state is good here but the source is not enabled, so the marketplace counts as neither
  // configured nor online.
  const off = { gitMarketplace: { listSources: async () => ({ ok: true, value: [source(false, 'up-to-date')] }) } };
  const { marketplace } = await readWorkspaceStats({ ...api, ...off }, {});
  assert.deepEqual(marketplace, { configured: false, online: false });
});

test('a role gets an id of its name', () => {
  // The name is lowercased, 'ö' and '!' fall away, and the run of spaces and hyphens becomes one
  // hyphen: 'my-rle' plus four characters.
  assert.match(newRoleId('  My -- Röle! '), /^my-rle-[0-9a-z]{4}$/);
  // Nothing of this name is left for an id, so 'persona' stands in. The next case cuts 60 letters
  // to 40.
  assert.match(newRoleId('번역가'), /^persona-[0-9a-z]{4}$/);
  assert.match(newRoleId('a'.repeat(60)), /^a{40}-[0-9a-z]{4}$/);
});

test('a role is written, and a refusal keeps what was typed', async () => {
  // Handed out one per save: the first is refused, the second accepted.
  const answers = [{ ok: false, error: 'x', message: 'No room.' }, { ok: true }];
  const { host } = await renderPage(RolesTab, {
    answers: {
      'qor:prompts:list': () => ({
        prompts: [{ id: 'critic', name: 'Critic', systemPromptAdd: 'Find faults.' }],
        templates: [],
      }),
      'qor:prompts:save': () => answers.shift() as never,
    },
  });
  await click(screen.getByRole('button', { name: 'Edit: Critic' }));
  fireEvent.change(screen.getByLabelText('Instructions'), { target: { value: 'Find more.' } });
  await click(screen.getByRole('button', { name: 'Save' }));
  screen.getByText('No room.');
  await click(screen.getByRole('button', { name: 'Save' }));
  // The editor closes only after the accepted save; it had to stay open for the second click on
  // Save to work.
  assert.equal(screen.queryByLabelText('Instructions'), null);
  const role = { id: 'critic', name: 'Critic', systemPromptAdd: 'Find more.' };
  // Both saves carry the same role, which proves that the refusal did not reset the typed
  // instructions.
  assert.deepEqual(host.argsOf('qor:prompts:save'), [[role], [role]]);
});

// Each row gives the name of the test, the answer of the host and the text expected for it. One
// part that was 'updated' is enough for a new overview, though the other was up to date. An empty
// project beside an up-to-date global part does not count as having no notes.
for (const [name, answer, text] of [
  ['is new', { ok: true, global: { status: 'up-to-date' }, project: { status: 'updated' } }, 'The overview is new.'],
  ['has no sources', { ok: true, global: { status: 'empty' } }, 'There are no notes to sum up yet.'],
  [
    'was up to date',
    { ok: true, global: { status: 'up-to-date' }, project: { status: 'empty' } },
    'The overview was up to date.',
  ],
  [
    'has nobody to write it',
    { ok: false, error: 'memory-consolidation-service-unavailable' },
    'Long-term memory is not available right now.',
  ],
] as const) {
  test(`the overview of the memory ${name}`, async () => {
    await renderPage(RolesTab, {
      answers: {
        'qor:prompts:list': () => ({ prompts: [], templates: [] }),
        'qor:memory:long-term:refresh': () => answer,
      },
    });
    await click(screen.getByRole('button', { name: 'Bring up to date' }));
    screen.getByText(text);
  });
}

test('keys are taken for a shortcut, or it is said why not', async () => {
  const { saved } = await renderPage(ShortcutsTab);
  // Starts the recording with a click, after which the button is found under its new name, and
  // sends one key press to it. The result is the text of the alert, or undefined if the keys were
  // taken.
  const press = async (keys: object) => {
    await click(screen.getByRole('button', { name: /^Search: / }));
    await act(async () => fireEvent.keyDown(screen.getByRole('button', { name: 'Search: Press keys…' }), keys));
    return screen.queryByRole('alert')?.textContent;
  };
  // Three refusals, each for another reason: J without a modifier, Alt+F4, and Ctrl+C. None of
  // them is saved, so the first entry in saved is Ctrl+J, written as 'CommandOrControl+J'.
  assert.match((await press({ key: 'j', code: 'KeyJ' }))!, /^Hold Ctrl/);
  assert.match((await press({ key: 'F4', code: 'F4', altKey: true }))!, /^The system/);
  assert.match((await press({ key: 'c', code: 'KeyC', ctrlKey: true }))!, /belong to/);
  assert.equal(await press({ key: 'j', code: 'KeyJ', ctrlKey: true }), undefined);
  assert.deepEqual(saved, [{ shortcuts: { bindings: { 'app.search': 'CommandOrControl+J' } } }]);
  await click(screen.getByRole('button', { name: 'Back to the usual keys: Search' }));
  // Going back to the usual keys saves null for the command instead of leaving its name out of the
  // patch.
  assert.deepEqual(saved[1], { shortcuts: { bindings: { 'app.search': null } } });
});

test('sounds and documents are set one by one; a refusal is told and changes nothing', async () => {
  const { saved, host } = await renderPage(ChatTab, {
    services: { accessibilitySignals: { preview: async () => Promise.reject(new Error('no sound')) } as never },
    answers: { 'qor:document-engine:status': () => ({ ok: true, state: { phase: 'absent' } }) },
  });
  // Looked up anew for each use, so the assertions read the element that is in the page at that
  // moment.
  const select = () => screen.getByLabelText<HTMLSelectElement>('An answer failed');
  await act(async () => fireEvent.change(select(), { target: { value: 'on' } }));
  assert.deepEqual([saved, select().value], [[{ system: { signalTurnFailed: 'on' } }], 'on']);
  await click(screen.getByRole('button', { name: 'Play the sound for “An answer failed”' }));
  screen.getByText('The sound could not be played.');
  // From here on each settings update is refused. The select must then show 'on' again, the last
  // value that was saved, and each of the two controls reports its own message.
  host.answer({ 'qor:settings:update': () => ({ ok: false, error: 'x' }) });
  await act(async () => fireEvent.change(select(), { target: { value: 'off' } }));
  await click(screen.getByRole('radio', { name: 'Offer a link' }));
  assert.deepEqual(
    [select().value, screen.getByRole('radio', { name: 'Show it' }).ariaChecked ?? 'true'],
    ['on', 'true'],
  );
  screen.getByText('The setting could not be saved.');
  screen.getByText('The setting could not be loaded or saved.');
});

test('an installation is followed until it ends; an answer to an older question is dropped', async (t) => {
  // Only setTimeout is faked. setImmediate stays real, and the test uses it below to let pending
  // promises finish.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Holds one open promise per question in the order asked, so that the test decides when each is
  // answered.
  const asked: ReturnType<typeof Promise.withResolvers<unknown>>[] = [];
  const status = () => {
    asked.push(Promise.withResolvers());
    return asked.at(-1)!.promise;
  };
  const engine = new DocumentEngineStatus({ status } as never);
  const answer = async (index: number, phase: string) => {
    asked[index]!.resolve({ ok: true, state: { phase } });
    await new Promise(setImmediate);
    return engine.getSnapshot()?.phase;
  };
  void engine.poll();
  void engine.poll();
  // Two polls are open. The answer to the first is out of date and leaves the snapshot undefined;
  // only the second sets the phase.
  assert.deepEqual([await answer(0, 'ready'), await answer(1, 'downloading')], [undefined, 'downloading']);
  // While the phase is 'downloading', 500 ms bring a third question. Its answer 'ready' ends the
  // following, so another 5000 ms add none.
  t.mock.timers.tick(500);
  assert.deepEqual([asked.length, await answer(2, 'ready')], [3, 'ready']);
  t.mock.timers.tick(5000);
  assert.equal(asked.length, 3);
  void engine.poll();
  asked[3]!.reject(new Error('gone'));
  await new Promise(setImmediate);
  // A question that fails keeps the last known phase and adds the error to it.
  assert.deepEqual(engine.getSnapshot(), { phase: 'ready', error: 'install-failed', failed: true });
});

test('a search engine that needs a key asks for it, and loses it once that is done', async () => {
  const { saved, host } = await renderPage(WebTab, {
    answers: {
      'qor:settings:has-web-api-key': () => true,
      'qor:settings:delete-web-api-key': () => ({ ok: false, error: 'x' }),
    },
  });
  // The key field is absent until the engine that needs a key is chosen.
  assert.equal(screen.queryByLabelText('Tavily API key'), null);
  await click(screen.getByRole('radio', { name: 'Tavily' }));
  assert.deepEqual(saved[0]?.webSearch, { provider: 'tavily' });
  const remove = () => click(screen.getByRole('button', { name: 'Remove key' }));
  // The first removal is refused, so the key still shows as stored; only the accepted one turns it
  // to missing.
  await remove();
  screen.getByText('Stored');
  host.answer({ 'qor:settings:delete-web-api-key': () => ({ ok: true }) });
  await remove();
  screen.getByText('Missing');
  await click(screen.getByRole('radio', { name: 'System Browser' }));
  // The system browser is saved under webView, not as a webSearch provider.
  assert.deepEqual(saved.at(-1), { webView: { preferredFlow: 'system-browser' } });
});

test('telemetry is off until the user turns it on; the address of crash reports waits for the reports', async () => {
  const { saved } = await renderPage(TelemetrySection, {
    answers: { 'qor:telemetry:allowed-hosts': () => ['a.test', 'b.test'] },
  });
  screen.getByText(/Allowed hosts: a\.test, b\.test\./);
  const address = screen.getByLabelText<HTMLInputElement>('Crash report endpoint');
  assert.equal(address.disabled, true);
  // Clicks the switches in page order: first telemetry, then crash reports. Each saves a patch of
  // its own, and the first also records that the question about telemetry was answered.
  for (const control of screen.getAllByRole('switch')) await click(control);
  assert.equal(address.disabled, false);
  assert.deepEqual(saved, [
    { telemetry: { enabled: true, telemetryPromptAnswered: true } },
    { telemetry: { crashReportingEnabled: true } },
  ]);
});
