/*
 * Tests the model line of the status bar, the retries of the sandbox store and the choice of a
 * permission mode in the picker. The model line is a plain function run over a table of cases. The
 * store gets mocked calls and a mocked timer, so its retries run without real waiting. The picker
 * is rendered against a fake host that answers by channel and records the arguments, and the tests
 * check both those calls and what remains on screen.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { installFakeHost, setUserActivation } from '../../../../../../test/fake-host.ts';
import type { SandboxStatusReport } from '../../../../../contract/types/permissions.ts';
import { DEFAULT_SETTINGS } from '../../../../../shared/app-settings.ts';
import { PERMISSIONS } from '../../../../../shared/ipc-channels.ts';
import { DEFAULT_LLM } from '../../../../../shared/settings/llm.ts';
import { WindowServicesContext, type WindowServices } from '../../../shell/window-services.ts';
import { PermissionQuickPicker } from './permission-quick-picker.tsx';
import { SandboxCapability } from './sandbox-capability.ts';
import { vendorModelLine } from './use-status-bar-vendor.ts';

afterEach(cleanup);

/**
 * Returns the key itself, so the expected lines contain translation keys and do not depend on any
 * language.
 */
const t = (key: string) => key;
const block = { model: 'm1', enableThinking: false, thinkingBudgetTokens: 0 };
for (const [name, llm, line] of [
  ['a vendor with its model', { provider: 'openai', vendors: { openai: block } }, 'OpenAI · m1'],
  ['a vendor without a model', { provider: 'claude', vendors: {} }, 'Claude'],
  ['an unknown vendor', { provider: 'acme', vendors: {} }, 'acme'],
  ['no vendor', { provider: undefined, vendors: {} }, 'useStatusBarVendor.notConfigured'],
  [
    'a plan with the default model of its program',
    { activeChatRuntime: { kind: 'subscription', provider: 'claude-code' } },
    'Claude · llmTab.cliDefaultModel',
  ],
  ['a plan without a model', { activeChatRuntime: { kind: 'subscription', provider: 'codex' } }, 'ChatGPT'],
] as const) {
  test(`the model line of ${name}`, () => {
    // Each case is laid over the default settings and names just the fields it is about. The cast
    // lets through incomplete ones, such as a provider that is undefined.
    assert.equal(vendorModelLine({ ...DEFAULT_LLM, ...llm } as never, t), line);
  });
}

test('the sandbox is asked three times before the failure stands, and again on a change', async (context) => {
  // Retries wait on setTimeout; with the mock they run when the test ticks the clock.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let changed = () => {};
  const sandboxCapability = mock.fn(async (): Promise<SandboxStatusReport> => {
    throw new Error('closed');
  });
  const onSandboxCapabilityChanged = (handler: () => void) => {
    changed = handler;
    return () => {};
  };
  const store = new SandboxCapability({
    permissions: { sandboxCapability, onSandboxCapabilityChanged },
    onSettingsUpdated: undefined,
  });
  // Resolves at the next notification of the store. It has to be called before the step that
  // causes the notification, or the test would wait for one that has already passed.
  const next = () => new Promise<void>((resolve) => void store.subscribe(resolve));
  let told = next();
  store.start();
  // In round 1 the count is 1 and the failure already shows; the tick then starts the second call.
  // The tick of round 3 starts no fourth one, which the count after the loop confirms.
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    await told;
    assert.deepEqual([sandboxCapability.mock.callCount(), store.getSnapshot().statusQueryFailed], [attempt, true]);
    told = next();
    context.mock.timers.tick(1000);
  }
  assert.equal(sandboxCapability.mock.callCount(), 3);
  const shell = { state: 'on', setting: true, envForced: false, causes: [] } as const;
  // The answer has to be replaced before the change is announced, since the announcement makes the
  // store ask again. The promise made in the last round of the loop waits for that result.
  sandboxCapability.mock.mockImplementation(async () => ({ shell }));
  changed();
  await told;
  assert.deepEqual(store.getSnapshot(), { capability: { shell }, statusQueryFailed: false });
});

const openPicker = async (answers: Parameters<typeof installFakeHost>[0]) => {
  const shell = { state: 'on', setting: true, envForced: false, causes: [] } as const;
  // The answers of a test come last and so can override the default capability as well.
  const host = installFakeHost({ [PERMISSIONS.sandboxCapability]: () => ({ shell }), ...answers });
  setUserActivation(true);
  const notify = mock.fn((_notice: unknown) => '');
  // Just three services are provided, and the cast hides that from the compiler. A component that
  // needs another one would find it undefined here.
  const services = { api: host.globals.qorApi, startSettings: DEFAULT_SETTINGS, notify } as unknown as WindowServices;
  render(
    <WindowServicesContext value={services}>
      <PermissionQuickPicker permissionMode="default" />
    </WindowServicesContext>,
  );
  const user = userEvent.setup();
  await user.click(screen.getByTestId('iab-status-permission'));
  // The picker is already open at this point, so a test can click an option straight away.
  return { host, user, notify };
};

test('a chosen mode takes its reviewer along', async () => {
  const { host, user } = await openPicker({
    [PERMISSIONS.setMode]: () => ({ ok: true }),
    [PERMISSIONS.reviewerDispatch]: () => ({ ok: true, settings: { mode: 'llm', fallbackOnError: 'deny' } }),
  });
  await user.click(screen.getByTestId('permission-quick-picker-option:auto'));
  const [mode, reviewer] = [PERMISSIONS.setMode, PERMISSIONS.reviewerDispatch].map(
    (channel) => host.argsOf(channel)[0],
  );
  // The first request carries its choice in mode and the second in rawArgs, so one expression
  // reads both: 'auto' from the one and 'mode llm' from the other.
  assert.deepEqual(
    [mode, reviewer].map((args) => (args as [Record<string, unknown>])[0]).map(({ mode: m, rawArgs }) => m ?? rawArgs),
    ['auto', 'mode llm'],
  );
  // The query variant returns null for a missing element, where getByTestId would throw.
  assert.equal(screen.queryByTestId('permission-quick-picker'), null);
});

test('a refused mode stays where it is, and the picker open', async () => {
  const { host, user } = await openPicker({ [PERMISSIONS.setMode]: () => ({ ok: false, error: 'denied' }) });
  await user.click(screen.getByTestId('permission-quick-picker-option:allow'));
  // The reviewer must not change when the mode was refused, or the two would no longer belong
  // together.
  assert.equal(host.argsOf(PERMISSIONS.reviewerDispatch).length, 0);
  assert.ok(screen.getByTestId('permission-quick-picker'));
});
