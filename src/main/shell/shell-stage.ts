/*
 * Connects shell commands to the rest of the program at startup. It puts the shell calls into the
 * parts that the tool executor works with, registers what must be released when conversations end,
 * and returns the services that list tasks and describe the place of execution.
 */
import { type BootstrapContext, need } from '../composition/service-map.ts';
import type { ShellExecution } from '../conversation/prompt/shell-environment.ts';
import type { ShellTasksPort } from '../ipc/chat/chat-context.ts';
import { releaseEgressSessions } from '../permissions/network/egress-grant-store.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import type { ToolExecutionParts } from '../tool-execution/executor-stage.ts';
import { createShellCalls } from '../tool-execution/shell-calls.ts';
import { createShellMachinery } from './shell-machinery.ts';
import { controlShellTask, endShellSessions, listShellTasks } from './shell-tasks.ts';

export interface ShellServices {
  shellTasks: ShellTasksPort;
  /** What prompts say about the place where commands run. */
  getShellExecution: () => ShellExecution;
}

/** Tool calls that run commands work from here on. */
export async function startShells(context: BootstrapContext, parts: ToolExecutionParts): Promise<ShellServices> {
  const { permissionManager, sandboxReady, sessionScopeReleases } = need(
    context,
    'permissionManager',
    'sandboxReady',
    'sessionScopeReleases',
  );
  const shellCalls = createShellCalls(createShellMachinery(permissionManager));
  parts.shellCalls = {
    ...shellCalls,
    // Stands after the spread and so replaces the plain `prepare`. Without the wait a command
    // could be planned before the sandbox is set up.
    async prepare(request) {
      await sandboxReady();
      return shellCalls.prepare(request);
    },
  };
  parts.sandboxFsContained = () => sandboxState.isActiveSandboxFilesystemContainedForPluginEffects();
  // `void` drops the promise, so whoever runs the releases does not wait for background shells to
  // end.
  sessionScopeReleases.push(releaseEgressSessions, (isEnded) => void endShellSessions(isEnded));
  // A single run begins at once, and its prompt must not speak of a sandbox that is just being set up.
  const { foreseenSandbox } = context;
  if (context.mode === 'headless' && !foreseenSandbox) await sandboxReady();
  return {
    shellTasks: { listShellTasks, controlShellTask },
    // The plan is looked up at each call: a foreseen one serves only while the gate is undecided,
    // and the real one follows.
    getShellExecution: () => ({
      plan:
        foreseenSandbox && sandboxState.isSandboxGateUndecidedAtBoot()
          ? sandboxState.foreseeHostShellExecutionPlan(foreseenSandbox)
          : sandboxState.getHostShellExecutionPlan(),
      canRequestHost: context.mode === 'desktop',
    }),
  };
}
