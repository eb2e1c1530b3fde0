/*
 * Checks the settings requests from a window's side: a request goes in through ask or askRaw,
 * passes the handlers that registerSettingsIpc installs, and its effects are read from the
 * settings service, the messages the windows heard, the audit and the recorded startup calls. Each
 * test opens its own domain over a temporary home. Tests of overlapping requests use slowReviewer
 * and subscriptions, whose work stays pending until the test resolves it, so the order of events
 * is fixed by promises and not by timers.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import { CHANNELS } from '../../../contract/channels.ts';
import type { AppSettings, AppSettingsPatch } from '../../../shared/app-settings.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { SETTINGS } from '../../../shared/ipc-channels.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { openSettings } from '../../settings/settings-service.fixture.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerSettingsIpc, type SettingsNeeds } from './register-settings-ipc.ts';
import type { SubscriptionRuntimes } from './register-subscription-requests.ts';

const { settings } = CHANNELS;

/**
 * `services` is spread last, so a test can replace the settings service or the desktop too.
 * `startup` keeps the calls in order: a shortcut call leaves its bindings, a launch call leaves
 * the launch settings, so one run of both adds two entries.
 */
function openDomain(t: TestContext, services: Partial<SettingsNeeds> = {}) {
  const settingsService = openSettings(temporaryHome(t));
  const windows = openTestWindows();
  const links = {};
  const startup: unknown[] = [];
  const desktop = {
    ...windows.context.desktop,
    startup: {
      applyShortcutSettings: (shortcuts: AppSettings['shortcuts']) => void startup.push(shortcuts.bindings),
      applyLaunchAtStartup: async (launch: object) => void startup.push(launch),
    },
  };
  registerSettingsIpc({ ...windows.context, settingsService, desktop, ...services }, links);
  return { ...windows, settingsService, startup };
}

const layout = { version: 2, tree: { kind: 'leaf', chatGroupId: 'main' }, focusedId: 'main', surfaces: {} };
const lists = { panelOpenIds: [], thumbnailOpenIds: [], sideTabs: {}, openSurfaces: [] };

// Each row is a change with the code that refuses it. An owned section is refused even when its
// value is undefined, as the row for upstreamProxy shows: having the key is enough there.
for (const [change, error] of [
  ['text', 'invalid-input'],
  [{ a2aRemote: {} }, 'a2a-remote-settings-main-owned'],
  [{ upstreamProxy: undefined }, 'upstream-proxy-settings-main-owned'],
  [{ appliedMigrations: [] }, 'applied-migrations-main-owned'],
  [{ marketplace: { installedLanguagePacks: [] } }, 'legacy-marketplace-lists-main-owned'],
  [{ permissions: {} }, 'invalid-owner-away-auto-skip'],
  [{ permissions: { ownerAwayAutoSkipMinutes: 5, mode: 'allow' } }, 'invalid-owner-away-auto-skip'],
  [{ permissions: { ownerAwayAutoSkipMinutes: 2.5 } }, 'invalid-owner-away-auto-skip'],
  [{ shortcuts: { bindings: { 'no.such': 'F1' } } }, 'invalid-shortcut-binding'],
  [{ chat: { processingDisplayLevel: 'all' } }, 'invalid-processing-display-level'],
  [{ llm: { activeChatRuntime: { kind: 'api' } } }, 'active-chat-runtime-requires-subscription-selection'],
  [{ llm: { vendors: { 'azure-foundry': { baseUrl: 7 } } } }, 'invalid-foundry-endpoint'],
  [{ llm: { vendors: { 'azure-foundry': { baseUrl: 'https://azure.example' } } } }, 'invalid-foundry-endpoint'],
  [{ system: { mainLayout: { version: 9 } } }, 'invalid-input'],
] as const) {
  // JSON drops undefined values, so the title of the upstreamProxy row shows an empty object.
  test(`the change ${JSON.stringify(change)} is refused and changes nothing`, async (t) => {
    const { askRaw, settingsService, main } = openDomain(t);
    const before = settingsService.getAll();
    const answer = (await askRaw(settings.update, [change])) as { error: string };
    // Besides the code, the whole settings are compared with the copy from before, and the main
    // window must have heard nothing: a refusal returns before anything is written or announced.
    assert.deepEqual([answer.error, settingsService.getAll(), main.heard], [error, before, []]);
  });
}

test('only the main window writes its layout, and a font that closes its style fails the request', async (t) => {
  const { askRaw, second, settingsService } = openDomain(t);
  // The stored layout is compared with this object exactly, so it has to be complete: a default
  // filled in by parsing would fail the test.
  const mainLayout = { ...layout, ...lists };
  const refused = await askRaw(settings.update, [{ system: { mainLayout } }], second);
  assert.deepEqual(refused, { ok: false, error: 'bad-request' });
  await askRaw(settings.update, [{ system: { mainLayout } }]);
  assert.deepEqual(settingsService.get('system').mainLayout, mainLayout);
  const font = { appearance: { terminalFont: { family: 'a; } body {' } } };
  // Unlike the refusals above, this one rejects the request instead of answering with an error
  // code.
  await assert.rejects(askRaw(settings.update, [font]), { message: 'Invalid terminal font family' });
});

/** A reviewer whose builds take as long as the test wants. */
function slowReviewer() {
  const builds: PromiseWithResolvers<void>[] = [];
  const waiting: (() => void)[] = [];
  let isOpen = false;
  return {
    builds,
    // The build is listed before a waiter is woken, so that begun finds the new length when it
    // looks again. After open() a build is still counted but no longer waits.
    rewireReviewerAgent: async () => {
      const build = Promise.withResolvers<void>();
      builds.push(build);
      waiting.shift()?.();
      if (!isOpen) await build.promise;
    },
    async begun(count: number): Promise<void> {
      // Resolves at once if that many builds have begun. A wake-up only tells that one more began,
      // hence the loop: begun(2) goes back to waiting after the first.
      while (builds.length < count) await new Promise<void>((resolve) => void waiting.push(resolve));
    },
    // Builds that have begun hang on their own promises and are resolved here; those that begin
    // later look at the flag.
    open() {
      isOpen = true;
      for (const { resolve } of builds) resolve();
    },
  };
}

/**
 * Sets the provider and its model in one change: choose('claude', 'a') gives provider 'claude' and
 * vendors.claude.model 'a'.
 */
const choose = (provider: AppSettings['llm']['provider'], model: string): AppSettingsPatch => ({
  llm: { provider, vendors: { [provider]: { model } } },
});
const chosen = ({ llm }: AppSettings) => [llm.provider, llm.vendors[llm.provider]?.model];
/**
 * Takes the latest update a window heard, since earlier ones may carry an older state. It throws
 * if there was none.
 */
const lastHeard = ({ heard }: { heard: { channel: string; payload: unknown }[] }) =>
  chosen(heard.findLast(({ channel }) => channel === SETTINGS.updated)!.payload as AppSettings);

test('of changes at once the last one holds everywhere: models, reviewer, windows and answers', async (t) => {
  const reviewer = slowReviewer();
  const reviewed: unknown[] = [];
  const provided: unknown[] = [];
  const domain = openDomain(t, {
    rewireReviewerAgent: async () => {
      const route = chosen(domain.settingsService.getAll()); // read when the build begins, installed when it ends
      await reviewer.rewireReviewerAgent();
      reviewed.push(route);
    },
    sideChatConversationLoop: {
      refreshProvider: async () => void provided.push(chosen(domain.settingsService.getAll())),
    },
  });
  const { ask, main, second, settingsService } = domain;

  const first = ask(settings.update, choose('claude', 'a'));
  // The first build now hangs with claude and 'a', so the three changes below are sure to arrive
  // while it runs.
  await reviewer.begun(1);
  const others = [
    ask(settings.update, choose('ollama', 'b')),
    ask(settings.update, { llm: { streamSmoothing: 'word' } }), // knows nothing of the model that is being checked
    ask(settings.update, choose('gemini', 'c')),
  ];
  reviewer.open();
  const answers = (await Promise.all([first, ...others])) as AppSettings[];

  const expected = ['gemini', 'c'];
  assert.deepEqual(chosen(settingsService.getAll()), expected);
  // The first build took claude with 'a'. The changes that came meanwhile share the second, which
  // reads the settings when it begins and so finds gemini with 'c', never ollama.
  assert.deepEqual([reviewed.at(-1), reviewed.length], [expected, 2], 'one build for all that came during the first');
  assert.deepEqual(provided.at(-1), expected);
  for (const window of [main, second]) assert.deepEqual(lastHeard(window), expected);
  // Answers are read from the settings when a request ends, so even the first, which asked for
  // claude, is told gemini.
  for (const answer of answers) assert.deepEqual(chosen(answer), expected);
});

test('models that the reviewer cannot follow are taken back, unless the user has gone on', async (t) => {
  const reviewer = slowReviewer();
  const { ask, settingsService, main } = openDomain(t, { rewireReviewerAgent: reviewer.rewireReviewerAgent });
  // Counts builds from 1, as begun does, and waits for the build because its promise does not
  // exist before.
  const fail = async (build: number) => {
    await reviewer.begun(build);
    reviewer.builds[build - 1]!.reject(new Error('no such model'));
  };
  const refusal = { ok: false, error: 'reviewer-rewire-failed', message: 'no such model' };

  const alone = ask(settings.update, choose('claude', 'a'));
  await fail(1);
  await reviewer.begun(2); // once more, with the models from before
  reviewer.builds[1]!.resolve();
  assert.deepEqual(await alone, refusal);
  // A fresh home starts with openai and an empty model, and the rollback restores just that. The
  // window hears it last because the announcement follows the rollback.
  assert.deepEqual(
    [chosen(settingsService.getAll()), lastHeard(main)],
    [
      ['openai', ''],
      ['openai', ''],
    ],
  );

  // Here ollama is chosen while build 3 for claude still runs. When that build fails, goBack finds
  // other models than the refused ones and leaves them alone, so build 4 is for ollama. The
  // overtaken request is still told of its failure.
  const overtaken = ask(settings.update, choose('claude', 'a'));
  await reviewer.begun(3);
  const later = ask(settings.update, choose('ollama', 'b'));
  await fail(3);
  await reviewer.begun(4);
  reviewer.builds[3]!.resolve();
  assert.deepEqual([await overtaken, chosen((await later) as AppSettings)], [refusal, ['ollama', 'b']]);
  assert.deepEqual(lastHeard(main), ['ollama', 'b']);
});

test('a change of the look builds no reviewer and touches neither shortcuts nor the start at login', async (t) => {
  const reviewer = slowReviewer();
  const { ask, startup } = openDomain(t, { rewireReviewerAgent: reviewer.rewireReviewerAgent });
  assert.equal(((await ask(settings.update, { appearance: { zoomLevel: 1 } })) as AppSettings).appearance.zoomLevel, 1);
  assert.deepEqual([reviewer.builds, startup], [[], []]);
  await ask(settings.update, { system: { launchAtStartup: true } });
  // One run applies both parts, first the shortcut bindings, which are empty here, then the launch
  // settings. The zoom change left no entry because startupSettings gave the same string before
  // and after it.
  assert.deepEqual(startup, [{}, { launchAtStartup: true, launchMinimized: false }]);
});

test('keys are stored under their vendor, told as present and never shown; a server of the user needs none', async (t) => {
  const domain = openDomain(t);
  const { ask, askRaw, settingsService, audit } = domain;
  // Without a vendor the question is about the provider in use, which is openai at the start.
  assert.equal(await ask(settings.hasApiKey), false);
  assert.deepEqual(await ask(settings.setApiKey, 'openai', ' sk-secret-1 '), { ok: true });
  assert.equal(await settingsService.getSecret('llm.apiKey.openai'), 'sk-secret-1');
  assert.deepEqual([await ask(settings.hasApiKey), await ask(settings.hasApiKey, 'claude')], [true, false]);
  // Vendors that are unknown, shaped like a path or absent are refused, and so are keys that are
  // blank, span two lines or are not text.
  for (const [vendor, key] of [
    ['../x', 'k'],
    ['marketplace:none', 'k'],
    ['openai', ' '],
    ['openai', 'a\nb: c'],
    ['openai', 7],
    [undefined, 'k'],
  ]) {
    assert.equal(((await askRaw(settings.setApiKey, [vendor, key])) as { ok: boolean }).ok, false);
  }
  assert.deepEqual(await ask(settings.setWebApiKey, 'tavily', 'tv-secret'), { ok: true });
  assert.equal(await settingsService.getSecret('web.apiKey.tavily'), 'tv-secret');
  await ask(settings.update, choose('ollama', ''));
  // Neither key may turn up in what windows can read, in what they heard, in the audit or in the
  // settings file on disk.
  const shown = JSON.stringify([await ask(settings.get), domain.main.heard, audit]);
  assert.doesNotMatch(shown + readFileSync(settingsService.settingsPath, 'utf8'), /secret-1|tv-secret/);
  await ask(settings.deleteApiKey, 'openai');
  // The key of openai is gone, yet the question without a vendor is answered with yes: ollama has
  // been in use since the update above and needs no key.
  assert.deepEqual([await ask(settings.hasApiKey, 'openai'), await ask(settings.hasApiKey)], [false, true]);
});

/** The first check takes until the test ends it. */
function subscriptions() {
  const [begun, end] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let isFirst = true;
  const statusOf = (provider: string) => ({
    provider,
    runtime: 'ready',
    connection: 'connected',
    capabilities: { chat: true },
  });
  const service = {
    // isFirst is cleared before the wait, so a second check that overlaps the first gets through
    // while the first is still held.
    verify: async (provider: string) => {
      begun.resolve();
      if (isFirst) {
        isFirst = false;
        await end.promise;
      }
      return statusOf(provider);
    },
    listModels: async (provider: string) => ({ status: statusOf(provider), models: [{ id: 'm' }] }),
    // A sign-out cannot succeed with this service. The overtaking test below shows that the
    // attempt alone stops a plan whose check is pending.
    logout: async () => Promise.reject(new CodedError('subscription-logout-not-supported')),
  };
  const getSubscriptionRuntimes = async () => service as unknown as SubscriptionRuntimes;
  return { begun: begun.promise, end: end.resolve, getSubscriptionRuntimes };
}

// A model name of 201 characters is answered like a plan that cannot chat, while 'other', which is
// merely not in the service's list, gets the error about the model.
for (const [args, error] of [
  [['copilot'], 'subscription-provider-not-supported'],
  [['chatgpt-plan'], 'subscription-chat-unavailable'],
  [['kimi-code', 'm'], 'subscription-chat-unavailable'],
  [['codex', 'x'.repeat(201)], 'subscription-chat-unavailable'],
  [['codex', 'other'], 'subscription-model-not-supported'],
] as const) {
  test(`${args.join(' with ').slice(0, 30)} is not used for chat`, async (t) => {
    const { end, getSubscriptionRuntimes } = subscriptions();
    // Nothing overlaps here, so the first check is released beforehand; a request that reached it
    // would otherwise stay unanswered.
    end();
    const { askRaw, settingsService, audit } = openDomain(t, { getSubscriptionRuntimes });
    const answer = (await askRaw(settings.subscriptionUseForChat, args)) as { error: string };
    assert.equal(answer.error, error);
    assert.deepEqual(settingsService.get('llm').activeChatRuntime, { kind: 'api' });
    assert.equal((JSON.parse(audit.at(-1)!.input) as { outcome: string }).outcome, 'rejected');
  });
}

for (const [name, overtake, expected] of [
  ['another plan', settings.subscriptionUseForChat, { kind: 'subscription', provider: 'claude-code' }],
  ['the keys', settings.subscriptionUseApiForChat, { kind: 'api' }],
  ['a sign-out', settings.subscriptionLogout, { kind: 'api' }],
] as const) {
  test(`a plan that is still being checked does not replace ${name} that came later`, async (t) => {
    const { begun, end, getSubscriptionRuntimes } = subscriptions();
    const { ask, askRaw, settingsService, main } = openDomain(t, { getSubscriptionRuntimes });
    const first = ask(settings.subscriptionUseForChat, 'codex', 'm');
    // The codex plan must be inside its check before the later request goes out, or the two would
    // not overlap. Once end() releases it, it has to notice that it was overtaken and fail without
    // writing its choice.
    await begun;
    await askRaw(overtake, ['claude-code']);
    end();
    assert.equal(((await first) as { error: string }).error, 'subscription-operation-failed');
    assert.deepEqual(settingsService.get('llm').activeChatRuntime, expected);
    if (overtake !== settings.subscriptionLogout) {
      assert.deepEqual((main.heard.at(-1)!.payload as AppSettings).llm.activeChatRuntime, expected);
    }
  });
}

test('without any such program a plan says so instead of seeming signed out', async (t) => {
  const { ask } = openDomain(t);
  const refusal = { ok: false, error: 'subscription-runtime-not-configured' };
  assert.deepEqual(await ask(settings.subscriptionRuntimeStatus, 'codex'), refusal);
  assert.deepEqual(await ask(settings.subscriptionUseForChat, 'codex'), refusal);
});
