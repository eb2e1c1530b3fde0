// Starts the shell of a conversation in a pseudo-terminal inside the sandbox. No window shows it; the agent reads it.
import { randomBytes } from 'node:crypto';
import { openEgressInvocation } from '../permissions/network/egress-invocations.ts';
import { getBuiltinShellSessionReadPolicy } from '../sandbox/filesystem/deny-lists.ts';
import { createSandboxProcessHome } from '../sandbox/process-home.ts';
import { sandboxRuntime } from '../sandbox/runtime/runtime-adapter.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { buildSafeChildEnv } from '../shell-analysis/shells/child-environment.ts';
import { TerminalBlockTracker } from './block-tracker.ts';
import { type LaneSpawn, newTerminalSessionId, spawnPty } from './host-lane.ts';
import { assertInnerPtyRelay, innerPtyShellCommand } from './inner-pty-relay.ts';
import { resolveTerminalInterpreter, shellNameOf } from './launch-plan.ts';
import { createGitPolicyChangedCheck } from './protected-places.ts';
import { integratedShellOf, writeShellIntegrationFiles } from './shell-integration.ts';
import { TerminalRecord } from './terminal-record.ts';
import { ownPtySlavePath, renderHandoffScript, spawnThroughHandoff, TRAMPOLINE_ENV } from './tty-handoff.ts';

// A line that reaches the right edge is drawn in a way that nobody can compare with what was typed.
const SIZE = { cols: 4096, rows: 24 };
/**
 * Takes the place of a configured shell that integratedShellOf does not know.
 */
const FALLBACK_SHELL = '/bin/bash';

/**
 * The platform is tested first, so on win32 neither sandbox object is asked.
 */
export const canContainShells = (): boolean =>
  process.platform !== 'win32' && sandboxRuntime.isShellSandboxActive() && sandboxState.isActiveSandboxShellContained();

/** Whether the sandbox around the terminal is still the one of today. */
export const isContained = ({ info }: TerminalRecord): boolean =>
  canContainShells() && info.sandboxGeneration === sandboxState.getSandboxGeneration();

/**
 * Builds up home, integration files, egress, wrapped command, process and record in this order.
 * Releases are registered as soon as the resource is there, and the stack runs them in reverse:
 * the process is killed first, then the wrapped command is finished, the egress released, and the
 * home removed last, when nothing started here uses it any more.
 */
export async function spawnAgentTerminalPty(spawn: LaneSpawn, sessionId: string): Promise<TerminalRecord> {
  const { request, ownerWindowId, listener, signal, onCleanup } = spawn;
  const { tabId, cwd = process.cwd() } = request;
  if (!canContainShells()) throw new Error('an agent terminal needs an active sandbox that contains shells');
  // Read before the first await, so that a sandbox that changes while the shell starts shows up as
  // a different generation in isContained.
  const sandboxGeneration = sandboxState.getSandboxGeneration();
  const release = new AsyncDisposableStack();
  // Registered while the stack is still empty, so a start that fails half way can be released too.
  // The record gets the same call as cleanupIntegration; disposing a second time does nothing.
  onCleanup(() => release.disposeAsync());

  const home = await createSandboxProcessHome();
  release.defer(() => home.cleanup());
  const wanted = resolveTerminalInterpreter().command;
  const shell = integratedShellOf(wanted) ? wanted : FALLBACK_SHELL;
  // One value goes to both the integration files and the block tracker, and they must agree on it.
  // 32 bytes give 64 hex digits.
  const nonce = randomBytes(32).toString('hex');
  const integration = await writeShellIntegrationFiles(home.path, shell, { nonce, sandboxEnv: home.env });
  // Not tied to signal: the record receives this controller together with the token, and aborting
  // the start does not trigger it.
  const egressAbort = new AbortController();
  const egress = openEgressInvocation({ kind: 'terminal', tabId, sessionId }, { abortSignal: egressAbort.signal });
  release.defer(() => egress.release());

  // Later entries win: integration over home, and the shell, terminal and folder values over both.
  const env = buildSafeChildEnv({
    ...{ ...home.env, ...integration.env },
    ...{ SHELL: shell, TERM: 'xterm-256color', COLORTERM: 'truecolor', PWD: cwd },
  }) as Record<string, string>;
  // Left to the start functions to call, since only they know which terminal path needs write
  // access: none behind the relay, the path of the waiting terminal in the handoff.
  const wrap = async (script: string, terminal: readonly string[]) => {
    const { allowRead, denyRead, floorPierces } = getBuiltinShellSessionReadPolicy(sessionId);
    const wrapped = await sandboxRuntime.wrapTerminalCommand(script, {
      commandId: egress.token,
      abortSignal: signal,
      filesystem: {
        allowWrite: [cwd, home.path, ...terminal],
        ...{ allowRead, denyRead },
        floorPierces: [...floorPierces, home.path],
      },
    });
    // Registered before the shell runs behind it, so finish is called even when the spawn fails,
    // and after the kill when it succeeds.
    release.defer(async () => {
      await wrapped.finish();
    });
    return wrapped;
  };
  // Win32 was refused above, so the relay serves linux and other systems that can contain shells.
  const start = process.platform === 'darwin' ? startThroughHandoff : startBehindRelay;
  const { pty, wrapped } = await start({ shell, cwd, env, wrap, signal, temporary: home.env['TMPDIR']! });
  release.defer(() => pty.kill('SIGKILL'));
  const hasProtectedPlaces = process.platform === 'linux';
  const record = new TerminalRecord(
    {
      info: {
        ...{ tabId, lane: 'agent', terminalSessionId: newTerminalSessionId(), substrate: 'asrt' },
        ...{ initialCwd: cwd, currentCwd: null, cwdSource: 'unavailable', shellIntegration: false, sandboxGeneration },
      },
      ...{ pty, ownerWindowId, shellName: shellNameOf(shell), cols: SIZE.cols, egressAbort, egressToken: egress.token },
      blocks: new TerminalBlockTracker({ nonce, marksPromptEnd: true }),
      hostNotices: wrapped.notices,
      checkRepositories: wrapped.check,
      cleanupIntegration: () => release.disposeAsync(),
      ...(hasProtectedPlaces && { gitPolicyChanged: createGitPolicyChangedCheck(wrapped.filesystemPolicy) }),
    },
    listener,
  );
  // Stays behind the constructor, so that the record is in place before output is let through.
  pty.resume();
  // An abort during the last steps still rejects the start here; the cleanup registered at the top
  // then has the whole stack to release.
  signal.throwIfAborted();
  return record;
}

type Wrap = (script: string, terminal: readonly string[]) => ReturnType<typeof sandboxRuntime.wrapTerminalCommand>;

interface ShellStart {
  readonly shell: string;
  readonly cwd: string;
  readonly env: Record<string, string>;
  /**
   * Used by the relay alone; the handoff leaves it aside.
   */
  readonly temporary: string;
  readonly wrap: Wrap;
  readonly signal: AbortSignal;
}

/**
 * Wraps the command first and then spawns the result in a terminal, which works because no
 * terminal path has to be known for the policy.
 */
async function startBehindRelay({ shell, cwd, env, temporary, wrap, signal }: ShellStart) {
  await assertInnerPtyRelay();
  // The sandbox sets a folder for temporary files of its own; the shell keeps the one in its home.
  const places = ['TMPDIR', 'TMP', 'TEMP'].map((name) => `${name}=${temporary}`);
  // env sets the three variables inside the sandbox, right before it runs the shell, so they
  // override what the sandbox has set.
  const launch = { command: '/usr/bin/env', args: [...places, shell, '-l', '-i'] };
  const wrapped = await wrap(innerPtyShellCommand(shell, launch), []);
  // Wrapping may take a while; an abort in that time must not lead to a new process.
  signal.throwIfAborted();
  const [program, ...args] = wrapped.argv as [string, ...string[]];
  return { wrapped, pty: await spawnPty(program, args, { ...SIZE, cwd, env: { ...env, ...wrapped.env } }) };
}

/**
 * Goes the other way round: the terminal is opened first, with only TRAMPOLINE_ENV, because its
 * path must be known before the command can be wrapped. The callback then wraps the shell and
 * returns the script that carries the full environment, in which values of the sandbox win over
 * equal names.
 */
async function startThroughHandoff({ shell, cwd, env, wrap, signal }: ShellStart) {
  // Assigned in the callback, so it may be read only after spawnThroughHandoff has resolved.
  let wrapped!: Awaited<ReturnType<Wrap>>;
  const pty = await spawnThroughHandoff(
    (file, args) => spawnPty(file, args, { ...SIZE, cwd, env: { ...TRAMPOLINE_ENV } }),
    async (waiting) => {
      // exec lets the shell replace the process that runs the script instead of staying a child of
      // it.
      wrapped = await wrap(`exec '${shell}' -l -i`, [ownPtySlavePath(waiting)]);
      return renderHandoffScript(wrapped.argv, { ...env, ...wrapped.env });
    },
    { signal },
  );
  return { pty, wrapped };
}
