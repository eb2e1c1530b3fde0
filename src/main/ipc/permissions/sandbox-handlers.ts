import type {
  HomePrivacyError,
  SandboxRuntimeView,
  SandboxStatusReport,
  ShellSandboxStatus,
} from '../../../contract/types/permissions.ts';
import { envForcedBooleanForSettingsPath, resolveEnvBackedBoolean } from '../../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { areExtensionsWithoutIsolationApproved, getQorHomePrivacyFailure } from '../../home/home-privacy.ts';
import { createLogger } from '../../logging/logger.ts';
import type { SandboxCapability } from '../../sandbox/contracts.ts';
import {
  describeShellSandboxStatus,
  sandboxBootOutcomeView,
  sandboxConfinementForPlatform,
} from '../../sandbox/sandbox-gate.ts';
import { sandboxState } from '../../sandbox/sandbox-state.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

const log = createLogger('permissions');

const confinedBy = (program: string) =>
  `When it is on, the sandbox confines file system, processes and network egress through ${program}`;

const PLATFORMS: Readonly<Record<string, { kind: 'full'; reason: string }>> = {
  linux: { kind: 'full', reason: confinedBy('bubblewrap') },
  darwin: { kind: 'full', reason: confinedBy('Seatbelt') },
};
const ELSEWHERE = { kind: 'none', reason: 'OS sandbox is fail-closed on this platform; tools run unconfined' } as const;

/** The program that would prepare Windows for the sandbox does not come with this version. */
const HELPER_MISSING = 'windows-helper-missing';

export function registerSandboxHandlers({ handle, settingsService, auditLogger }: PermissionsDomainContext): void {
  handle(PERMISSIONS.sandboxCapability, {}, (): SandboxStatusReport => {
    const { platform } = process;
    const { kind, reason } = PLATFORMS[platform] ?? ELSEWHERE;
    const { sandboxed, requestedSandbox, fallbackReason, mode } = sandboxState.getHostShellExecutionPlan();
    const windowsSubstrate = sandboxState.getWindowsSandboxSubstrate();
    const features = settingsService?.get('features');
    const setting = features?.osToolSandbox === true;
    const envForced = envForcedBooleanForSettingsPath('features.osToolSandbox') === true;
    const boot = sandboxState.getSandboxBootOutcome();
    const wantsConfinement = resolveEnvBackedBoolean(
      'features.pluginWorkerConfinement',
      features?.pluginWorkerConfinement === true,
    );
    let shell: ShellSandboxStatus;
    try {
      shell = describeShellSandboxStatus({
        platformSupported: kind !== 'none' || platform === 'win32', // which has one, but it is not set up
        setting,
        envForced,
        requestedAtBoot: sandboxState.isShellSandboxRequestedAtBoot(),
        boot: boot ?? null,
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
      platform,
      enabled: setting || envForced,
      kind,
      available: kind !== 'none',
      reason,
      potentialReason: reason,
      confines: sandboxConfinementForPlatform(platform, kind),
      runtime: runtimeView(sandboxState.detectShellSandboxCapability()),
      workerRuntime: runtimeView(sandboxState.detectPluginWorkerSandboxCapability()),
      workerRestartPending:
        boot !== undefined && wantsConfinement !== sandboxState.isPluginWorkerConfinementRequestedAtBoot(),
      ...homePrivacy(),
      boot: boot ? sandboxBootOutcomeView(boot) : null,
    };
  });

  handle(PERMISSIONS.sandboxWindowsStatus, {}, () => {
    const unread = { ok: true, userState: null, wfpState: null, ready: false, instructions: '' } as const;
    if (process.platform !== 'win32') return { ...unread, applicable: false };
    const privacy = homePrivacy();
    return { ...unread, applicable: true, ...(privacy ?? { helperError: HELPER_MISSING }) };
  });

  handle(PERMISSIONS.sandboxWindowsInstall, { intent: 'payload' }, () => ({
    ok: true,
    outcome: 'failed',
    errorCode: HELPER_MISSING,
  }));
}

const runtimeView = ({ kind, confidence, reason, confines }: SandboxCapability): SandboxRuntimeView => ({
  kind,
  confidence,
  reason,
  ...(confines && { confines }),
});

function homePrivacy(): { homePrivacyError: HomePrivacyError } | undefined {
  const failure = getQorHomePrivacyFailure();
  if (!failure) return undefined;
  const { home, failedPath: path = home, category, extraPrincipals = [] } = failure;
  const approvedForSession = areExtensionsWithoutIsolationApproved();
  return { homePrivacyError: { path, category, extraPrincipals, approvedForSession } };
}
