import type { SandboxStatusReport, ShellSandboxStatus } from '../../../contract/types/permissions.ts';
import { envForcedBooleanForSettingsPath } from '../../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { createLogger } from '../../logging/logger.ts';
import { describeShellSandboxStatus } from '../../sandbox/sandbox-gate.ts';
import { sandboxState } from '../../sandbox/sandbox-state.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

const log = createLogger('permissions');

const PLATFORMS = ['linux', 'darwin', 'win32'];

export function registerSandboxHandlers({ handle, settingsService, auditLogger }: PermissionsDomainContext): void {
  handle(PERMISSIONS.sandboxCapability, {}, (): SandboxStatusReport => {
    const { sandboxed, requestedSandbox, fallbackReason, mode } = sandboxState.getHostShellExecutionPlan();
    const windowsSubstrate = sandboxState.getWindowsSandboxSubstrate();
    const setting = settingsService?.get('features').osToolSandbox === true;
    const envForced = envForcedBooleanForSettingsPath('features.osToolSandbox') === true;
    let shell: ShellSandboxStatus;
    try {
      shell = describeShellSandboxStatus({
        platformSupported: PLATFORMS.includes(process.platform),
        setting,
        envForced,
        requestedAtBoot: sandboxState.isShellSandboxRequestedAtBoot(),
        boot: sandboxState.getSandboxBootOutcome() ?? null,
        shellPlanMode: mode,
        shellPlanFallback: fallbackReason,
      });
    } catch (error) {
      const message = errorMessageOf(error);
      log.error('sandboxCapability: shell sandbox status contract violated: %s', message);
      auditLogger?.log({
        timestamp: new Date().toISOString(),
        sessionId: 'permissions',
        type: 'error',
        output: `[sandbox-status:contract-violation] ${message}`,
      });
      shell = { state: 'error', setting, envForced, causes: [] };
    }
    return {
      shell,
      shellExecutionPlan: { sandboxed, requestedSandbox, fallbackReason },
      ...(windowsSubstrate && { windowsSubstrate }),
    };
  });
}
