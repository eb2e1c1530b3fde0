import type { HostShellExecutionPlan } from '../sandbox/contracts.ts';
import { createSandboxProcessHome, type SandboxProcessHome } from '../sandbox/process-home.ts';
import { buildHostShellChildEnv, buildSafeChildEnv } from '../shell-analysis/shells/child-environment.ts';
import { resolveShell } from '../shell-analysis/shells/shell-resolution.ts';
import type { ResolvedShell } from '../shell-analysis/shells/shell-paths.ts';
import { type CwdProbe, withCwdProbe } from './cwd-probe.ts';

export interface ShellCommand {
  readonly command: string;
  readonly resolvedCwd: string;
  readonly plan: HostShellExecutionPlan;
}

/** A shell that is ready for one command. What was made for it goes when the command has ended. */
export interface ShellPreparation extends ShellCommand {
  readonly shell: ResolvedShell;
  readonly environment: Readonly<Record<string, string>>;
  readonly cwdProbe: CwdProbe;
  /** Of a confined command. */
  readonly home?: SandboxProcessHome;
}

/** In the sandbox the user's logins and settings are out of reach, and programs find an empty home. */
export async function prepareBashShell(command: ShellCommand, signal?: AbortSignal): Promise<ShellPreparation> {
  signal?.throwIfAborted();
  const shell = resolveShell('bash');
  const { resolvedCwd, plan } = command;
  const home = plan.mode === 'asrt' ? await createSandboxProcessHome() : undefined;
  const base = home ? buildSafeChildEnv(home.env) : buildHostShellChildEnv();
  return {
    ...command,
    shell,
    environment: Object.freeze({ ...base, PWD: resolvedCwd }),
    cwdProbe: withCwdProbe(command.command),
    ...(home && { home }),
  };
}
