import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { SandboxStatusReport } from '../../../contract/types/permissions.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { sandboxState } from '../../sandbox/sandbox-state.ts';
import { openTestWindows } from '../window-requests.fixture.ts';
import { registerSandboxHandlers } from './sandbox-handlers.ts';

const { platform } = process;
const runOn = (value: string) => Object.defineProperty(process, 'platform', { value });
afterEach(() => void runOn(platform));

function open(osToolSandbox: boolean) {
  const windows = openTestWindows();
  const features = { osToolSandbox, pluginWorkerConfinement: true };
  registerSandboxHandlers({ ...windows.context, settingsService: { get: () => features } } as never);
  return windows;
}

test('a window learns what the start found out about the sandbox, and what waits for the next one', async () => {
  runOn('linux');
  const { ask } = open(true);
  assert.partialDeepStrictEqual(await ask(PERMISSIONS.sandboxCapability), { shell: { state: 'unknown' }, boot: null });

  sandboxState.setShellSandboxRequestedAtBoot(true);
  const missing = {
    action: 'degrade',
    reason: 'degrade-default-cannot-activate',
    causes: ['sandbox-programs-missing'],
  };
  sandboxState.setSandboxBootOutcome(missing as Parameters<typeof sandboxState.setSandboxBootOutcome>[0]);
  assert.partialDeepStrictEqual(await ask(PERMISSIONS.sandboxCapability), {
    shell: { state: 'unavailable', causes: missing.causes },
    enabled: true,
    kind: 'full',
    runtime: { kind: 'none' },
    workerRestartPending: true,
    boot: missing,
  });
});

test('nobody is told that the sandbox of Windows is ready, or was installed', async () => {
  const { ask } = open(false);
  const intent = { inputOrigin: 'user-keyboard', userActivation: true } as const;
  for (const [system, expected] of [
    ['linux', { applicable: false, ready: false, instructions: '' }],
    ['win32', { applicable: true, ready: false, helperError: 'windows-helper-missing' }],
  ] as const) {
    runOn(system);
    assert.equal(((await ask(PERMISSIONS.sandboxCapability)) as SandboxStatusReport).available, system === 'linux');
    assert.partialDeepStrictEqual(await ask(PERMISSIONS.sandboxWindowsStatus), expected);
    assert.partialDeepStrictEqual(await ask(PERMISSIONS.sandboxWindowsInstall, { intent }), { outcome: 'failed' });
  }
});
