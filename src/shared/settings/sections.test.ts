/*
 * Feeds the settings normalizers stored values of doubtful shape and compares the whole result, so
 * a member that is lost, added or left unrepaired fails a test. Several tests come from tables of
 * input and expected output, where each row becomes a test of its own. Normalizers that report
 * problems are handed a function that collects the warnings, or one that fails when it is called.
 * The tests share only a few constant inputs, so their order does not matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeA2ARemote } from './a2a-remote.ts';
import { normalizeAlertSettings } from './alerts.ts';
import { normalizeChat, DEFAULT_CHAT } from './chat.ts';
import { normalizeAudit } from './choices.ts';
import { normalizeMarketplace } from './marketplace.ts';
import { copyJsonCompatibleValue, normalizeRetiredPluginConfigs } from './plugin-configs.ts';
import { DEFAULT_SYSTEM, normalizeSystem } from './system.ts';
import { normalizeUpstreamProxy } from './upstream-proxy.ts';

/**
 * Stands in for the warning function where only the thrown error is of interest.
 */
const quiet = () => {};

// Numbers out of range are moved into it: 0.5 rounds become 1 and -3 become 0. Values of the wrong
// kind, such as 'yes' for autoCompact, give way to the default, while an empty systemPrompt counts
// as a real choice and stays.
for (const [stored, expected] of [
  [
    { subAgentMaxRounds: 0.5, progressNudgeRounds: -3, autoCompact: 'yes' },
    { subAgentMaxRounds: 1, progressNudgeRounds: 0 },
  ],
  [{ systemPrompt: '', processingDisplayLevel: 'none' }, { systemPrompt: '' }],
  ['text', {}],
] as const) {
  test(`the chat section reads ${JSON.stringify(stored)}`, () => {
    // A row lists only what differs from the defaults, so autoCompact, missing from the expected
    // side, must come out as its default.
    assert.deepEqual(normalizeChat(stored), { ...DEFAULT_CHAT, ...expected });
  });
}

test('no stored retention deletes the whole audit', () => {
  // Zero days must not be read as "keep nothing": it becomes 30. The null size becomes 10 * 1024 *
  // 1024 bytes, and the unknown member note passes through untouched.
  const stored = { auditRetentionDays: 0, auditRotationMaxBytes: null, note: 'kept' };
  assert.deepEqual(normalizeAudit(stored), { auditRetentionDays: 30, auditRotationMaxBytes: 10_485_760, note: 'kept' });
});

for (const [address, kept] of [
  ['  proxy.example:8080 ', 'proxy.example:8080'],
  ['http://user:p@ss@proxy.example:8080', 'http://proxy.example:8080'],
  ['socks5://user:p/a?s#s@proxy.example', 'socks5://proxy.example'],
  ['user:pass@', ''],
  [`http://${'a'.repeat(2048)}`, ''],
] as const) {
  test(`a proxy address keeps no password: ${address.slice(0, 40)}`, () => {
    assert.equal(normalizeUpstreamProxy({ manualUrl: address }).manualUrl, kept);
  });
}

// The first two rows belong together: the old sound switch counts only while signalTurnFinished is
// absent. For the timeout, '5000' is read as a number, 0 falls back to the default and 1e12 is
// capped at 2 ** 31 - 1.
for (const [stored, expected] of [
  [{ turnCompletionSoundEnabled: false }, { signalTurnFinished: 'off' }],
  [{ turnCompletionSoundEnabled: false, signalTurnFinished: 'on' }, { signalTurnFinished: 'on' }],
  [{ shutdownCleanupTimeoutMs: '5000', corpCaCommonName: '' }, { shutdownCleanupTimeoutMs: 5000 }],
  [{ shutdownCleanupTimeoutMs: 0, sidebarActiveTab: 'x', closeBehavior: 'explode' }, {}],
  [{ shutdownCleanupTimeoutMs: 1e12, settingsTab: 'gone' }, { shutdownCleanupTimeoutMs: 2_147_483_647 }],
  [{ sidePanelSplitFilePercent: 60 }, { sidePanelFileTreeWidth: 264 }],
  [{ mainLayout: { version: 1 }, activeView: 'plugin:a' }, {}],
] as const) {
  test(`the system section reads ${JSON.stringify(stored)}`, () => {
    // With assert.fail as the warning function, a row also fails if anything is reported, so these
    // values have to be repaired or dropped silently.
    assert.deepEqual(normalizeSystem(stored, assert.fail), { ...DEFAULT_SYSTEM, ...expected });
  });
}

test('what the system section refuses, it names', () => {
  const warnings: unknown[][] = [];
  // Of the three views one survives, stored under '/a/' but returned under '/a'. The surface of
  // '/b' differs from the accepted one in its last number, 0 instead of 1.
  const system = normalizeSystem(
    {
      corpCaCommonName: 'a\tb',
      pinnedProjectRoots: '%s',
      lastViewByProject: {
        '/a': { view: 'home' },
        '/a/': { view: 'web', surface: 'browser:0123abcd-1' },
        '/b': { view: 'web', surface: 'browser:0123abcd-0' },
      },
    },
    (...warning) => warnings.push(warning),
  );
  assert.equal(system.corpCaCommonName, 'Corporate Root CA');
  assert.deepEqual(system.lastViewByProject, { '/a': { view: 'web', surface: 'browser:0123abcd-1' } });
  // The order is that of the steps in normalizeSystem, not that of the stored members. The stored
  // '%s' arrives as an argument of its own, so it cannot be taken for a placeholder in the
  // message.
  assert.deepEqual(warnings, [
    ['system.corpCaCommonName invalid (not a usable certificate name), using default'],
    ['system.lastViewByProject dropped 2 entries (not a place, a repeated root, or over 100)'],
    ['system.pinnedProjectRoots invalid (received %s), using default %s', '"%s"', '[]'],
  ]);
});

test('the marketplace section keeps what it knows to be good and what it does not know at all', () => {
  const warnings: string[] = [];
  const section = normalizeMarketplace(
    {
      installedProviderIds: ['openai', 'deepseek'],
      installedLanguagePacks: ['ko', 'en'],
      autoUpdate: 'on',
      autoUpdateSources: { official: 'on', 'A b': 'on' },
      autoUpdatePackages: { 'official/skill/x': 'on' },
      dismissedAnnouncementIds: ['a'],
      git: {},
    },
    (warning) => warnings.push(warning),
  );
  // 'openai', 'en' and the source 'A b' are dropped from their lists while their neighbours stay,
  // and members missing from the input appear with defaults. Only the provider ids cause a
  // warning.
  assert.deepEqual(section, {
    installedProviderIds: ['deepseek'],
    installedProviderPresets: [],
    installedLanguagePacks: ['ko'],
    installedMessagingConnections: [],
    updateCheckEnabled: true,
    offlineCacheEnabled: true,
    autoUpdateSources: { official: 'on' },
    dismissedAnnouncementIds: ['a'],
  });
  assert.deepEqual(warnings, ['marketplace.installedProviderIds contains invalid provider ids']);
  // A provider list that is no array at all is an error, not a reason to use the default; the
  // field tells the caller which setting is at fault.
  assert.throws(() => normalizeMarketplace({ installedProviderIds: 'x' }, quiet), {
    name: 'LlmProviderSettingsError',
    field: 'marketplace.installedProviderIds',
  });
});

/**
 * As long as a SHA-256 digest in hexadecimal: 32 bytes, two digits each.
 */
const digest = 'a'.repeat(64);
const target = {
  targetAgentId: 1,
  label: 'Agent',
  interfaceUrl: 'https://agent.example.com/a2a?x=1',
  agentCardDigestSha256: digest,
  trustKeyId: 1,
  credentialBindingId: 1,
  routePolicyVersion: 1,
  routePolicyDigestSha256: digest,
  intendedCredentialRevisionId: 3,
};

test('remote agents are those that are named without a doubt', () => {
  // Each variant changes little, so that one rule decides: a repeated targetAgentId loses to the
  // first, a replay list may not contain the intended revision 3, and a loopback address is
  // refused. The last one is valid.
  const targets = [
    target,
    { ...target, label: 'Again' },
    { ...target, targetAgentId: 2, replayCredentialRevisionIds: [3] },
    { ...target, targetAgentId: 3, interfaceUrl: 'https://127.0.0.1/' },
    { ...target, targetAgentId: 4, replayCredentialRevisionIds: [1, 2] },
  ];
  assert.deepEqual(normalizeA2ARemote({ targets }).targets, [
    { ...target, replayCredentialRevisionIds: [] },
    targets[4],
  ]);
  // Too many targets empty the list as a whole; it is not cut down to the first ones.
  const many = Array.from({ length: 65 }, (_, index) => ({ ...target, targetAgentId: index + 1 }));
  assert.deepEqual(normalizeA2ARemote({ targets: many }).targets, []);
});

// The origin must be written exactly with its closing slash, over https, without a port or query,
// and with a public host name: an IP address, a single label or a name under .corp is refused.
for (const [origin, isAccepted] of [
  ['https://agents.example.com/', true],
  ['https://agents.example.com', false],
  ['https://agents.example.com/?', false],
  ['https://agents.example.com:8443/', false],
  ['https://agents.corp/', false],
  ['https://a.corp/', false],
  ['https://8.8.8.8/', false],
  ['https://single/', false],
  ['http://agents.example.com/', false],
] as const) {
  test(`${origin} ${isAccepted ? 'may' : 'may not'} be where others reach this host`, () => {
    assert.equal(normalizeA2ARemote({ receiverPublicOrigin: origin }).receiverPublicOrigin, isAccepted ? origin : '');
  });
}

test('choices for alerts outlive their plugin by one minor release', () => {
  const choice = { enabled: true, osNotification: false, visibility: 'summary-only', seenByUser: true };
  // Seen from version 1.3.0, an absence since 1.2.0 is one minor release old and is kept, while
  // one since 1.1.0 is dropped unless the choice is marked repaired. 'mail:odd' has an invalid
  // enabled, so its choice is reset but its absence mark stays.
  const kinds = {
    'mail:new': { ...choice, absentSinceAppVersion: '1.2.0' },
    'mail:late': { ...choice, absentSinceAppVersion: '1.1.0' },
    'mail:mended': { ...choice, absentSinceAppVersion: '1.1.0', repaired: true },
    'mail:odd': { enabled: 1, absentSinceAppVersion: '1.2.0' },
    'no key': choice,
  };
  const log: unknown[][] = [];
  // Both log levels write here, so the count at the end covers them together.
  const write = (...line: unknown[]) => void log.push(line);
  const { kinds: kept } = normalizeAlertSettings({ kinds }, '1.3.0', { info: write, warn: write });
  assert.deepEqual(kept, {
    'mail:new': kinds['mail:new'],
    'mail:mended': kinds['mail:mended'],
    'mail:odd': {
      enabled: false,
      osNotification: false,
      visibility: 'silent',
      seenByUser: false,
      absentSinceAppVersion: '1.2.0',
    },
  });
  assert.equal(log.length, 3);
});

test('a retired plugin is remembered whole or not at all', () => {
  const gate = { key: 'mode', listed: 'enabled', values: ['on'] };
  const record = {
    config: { mode: 'on' },
    enabled: true,
    sourceId: 'official',
    retiredAtAppVersion: '1.2.3',
    successors: { plugins: [{ pluginId: 'next' }], hostKinds: [{ kind: '@host:due-soon', enabled: gate }] },
    consumedBy: [],
  };
  const kind = (name: string) => ({ plugins: [], hostKinds: [{ kind: name, enabled: gate }] });
  const stored = {
    whole: record,
    odd: { ...record, config: { at: new Date(0) } },
    foreign: { ...record, successors: kind('mail:due-soon') },
    anonymous: { ...record, sourceId: '' },
  };
  assert.deepEqual(normalizeRetiredPluginConfigs(stored), { whole: record });
  // The message carries the path to the bad value, here index 1 of a. JSON has no NaN.
  assert.throws(() => copyJsonCompatibleValue({ a: [1, NaN] }, 'config'), {
    message: 'config.a[1] must be a finite number.',
  });
});
