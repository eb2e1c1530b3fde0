/*
 * Installs the bridge over a fake host and checks what the page is given and what goes out to the
 * main process. The fake answers by channel, records requests for sent and argsOf, and plays the
 * main process through fire. The failing starts call the installer directly to see which names
 * were exposed. The case about the root element skips the installer and applies a look to a
 * happy-dom document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Window } from 'happy-dom';
import { createFakeHost, type FakeAnswers, installFakeHost } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import { LINK_WINDOW_SHELL_ARGUMENT } from '../contract/bridge-setup.ts';
import type { InitialAppearanceResponse } from '../contract/types/settings.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../shared/app-settings.ts';
import { DEFAULT_APPEARANCE } from '../shared/appearance.ts';
import { SETTINGS } from '../shared/ipc-channels.ts';
import { applyInitialAppearance } from './initial-appearance.ts';
import { installHostDocumentPreload } from './install.ts';

const { initialAppearance } = CHANNELS.settings;
/**
 * Builds an answer that is valid but for what a case changes. The second argument replaces the
 * default whole, so looks({}, {}) has no glass state at all.
 */
const looks = (change: object, answer: object = { glass: 'on' }): FakeAnswers => ({
  [initialAppearance]: () =>
    ({ ok: true, appearance: { ...DEFAULT_APPEARANCE, ...change }, ...answer }) as InitialAppearanceResponse,
});
/**
 * The spread in looks is shallow, so the other terminal font fields have to be carried over here.
 */
const terminalFont = (change: object) => ({ terminalFont: { ...DEFAULT_APPEARANCE.terminalFont, ...change } });

test('a page finds eight globals, and the permission groups stand under qor', () => {
  const { globals, sent } = installFakeHost();
  assert.deepEqual(Object.keys(globals), [
    '__qorInitialAppearance',
    'qorApi',
    '__qorDevMode',
    'qorHost',
    'qorPlatform',
    'qorWindow',
    'qorDrop',
    'qor',
  ]);
  // Checks identity: the object on the global is the very one that the installer returned.
  assert.equal((globalThis as { qorApi?: unknown }).qorApi, globals.qorApi);
  assert.equal('permission' in globals.qorApi, false);
  // Building the surfaces must send nothing of its own; the one request is for the appearance.
  assert.deepEqual(sent, [{ channel: initialAppearance, args: [] }]);
});

test('a link window asks for no appearance and has the rest', () => {
  const { globals, sent } = installFakeHost({}, { arguments: [LINK_WINDOW_SHELL_ARGUMENT] });
  assert.equal(globals.__qorInitialAppearance, null);
  assert.ok(globals.qorApi.getSettings);
  // An empty list shows that the question was never put, not merely that its answer was ignored.
  assert.deepEqual(sent, []);
});

// Each row spoils one thing in the answer, and the message tells which check stopped the start. A
// UI font of null fails since only undefined counts as absent.
for (const [name, answers, message] of [
  [
    'a refusal',
    { [initialAppearance]: () => ({ ok: false, error: 'unauthorized-frame' }) },
    'Initial appearance unavailable',
  ],
  ['no glass state', looks({}, {}), 'Invalid initial appearance glass flag'],
  ['an old schema', looks({ schemaVersion: 2 }), 'Invalid initial appearance'],
  ['a light scheme for the dark', looks({ darkScheme: 'github-light' }), 'Invalid initial appearance'],
  ['a tiny terminal font', looks(terminalFont({ size: 7 })), 'Invalid initial appearance'],
  ['a family that is no family', looks(terminalFont({ family: 'Menlo, default' })), 'Invalid initial appearance'],
  ['an empty UI font', looks({ font: null }), 'Invalid initial appearance font'],
  ['an unknown font scale', looks({ font: { sizeScale: 1.25 } }), 'Invalid initial appearance font'],
] as [string, FakeAnswers, string][]) {
  test(`${name} gives the page no bridge at all`, () => {
    const exposed: string[] = [];
    // Exposing only notes the name, so a bridge handed over in part would show up in the list.
    const globals = { hostLink: createFakeHost(answers).link, exposeInPage: (key: string) => void exposed.push(key) };
    const setup = { platform: 'linux', arguments: [], environment: {} };
    // Given an Error, assert.throws compares the message too, so a throw for another reason fails
    // the case.
    assert.throws(() => installHostDocumentPreload(globals, setup), new Error(message));
    assert.deepEqual(exposed, []);
  });
}

test('the look waits for the root element, and only glass that is on shows', async (t) => {
  const page = new Window();
  const { document } = page;
  // Without a root element the look cannot go on at once, which forces the path through the
  // observer.
  document.documentElement.remove();
  const given = { document, MutationObserver: page.MutationObserver };
  for (const [name, value] of Object.entries(given)) {
    // The code under test looks these up on the global object. They must be configurable, or the
    // cleanup could not delete them and later cases would find a document.
    Object.defineProperty(globalThis, name, { value, configurable: true });
    t.after(() => Reflect.deleteProperty(globalThis, name));
  }
  applyInitialAppearance({ appearance: { ...DEFAULT_APPEARANCE, mode: 'dark' }, glass: 'reduced' });
  const root = document.createElement('html');
  document.append(root);
  // Mutation records are delivered after append has returned, so the attributes can be read only
  // after a wait.
  await page.happyDOM.waitUntilComplete();
  assert.equal(root.getAttribute('data-shell'), 'dark');
  // Reduced glass is possible but not on: the first attribute is absent and the second present.
  assert.deepEqual([root.hasAttribute('data-glass'), root.hasAttribute('data-glass-capable')], [false, true]);
});

test('settings announced while an answer was on its way win over it', async () => {
  const { promise, resolve } = Promise.withResolvers<AppSettings>();
  const host = installFakeHost({ [CHANNELS.settings.get]: () => promise });
  const settings = (mode: 'dark' | 'light'): AppSettings => ({
    ...DEFAULT_SETTINGS,
    appearance: { ...DEFAULT_APPEARANCE, mode },
  });
  // The request stays open until resolve is called, which leaves room for an update in between.
  const asked = host.globals.qorApi.getSettings();
  host.fire(SETTINGS.updated, settings('light'));
  resolve(settings('dark'));
  // The answer said dark, but the light that was announced meanwhile is what the caller gets.
  assert.equal((await asked).appearance.mode, 'light');
  // The listener that caught the update must go once the answer is settled.
  assert.equal(host.listeners(SETTINGS.updated), 0);
});

test('notices are asked for while somebody listens, however often a listener leaves', async () => {
  const { toast } = CHANNELS.notification;
  const host = installFakeHost(); // nothing answers the report, and no page hears of that
  const { onNotificationToast } = host.globals.qorApi;
  const heard: string[] = [];
  const first = onNotificationToast(({ id }) => heard.push(id));
  // A second listener adds no report of its own: the host was told with the first.
  const second = onNotificationToast(() => {});
  host.fire(toast, { id: 'n1', createdAt: 1, kind: 'system', title: '', body: '' });
  first();
  // Leaving twice must count once. Otherwise two departures would cancel both listeners, and
  // notices would stop while the second still listens.
  first();
  assert.deepEqual(host.argsOf(toast), [[{ ready: true }]]);
  second();
  assert.deepEqual(host.argsOf(toast), [[{ ready: true }], [{ ready: false }]]);
  assert.deepEqual(heard, ['n1']);
});

test('the right to uninstall plugins is given once, and an answer counts only when it names what went', async () => {
  const { globals, answer } = installFakeHost();
  const api = globals.qorHost.takePluginMarketplaceApi()!;
  // The first call used up the right, so every later part of this case has to work with the api
  // taken above.
  assert.equal(globals.qorHost.takePluginMarketplaceApi(), null);
  const refusal = { ok: false, error: 'locked', pluginId: 'p' };
  // Pairs a raw answer with the error expected, undefined standing for success. The id ' p ' is
  // trimmed to 'p' and more is dropped; an id without uninstalled is no valid result; a refusal
  // keeps its own error.
  for (const [given, error] of [
    [{ pluginId: ' p ', uninstalled: true, more: 1 }, undefined],
    [{ pluginId: 'p' }, 'invalid-result'],
    ['p', 'invalid-result'],
    [refusal, 'locked'],
  ] as const) {
    answer({ [CHANNELS.plugins.uninstall]: () => given });
    const result = await api.uninstallMarketplacePlugin('p');
    // When the result is ok the expression is false, so a wrong success fails here as well.
    if (error) assert.equal(!result.ok && result.error, error);
    else assert.deepEqual(result, { ok: true, pluginId: 'p', uninstalled: true });
  }
});

test('only real files are registered for a drop', async () => {
  const host = installFakeHost({ [CHANNELS.attach.registerDrop]: () => ({ ok: true, token: 't' }) });
  // A File made in a test has no path, so one is attached; an empty path plays a file that is not
  // on disk.
  const files = (...paths: string[]) => paths.map((path) => Object.assign(new File([], 'f'), { path }));
  const { prepareFileDrop } = host.globals.qorDrop;
  // With no path left the refusal is made in the page, and the host is not asked.
  assert.deepEqual(await prepareFileDrop(files('')), { ok: false, error: 'nothing-attachable' });
  assert.deepEqual(host.argsOf(CHANNELS.attach.registerDrop), []);
  assert.deepEqual(await prepareFileDrop(files('/a', '', '/b')), { ok: true, token: 't' });
  // The paths travel as one array argument, in their order, with the empty one left out.
  assert.deepEqual(host.argsOf(CHANNELS.attach.registerDrop), [[['/a', '/b']]]);
});

test('a document request that is not whole reaches nobody, and nothing more than it needs passes', () => {
  const host = installFakeHost();
  const opened: unknown[] = [];
  host.globals.qor.preview.onDocumentOpen((request) => opened.push(request));
  const request = { requestId: 'r', sessionId: 's', path: '/f', expiresAt: -5 };
  // The first and the last change pass. A fractional expiresAt and an empty path are dropped,
  // while a negative whole number such as -5 is accepted.
  for (const change of [{}, { expiresAt: 1.5 }, { path: '' }, { extra: true }]) {
    host.fire(CHANNELS.preview.documentOpenRequest, { ...request, ...change });
  }
  // The second entry equals the plain request because the extra field was taken off on the way.
  assert.deepEqual(opened, [request, request]);
});

test('the flags of a development build need their exact values', () => {
  const env = (environment: object) => installFakeHost({}, { environment }).globals;
  // Here 'true' does not count for QOR_DEV, nor '1' for QOR_E2E, while '1' does for
  // QOR_DEBUG_STREAM.
  assert.deepEqual(env({ QOR_DEV: 'true', QOR_E2E: '1', QOR_DEBUG_STREAM: '1' }).qor.env, {
    isDev: false,
    isE2E: false,
    enableDevConsole: false,
    debugStream: true,
  });
  // Only production turns the flag off, so an unset NODE_ENV leaves it on.
  assert.equal(env({}).__qorDevMode, true);
  assert.equal(env({ NODE_ENV: 'production' }).__qorDevMode, false);
});
