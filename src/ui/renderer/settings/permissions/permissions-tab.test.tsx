import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, beforeEach, test } from 'node:test';
import { type FakeAnswers, setUserActivation } from '../../../../../test/fake-host.ts';
import type { JudgeView } from '../../../../contract/types/judge.ts';
import type {
  EgressGrantRow,
  EgressSource,
  HomeTrustRow,
  UpstreamProxyView,
} from '../../../../contract/types/permissions.ts';
import type { AppSettingsPatch } from '../../../../shared/app-settings.ts';
import type { JudgeSettings } from '../../../../shared/permission-judge-settings.ts';
import { DEFAULT_UPSTREAM_PROXY_SETTINGS } from '../../../../shared/settings/upstream-proxy.ts';
import { t } from '../../../../i18n/runtime.ts';
import { OpenProjects } from '../../sidebar/projects/open-projects.ts';
import { renderPage } from '../settings.fixture.tsx';
import { egressDenialSourceText, egressGrantSelector } from './egress-texts.ts';
import { judgePatch } from './judge-draft.ts';
import PermissionsTab from './permissions-tab.tsx';

beforeEach(() => setUserActivation(true));
afterEach(cleanup);
const click = (element: HTMLElement) => act(async () => fireEvent.click(element));
const radio = (name: RegExp) => screen.getByRole('radio', { name });

const judgeSettings: JudgeSettings = {
  model: null,
  chain: [{ provider: 'external', id: 'quick', external: { command: ['/bin/judge', '--fast'] } }],
  mode: 'active',
  categories: { read: true, write: true },
  timeoutMs: 15_000,
  chainDeadlineMs: 30_000,
  breaker: { consecutive: 3, total: 20 },
};
const judgeView: JudgeView = {
  settings: judgeSettings,
  issues: [],
  modelOptions: [],
  storedChainRejected: false,
  chatModel: { provider: 'openai', model: 'm' },
  reviewerModelUnavailable: false,
};

const proxyView: UpstreamProxyView = {
  ...DEFAULT_UPSTREAM_PROXY_SETTINGS,
  hasCredentials: false,
  effective: { url: 'https://example.com/', source: 'environment', routes: [{ kind: 'direct' }], skipped: [] },
};

const homeTrust = (rows: readonly HomeTrustRow[]) => ({
  ok: true as const,
  snapshotId: `of ${rows.length}`,
  rows,
  approveAllOffered: false,
  pendingAtBoot: true,
});

const renderPermissions = (answers: FakeAnswers = {}, settings: AppSettingsPatch = {}) =>
  renderPage(PermissionsTab, {
    settings,
    services: {
      projects: new OpenProjects(async () => ({ roots: [{ projectRoot: '/p/one', projectName: 'one' }] })),
    },
    answers: {
      'qor:permission:get-mode': () => ({ mode: 'strict' }),
      'qor:permissions:reviewer-dispatch': ({ rawArgs }) => ({
        ok: true,
        settings: { mode: rawArgs === 'mode llm' ? 'llm' : 'disabled', fallbackOnError: 'deny' },
      }),
      'qor:policy:get': () => ({ requireExplicitApproval: false, editable: true, source: 'defaults' }),
      'qor:permission:list-scoped-rules': () => ({ rules: [], errors: [] }),
      'qor:permissions:hook-trust-list': () => ({ ok: true, active: [], disabled: [] }),
      'qor:permissions:user-approval-list': () => ({ ok: true, approvals: [] }),
      'qor:permissions:egress-denials-recent': () => [],
      'qor:permissions:egress-grants-list': () => ({ ok: true, grants: [] }),
      'qor:permissions:upstream-proxy-get': () => ({ ok: true, view: proxyView }),
      'qor:permissions:judge-get': () => ({ ok: true, ...judgeView }),
      'qor:permissions:sandbox-capability': () => ({
        shell: { state: 'off', setting: false, envForced: false, causes: [] },
      }),
      'qor:permissions:recently-denied-list': () => ({ ok: true, entries: [] }),
      'qor:permissions:home-trust-review': () => homeTrust([]),
      ...answers,
    },
  });

const commandsOf = (host: { argsOf: (channel: 'qor:permissions:reviewer-dispatch') => unknown[][] }) =>
  host.argsOf('qor:permissions:reviewer-dispatch').map(([request]) => (request as { rawArgs: string }).rawArgs);

test('the reviewer follows the mode, and a choice that changes nothing sends nothing', async () => {
  const { host } = await renderPermissions({
    'qor:permission:set-mode': () => ({ ok: true, notice: 'home-folder-refused' }),
  });
  await click(radio(/^Auto/));
  assert.equal(radio(/^Auto/).getAttribute('aria-checked'), 'true');
  screen.getByText(/holds until Qor is closed/);
  await click(radio(/^Auto/));
  assert.equal(host.argsOf('qor:permission:set-mode').length, 1);
  assert.deepEqual(commandsOf(host), ['show', 'mode llm']);
});

test('a refused mode says why, and the old one stays', async () => {
  const { host } = await renderPermissions({
    'qor:permission:set-mode': () => ({ ok: false, error: 'durable-mode-denied' }),
  });
  await click(radio(/^Allow all/));
  assert.match(screen.getByRole('alert').textContent!, /was not approved/);
  assert.equal(radio(/^Strict/).getAttribute('aria-checked'), 'true');
  assert.deepEqual(commandsOf(host), ['show']);
});

test('the reviewer is asked about only once the user has acted', async () => {
  setUserActivation(false);
  const fault = { kind: 'reviewer-mode-invalid' };
  const { host } = await renderPermissions({
    'qor:permissions:reviewer-dispatch': ({ rawArgs }) => ({
      ok: true,
      settings: { mode: 'disabled', fallbackOnError: 'deny' },
      ...(rawArgs === 'show' && { fault }),
    }),
  });
  assert.deepEqual(commandsOf(host), []);
  setUserActivation(true);
  await act(async () => fireEvent.keyUp(document.body));
  await click(await screen.findByRole('button', { name: 'No reviewer' }));
  assert.deepEqual(commandsOf(host), ['show', 'mode disabled']);
  assert.equal(screen.queryByRole('button', { name: 'No reviewer' }), null);
});

test('a folder with warnings is opened once they were read', async () => {
  const { host } = await renderPermissions({
    'qor:permissions:dir-dispatch': ({ rawArgs }) =>
      rawArgs.includes('--ack-warnings')
        ? { ok: true, verb: 'allow', persisted: [] }
        : { ok: false, error: 'x', warnings: ['Holds your keys.'], requiresAcknowledgement: true },
  });
  const field = screen.getByLabelText<HTMLInputElement>('Open another folder');
  fireEvent.change(field, { target: { value: String.raw` /a "b" \c ` } });
  await act(async () => fireEvent.submit(field.form!));
  screen.getByText('Holds your keys.');
  await click(screen.getByRole('button', { name: 'Open it all the same' }));
  const path = String.raw`"/a \"b\" \\c"`;
  assert.deepEqual(
    host.argsOf('qor:permissions:dir-dispatch').map(([request]) => (request as { rawArgs: string }).rawArgs),
    [`allow ${path}`, `allow --ack-warnings ${path}`],
  );
  assert.equal(field.value, '');
  assert.equal(screen.queryByText('Holds your keys.'), null);
});

for (const [typed, saved] of [
  ['2.5', undefined],
  ['-1', undefined],
  ['', undefined],
  ['0', 0],
] as const) {
  test(`"${typed}" minutes of absence are ${saved === undefined ? 'not ' : ''}saved`, async () => {
    const page = await renderPermissions({}, { permissions: { ownerAwayAutoSkipMinutes: 3 } });
    const field = () => screen.getByLabelText<HTMLInputElement>('Skip questions while you are away');
    fireEvent.change(field(), { target: { value: typed } });
    await act(async () => fireEvent.blur(field()));
    assert.deepEqual(page.saved, saved === undefined ? [] : [{ permissions: { ownerAwayAutoSkipMinutes: saved } }]);
    await waitFor(() => assert.equal(field().value, String(saved ?? 3)));
  });
}

test('a refused change of the sandbox puts the switch back', async () => {
  const { promise, resolve } = Promise.withResolvers<{ ok: false; error: string }>();
  const { host } = await renderPermissions({ 'qor:settings:update': () => promise });
  const sandbox = () => screen.getByRole('switch', { name: 'Run commands in a sandbox' });
  await click(sandbox());
  assert.equal(sandbox().getAttribute('aria-checked'), 'true');
  await click(sandbox());
  await act(async () => resolve({ ok: false, error: 'persist-failed' }));
  assert.equal(sandbox().getAttribute('aria-checked'), 'false');
  assert.equal(host.argsOf('qor:settings:update').length, 1);
  screen.getByText('The change could not be saved.');
});

test('a remembered answer is forgotten', async () => {
  const approval = { key: 'k'.repeat(40), scope: 'global', approvedAt: '2026-03-01T10:00:00Z' } as const;
  let approvals = [{ ...approval, verdictAtApproval: 'low' as const, nlJustification: null }];
  const { host } = await renderPermissions({
    'qor:permissions:user-approval-list': (request) => ({ ok: true, approvals: request ? [] : approvals }),
    'qor:permissions:user-approval-revoke': () => {
      approvals = [];
      return { ok: true };
    },
  });
  await click(screen.getByRole('button', { name: `Forget the answer for ${'k'.repeat(12)}` }));
  screen.getByText(/asked about k+ again/);
  screen.getByText('No answer is remembered.');
  assert.equal((host.argsOf('qor:permissions:user-approval-revoke')[0]![0] as { key: string }).key, approval.key);
});

test('a work board setting that nobody understands is said to be so', async () => {
  await renderPermissions({}, { workBoard: { toolApprovalSurface: 'mail' as never } });
  screen.getByText(/stored here cannot be used/);
  assert.equal(screen.queryByRole('radiogroup', { name: 'Questions of the work board' }), null);
});

test('the judge form sends what changed, and says why it was refused', async () => {
  const { host } = await renderPermissions({
    'qor:permissions:judge-set': () => ({ ok: false, error: 'invalid-judge-settings' }),
  });
  await click(screen.getByRole('radio', { name: 'Is only logged' }));
  await act(async () => fireEvent.submit(screen.getByTestId<HTMLButtonElement>('settings-save').form!));
  screen.getByText(/Programs need their full path/);
  assert.deepEqual((host.argsOf('qor:permissions:judge-set')[0]![0] as { settings: unknown }).settings, {
    mode: 'shadow',
  });
});

const program = (command: string[], env?: string[]) => ({
  chain: [{ ...judgeSettings.chain[0]!, external: { command, ...(env && { env }) } }],
});
for (const [name, change, view, patch] of [
  ['an empty line after a command', program(['/bin/judge', '--fast', ''], ['', '']), {}, {}],
  ['a command without a program', program(['', '']), {}, program([''])],
  ['a time', { timeoutMs: 9_000 }, {}, { timeoutMs: 9_000 }],
  [
    'nothing over a chain that could not be used',
    {},
    { storedChainRejected: true },
    { chain: judgeSettings.chain, breaker: judgeSettings.breaker },
  ],
] as const) {
  test(`the judge's settings send ${name} as ${JSON.stringify(patch)}`, () => {
    assert.deepEqual(judgePatch({ ...judgeSettings, ...change } as JudgeSettings, { ...judgeView, ...view }), patch);
  });
}

for (const [source, text] of [
  [{ kind: 'shell', toolName: 'powershell', toolUseId: null }, 'PowerShell command'],
  [{ kind: 'shell', toolName: 'bash', toolUseId: 'c1' }, 'Bash command c1'],
  [{ kind: 'worker', role: 'mcp-server', pluginId: null, instanceId: 'maps' }, 'MCP server maps'],
  [{ kind: 'worker', role: 'new', pluginId: null, instanceId: null }, 'Other source (worker)'],
] satisfies [EgressSource, string][]) {
  test(`a refused connection came from: ${text}`, () => assert.equal(egressDenialSourceText(source, t), text));
}

test('a grant is named by what belongs to its scope alone', () => {
  const destination = { host: 'a.example', port: 443 };
  const grant: EgressGrantRow = { ...destination, scope: 'session', sessionId: 's', origin: 'shell', grantedAt: 'x' };
  assert.deepEqual(egressGrantSelector(grant), { ...destination, scope: 'session', sessionId: 's' });
});

test('a refused action is run after all by a click of the user', async () => {
  const entry = { id: 'd1', toolName: 'bash', ts: '2026-03-01T10:00:00Z', reason: 'Deletes', inputSummary: 'rm -r x' };
  const entries = [
    { ...entry, rerunAvailable: true },
    { ...entry, id: 'd2', rerunAvailable: false },
  ];
  const { host } = await renderPermissions({
    'qor:permissions:recently-denied-list': () => ({ ok: true, entries }),
    'qor:permissions:recently-denied-rerun': () => ({ ok: false, error: 'not-found' }),
  });
  const [first, second] = screen.getAllByRole<HTMLButtonElement>('button', { name: 'Run after all' });
  assert.deepEqual([first!.disabled, second!.disabled], [false, true]);
  await click(first!);
  const [[request]] = host.argsOf('qor:permissions:recently-denied-rerun') as [[{ id: string; intent: unknown }]];
  assert.deepEqual([request.id, Boolean(request.intent)], ['d1', true]);
  screen.getByRole('alert');
});

test('what others put into the home is trusted or deleted one by one, as it was shown', async () => {
  const item = { path: '/h', kind: 'entry', hash: 'a', approvable: true } as const;
  let rows: readonly HomeTrustRow[] = [
    { ...item, key: 'skills/tidy', reason: 'new', summary: 'SKILL.md, run.sh' },
    { ...item, key: 'agents/critic', reason: 'foreign-owner', approvable: false },
  ];
  const { host } = await renderPermissions({
    'qor:permissions:home-trust-review': () => homeTrust(rows),
    'qor:permissions:home-trust-approve': () => ({ ok: false, error: 'stale', message: 'x' }),
    'qor:permissions:home-trust-remove': ({ key }) => {
      rows = rows.filter((row) => row.key !== key);
      return { ok: true };
    },
  });
  screen.getByText('SKILL.md, run.sh');
  assert.equal(screen.queryByRole('button', { name: 'Trust agents/critic' }), null);
  await click(screen.getByRole('button', { name: 'Trust skills/tidy' }));
  assert.match(screen.getByRole('alert').textContent!, /changed meanwhile/);

  for (const name of ['skills/tidy', 'agents/critic']) {
    const remove = screen.getByRole('button', { name: `Remove ${name}` });
    await click(remove);
    await click(remove); // once too often: it is kept
    await click(remove);
    await click(screen.getByRole('button', { name: `Delete ${name} from your computer` }));
  }
  screen.getByText('Nothing is waiting any more.');
  const sent = (channel: Parameters<typeof host.argsOf>[0]) =>
    host.argsOf(channel).map(([request]) => ({ ...(request as object), intent: undefined }));
  assert.deepEqual(sent('qor:permissions:home-trust-approve'), [
    { snapshotId: 'of 2', keys: ['skills/tidy'], intent: undefined },
  ]);
  assert.deepEqual(sent('qor:permissions:home-trust-remove'), [
    { snapshotId: 'of 2', key: 'skills/tidy', intent: undefined },
    { snapshotId: 'of 1', key: 'agents/critic', intent: undefined },
  ]);
});

test('a proxy is entered with its password, and what it leads to is shown', async () => {
  const proxied = {
    ...proxyView,
    mode: 'manual',
    manualUrl: 'http://p.corp:81',
    hasCredentials: true,
    effective: {
      url: 'https://example.com/',
      source: 'manual',
      routes: [{ kind: 'http', endpoint: 'p.corp:81', credentials: true }],
      skipped: [],
    },
  } as const;
  const { host } = await renderPermissions({
    'qor:permissions:upstream-proxy-set': ({ manualUrl }) =>
      manualUrl === 'socks5://p'
        ? { ok: false, error: 'upstream-proxy-socks-unsupported' }
        : { ok: true, view: proxied },
  });
  const enter = (label: string, value: string) =>
    act(async () => void fireEvent.change(screen.getByLabelText(label), { target: { value } }));
  const save = () => click(screen.getAllByRole('button', { name: 'Save' }).find((button) => button.closest('form'))!);
  await click(radio(/^Own address/));
  assert.equal(host.argsOf('qor:permissions:upstream-proxy-set').length, 0);
  await enter('Address', 'socks5://p');
  await save();
  assert.match(screen.getByRole('alert').textContent!, /SOCKS/);

  await enter('Address', 'http://p.corp:81');
  await enter('User name', 'me');
  await enter('Password', 'p@ss');
  await save();
  const [request] = host.argsOf('qor:permissions:upstream-proxy-set')[1]!;
  assert.deepEqual(
    [(request as { manualUrl: string }).manualUrl, (request as { mode: string }).mode],
    ['http://me:p%40ss@p.corp:81', 'manual'],
  );
  screen.getByText('proxy p.corp:81, with password');
  assert.equal((screen.getByLabelText('Password') as HTMLInputElement).value, '');
});
