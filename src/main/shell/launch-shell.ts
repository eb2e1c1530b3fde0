import { type ChildProcess, spawn } from 'node:child_process';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';
import { admitManagedChildSpawn } from '../managed-children/managed-children.ts';
import { type EgressOwner, openEgressInvocation } from '../permissions/network/egress-invocations.ts';
import { getBuiltinShellSessionReadPolicy } from '../sandbox/filesystem/deny-lists.ts';
import { sandboxRuntime } from '../sandbox/runtime/runtime-adapter.ts';
import { buildHostExecutionGateScript } from './host-gate.ts';
import { beginAgentTerminalObservation, type CommandObservation } from './observation.ts';
import type { PausableDeadline } from './pausable-deadline.ts';
import type { ConsumedShellPermit } from './permit.ts';
import type { ShellPreparation } from './shell-preparation.ts';

const log = createLogger('shell');

export interface LaunchOptions {
  /** Tells the children of the host apart in its log. */
  readonly label: string;
  readonly withCwdProbe: boolean;
  readonly sessionId?: string;
  /** Folders of the user in which a confined command may write. */
  readonly writeRoots: readonly string[];
  readonly owner: EgressOwner;
  readonly permit?: ConsumedShellPermit;
  readonly signal?: AbortSignal;
  readonly deadline?: PausableDeadline;
}

export interface LaunchedShell {
  readonly child: ChildProcess;
  readonly observation: CommandObservation | undefined;
  /** The shell waits for the host's word. */
  readonly isGated: boolean;
  readonly notices: readonly string[];
  /** What the sandbox found when the command had ended. */
  readonly aftermath: Promise<string | undefined>;
  /** The token that its connections show. */
  readonly egressToken?: string;
}

/** Starts a prepared command, in the sandbox or plainly. What was made for it is released when it has ended. */
export async function launchShell(preparation: ShellPreparation, options: LaunchOptions): Promise<LaunchedShell> {
  const release = new AsyncDisposableStack();
  release.defer(() => preparation.home?.cleanup());
  try {
    return await start(preparation, options, release);
  } catch (error) {
    await release.disposeAsync();
    throw error;
  }
}

async function start(
  preparation: ShellPreparation,
  options: LaunchOptions,
  release: AsyncDisposableStack,
): Promise<LaunchedShell> {
  const { command, cwdProbe, resolvedCwd: cwd, shell, environment, home } = preparation;
  const { label, permit, signal, owner } = options;
  const script = options.withCwdProbe ? cwdProbe.script : command;
  const gate = permit && buildHostExecutionGateScript(permit.cwdIdentity, 'bash');
  let program: string = shell.cmd;
  let args: readonly string[] = shell.shellArgs((gate ?? '') + script);
  let env = environment;
  let notices: readonly string[] = [];
  let egressToken: string | undefined;
  const aftermath = Promise.withResolvers<string | undefined>();
  if (home) {
    const invocation = openEgressInvocation(owner, {
      ...(signal && { abortSignal: signal }),
      ...(options.deadline && { pauseClock: options.deadline.pause }),
    });
    release.defer(() => invocation.release());
    egressToken = invocation.token;
    const { allowRead, denyRead, floorPierces } = getBuiltinShellSessionReadPolicy(options.sessionId);
    const wrapped = await sandboxRuntime.wrapToolCommand(script, {
      commandId: invocation.token,
      filesystem: {
        allowWrite: [...options.writeRoots, home.path],
        allowRead,
        denyRead,
        floorPierces: [...floorPierces, home.path],
      },
      ...(signal && { abortSignal: signal }),
    });
    release.defer(() => {
      aftermath.resolve(wrapped.finish());
      return aftermath.promise.then(() => undefined);
    });
    [program, ...args] = wrapped.argv as [string, ...string[]];
    env = { ...environment, ...wrapped.env };
    notices = wrapped.notices;
  } else {
    aftermath.resolve(undefined);
    const endHostWork = await sandboxRuntime.beginHostWork([cwd, ...options.writeRoots]);
    if (endHostWork) release.defer(endHostWork);
  }
  signal?.throwIfAborted();
  admitManagedChildSpawn(label);
  const isGated = gate !== undefined;
  const child = spawn(program, args, {
    cwd,
    env,
    detached: process.platform !== 'win32', // a group of its own, so that nothing of it is left behind
    stdio: ['ignore', 'pipe', 'pipe', ...(isGated ? (['pipe'] as const) : [])],
    windowsHide: true,
  });
  const observation = beginAgentTerminalObservation({
    kind: 'shell',
    command,
    cwd,
    sandbox: home ? { mode: 'isolated', detail: preparation.plan.substrate } : { mode: 'unconfined', detail: 'host' },
  });
  if (egressToken !== undefined) observation?.bindEgress(egressToken);
  const end = () =>
    void release.disposeAsync().catch((error: unknown) => {
      log.warn('%s: what was made for a command could not be released: %s', label, errorMessageOf(error));
    });
  child.once('close', end);
  child.once('error', () => {
    if (child.pid === undefined) end(); // it never started, and will not close
  });
  return {
    ...{ child, observation, isGated, notices, aftermath: aftermath.promise },
    ...(egressToken !== undefined && { egressToken }),
  };
}
