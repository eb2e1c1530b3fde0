/*
 * Runs one harmless script, `exit 0`, through the wrapper that the caller hands in, and throws an
 * AsrtRuntimeProbeError when wrapping, running or finishing it fails. The wrapped command lives
 * inside an egress invocation, whose token serves as its command id, so the command is finished
 * first and the invocation released after it, whether or not the run succeeds.
 */
import { spawn } from 'node:child_process';
import { CodedError } from '../../../shared/coded-error.ts';
import { openEgressInvocation } from '../../permissions/network/egress-invocations.ts';
import { buildSafeChildEnv } from '../../shell-analysis/shells/child-environment.ts';
import type { SandboxWrapOptions, WrappedSandboxCommand } from './runtime-adapter.ts';
import { getVendoredApplySeccompPath } from './runtime-assets.ts';

// That a sandbox is installed doesn't mean that this system lets it work. One command says so, before any other needs it.

const ASRT_RUNTIME_PROBE_ERROR_CODE = 'asrt-runtime-probe-failed';

export class AsrtRuntimeProbeError extends CodedError {
  constructor(message: string, cause?: unknown) {
    super(ASRT_RUNTIME_PROBE_ERROR_CODE, message, { cause });
    this.name = 'AsrtRuntimeProbeError';
  }
}

const DEADLINE_MS = 10_000;

export async function probeAsrtRuntime(
  wrap: (script: string, options: SandboxWrapOptions) => Promise<WrappedSandboxCommand>,
): Promise<void> {
  // The helper is looked for before the invocation is opened, so this early throw leaves nothing
  // to release. On Linux it also stops processors that have no helper folder.
  if (process.platform === 'linux' && getVendoredApplySeccompPath() === undefined) {
    throw new AsrtRuntimeProbeError('Unix socket filtering helper is unavailable');
  }
  const context = { workspaceRoot: process.cwd(), approvalSurface: 'unavailable' } as const;
  const invocation = openEgressInvocation({ kind: 'shell', toolName: 'bash', context });
  try {
    const wrapped = await wrap('exit 0', { commandId: invocation.token });
    try {
      await runConfiguredWrapperProbe(wrapped);
    } finally {
      await finishProbe(wrapped);
    }
  } catch (error) {
    // Errors of the run and of the cleanup keep their own message; whatever else was thrown, as by
    // `wrap`, becomes the cause of a new one.
    if (error instanceof AsrtRuntimeProbeError) throw error;
    throw new AsrtRuntimeProbeError('configured ASRT wrapper could not be prepared', error);
  } finally {
    invocation.release();
  }
}

async function finishProbe(wrapped: WrappedSandboxCommand): Promise<void> {
  try {
    await wrapped.finish();
  } catch (error) {
    throw new AsrtRuntimeProbeError('configured ASRT wrapper cleanup failed', error);
  }
}

export async function runConfiguredWrapperProbe(
  { argv, env }: Pick<WrappedSandboxCommand, 'argv' | 'env'>,
  deadlineMs: number = DEADLINE_MS,
): Promise<void> {
  const [program, ...args] = argv;
  if (!program) throw new AsrtRuntimeProbeError('configured ASRT wrapper returned no executable');
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const fail = (message: string, cause?: unknown) => reject(new AsrtRuntimeProbeError(message, cause));
  const child = spawn(program, args, { env: { ...buildSafeChildEnv(), ...env }, stdio: 'ignore', windowsHide: true });
  const timer = setTimeout(() => {
    // The promise is rejected before the kill: the later `close` reports SIGKILL, but a settled
    // promise ignores it, and the timeout stays the reason.
    fail(`configured ASRT wrapper timed out after ${deadlineMs}ms`);
    child.kill('SIGKILL');
  }, deadlineMs);
  child.once('error', (error) => fail('configured ASRT wrapper could not be spawned', error));
  child.once('close', (code, signal) => {
    // A child ended by a signal has a null code, so the signal is asked about first.
    if (signal) fail(`configured ASRT wrapper terminated by ${signal}`);
    else if (code !== 0) fail(`configured ASRT wrapper exited with status ${code ?? 'unknown'}`);
    else resolve();
  });
  try {
    await promise;
  } finally {
    // A pending timer would keep the process alive for up to the whole deadline.
    clearTimeout(timer);
  }
}
