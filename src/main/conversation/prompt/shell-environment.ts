/*
 * Turns a shell plan into the fenced section of the prompt that says where commands run. The order
 * is fixed: the place, the confinement, the default route, a note for one substrate, whether the
 * host can be asked for, and the pipeline note. A blocked plan gets one line instead of those
 * about the place, which may themselves open with the reason for a fallback. Nothing is kept
 * between calls.
 */
import { t } from '../../../i18n/runtime.ts';

// Where the shell tools run changes what the agent can rely on: which files it reaches, whose logins it has, and whether
// a refused command can be put before the user.
export interface ShellPlan {
  readonly mode: 'plain' | 'asrt' | 'blocked';
  readonly fallbackReason: string;
  readonly requiresExplicitUserApproval: boolean;
  readonly platform: string;
  readonly substrate: string;
  readonly capability: {
    /**
     * Absent when nothing is known about the confinement; the prompt then says so instead of
     * reporting three times false.
     */
    readonly confines?: { readonly filesystem: boolean; readonly process: boolean; readonly network: boolean };
  };
}

export interface ShellExecution {
  plan: ShellPlan;
  /** Whether somebody is there to allow a command outside the sandbox. */
  canRequestHost: boolean;
}

export function shellExecutionEnvironment({ plan, canRequestHost }: ShellExecution): string {
  const { mode, substrate, capability } = plan;
  const isSandboxed = mode === 'asrt';
  const { confines } = capability;
  return [
    '<shell-execution-environment>',
    ...(mode === 'blocked' ? [t('shellExecution.blocked')] : placeLines(plan)),
    confines
      ? t('shellExecution.confinement', {
          filesystem: String(confines.filesystem),
          process: String(confines.process),
          network: String(confines.network),
        })
      : t('shellExecution.confinementUnspecified'),
    t('shellExecution.defaultRoute'),
    ...(isSandboxed && substrate === 'mxc' ? [t('shellExecution.mxcBashUnavailable')] : []),
    canRequestHost ? t('shellExecution.hostRequest') : t('shellExecution.noInteractiveApproval'),
    t('shellExecution.pipelineStatus'),
    '</shell-execution-environment>',
  ].join('\n');
}

/**
 * Not called for a blocked plan, so its fallback reason stays unsaid: 'blocked' with
 * 'requested-sandbox-unavailable' gives the blocked line alone.
 */
function placeLines(plan: ShellPlan): string[] {
  const isSandboxed = plan.mode === 'asrt';
  return [
    ...fallbackLine(plan),
    t('shellExecution.location', { platform: plan.platform }),
    isSandboxed ? t('shellExecution.temporaryHome') : t('shellExecution.hostHome'),
    isSandboxed ? t('shellExecution.isolatedAuthentication') : t('shellExecution.hostAuthentication'),
    t('shellExecution.currentUser'),
  ];
}

/**
 * Gives at most one line, as an array so that no remark leaves no blank line in the section. A
 * missing sandbox is mentioned either way, while the two reasons below it are mentioned only if
 * the user must be asked.
 */
function fallbackLine({ fallbackReason, requiresExplicitUserApproval: mustAsk }: ShellPlan): string[] {
  switch (fallbackReason) {
    case 'requested-sandbox-unavailable':
      return [mustAsk ? t('shellExecution.sandboxUnavailableAsk') : t('shellExecution.sandboxUnavailable')];
    case 'disabled-by-setting':
    case 'platform-unsupported':
      return mustAsk ? [t('shellExecution.boundaryUnverifiedAsk')] : [];
    // The reason is a plain string, so a value not listed here passes without a remark, even when
    // approval is required.
    default:
      return [];
  }
}
