// Starts the user's own shell in a pseudo-terminal.
import { randomBytes } from 'node:crypto';
import { accessSync, constants, statSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import type { AgentInput, TerminalSpawnRequest } from '../../shared/terminal-session.ts';
import { buildHostShellChildEnv } from '../shell-analysis/shells/child-environment.ts';
import { TerminalBlockTracker } from './block-tracker.ts';
import { HostTerminalControl } from './host-control.ts';
import { buildShellLaunchPlan, resolveTerminalInterpreter, type ShellLaunchPlan, shellNameOf } from './launch-plan.ts';
import { type Pty, type RecordListener, TerminalRecord } from './terminal-record.ts';
import { terminalSize } from './terminal-size.ts';

export interface LaneSpawn {
  readonly request: TerminalSpawnRequest;
  readonly ownerWindowId: number | null;
  readonly listener: RecordListener;
  readonly signal: AbortSignal;
  /** What was made so far goes when the start fails or is called off. */
  readonly onCleanup: (release: () => unknown) => void;
}

/**
 * 16 random bytes give 32 hexadecimal characters.
 */
export const newTerminalSessionId = (): string => randomBytes(16).toString('hex');

/** Loaded with the first terminal. */
export async function spawnPty(
  file: string,
  args: readonly string[],
  options: { cwd: string; cols: number; rows: number; env: Record<string, string> },
): Promise<Pty> {
  // Imported inside the function so that the native module is not loaded with this one. Later
  // calls get the module already loaded.
  const { spawn } = await import('@lydell/node-pty');
  return spawn(file, [...args], { name: 'xterm-256color', ...options });
}

/**
 * Checks the folder and the interpreter before it makes anything, then plans the launch, starts
 * the process and wraps it in a record. Each thing that needs release is passed to onCleanup right
 * after it is made, so a throw at any later step leaves the caller able to undo it.
 */
export async function spawnHostTerminalPty(spawn: LaneSpawn): Promise<TerminalRecord> {
  const { request, ownerWindowId, listener, signal, onCleanup } = spawn;
  // Only a missing cwd falls back to this process's folder. An empty one is passed on and refused,
  // as it is not absolute.
  const initialCwd = existingFolder(request.cwd ?? process.cwd());
  const interpreter = resolveTerminalInterpreter();
  assertExecutable(interpreter.command);
  const { ZDOTDIR } = process.env;
  const env = buildHostShellChildEnv({
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    ...(ZDOTDIR !== undefined && { ZDOTDIR }),
  });
  const plan = await buildShellLaunchPlan(interpreter, env);
  onCleanup(plan.cleanup);
  // The plan was awaited, so the start may have been called off meanwhile. Throwing here avoids
  // starting a shell that nobody wants.
  signal.throwIfAborted();
  const size = terminalSize(request);
  const pty = await spawnPty(plan.command, plan.args, { ...size, cwd: initialCwd, env: plan.env });
  // SIGKILL, because a shell can ignore milder signals. On Windows node-pty accepts no signal, so
  // none is given.
  onCleanup(() => pty.kill(process.platform === 'win32' ? undefined : 'SIGKILL'));
  const { nonce, marksPromptEnd, integrationUnavailableReason } = plan;
  const shellName = shellNameOf(plan.command);
  const record = new TerminalRecord(
    {
      info: {
        tabId: request.tabId,
        lane: 'manual',
        terminalSessionId: newTerminalSessionId(),
        substrate: 'host',
        initialCwd,
        currentCwd: null,
        cwdSource: 'unavailable',
        shellIntegration: false,
        ...(integrationUnavailableReason && { integrationUnavailableReason }),
      },
      ...{ pty, ownerWindowId, shellName, cols: size.cols },
      blocks: new TerminalBlockTracker({ nonce, marksPromptEnd }),
      cleanupIntegration: plan.cleanup,
      control: new HostTerminalControl(agentInputOf(shellName, plan)),
    },
    listener,
  );
  // Spawning was awaited as well. If the start was called off during it, the throw keeps the
  // record from being handed out, and the kill registered above can end the shell.
  signal.throwIfAborted();
  return record;
}

/**
 * PowerShell is named first and gets its own answer whether or not its integration works. Of the
 * rest, only zsh and bash with working integration are supported; fish, for example, is not.
 */
function agentInputOf(shellName: string, plan: ShellLaunchPlan): AgentInput {
  if (shellName === 'pwsh') return 'powershell';
  const isKnown = shellName === 'zsh' || shellName === 'bash';
  return isKnown && !plan.integrationUnavailableReason ? 'supported' : 'unsupported';
}

function existingFolder(path: string): string {
  // A relative path is refused because it would be taken from this process's folder. A missing
  // entry gives undefined instead of an error from the file system, so it ends in the same
  // message.
  if (!isAbsolute(path) || !statSync(path, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error('terminal cwd must be an existing absolute directory');
  }
  return resolve(path);
}

function assertExecutable(file: string): void {
  // Needed beside the access check, since a directory can carry the execute bit too. A missing
  // file already throws in statSync. Windows has no such bit, so there only existence is checked.
  if (!statSync(file).isFile()) throw new Error('terminal interpreter is not a file');
  accessSync(file, process.platform === 'win32' ? constants.F_OK : constants.X_OK);
}
