/*
 * Defines the bash tool, which takes a call from its input to a started shell and an answer. The
 * input is parsed, the call is admitted by a permit or a route grant, and the shell is prepared
 * and launched. A background command is then registered with backgroundShellManager and answered
 * at once; a foreground command is awaited through runBashCommand, and finish() updates the
 * session's folder and adds notes to the output. Admission has to come first, because nothing may
 * be prepared or launched for a call that was refused.
 */
import { resolve } from 'node:path';
import { z } from 'zod';
import { errorMessageOf } from '../../shared/error-message.ts';
import { resolveShellTimeoutMs } from '../../shared/tool-timeout-policy.ts';
import { executionRouter } from '../sandbox/routing/execution-grants.ts';
import { sandboxState } from '../sandbox/sandbox-state.ts';
import { DEFAULT_TIMEOUT_SECONDS, parseShellToolInput, type ShellToolInput } from '../sandbox/shell-tool-input.ts';
import { listShellLeafCommands } from '../shell-analysis/leaf-commands.ts';
import { isReadOnlyLeafCommand } from '../shell-analysis/read-only/read-only-commands.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../tool-execution/contracts.ts';
import { toolErrorResult, toolSessionId, ZodTool } from '../tool-execution/registry/tool-record.ts';
import { backgroundShellManager } from './background-shells.ts';
import { type BashRunResult, runBashCommand } from './bash-run.ts';
import { GATE_REFUSAL } from './host-gate.ts';
import { currentShellInvocationFacts } from './invocation-facts.ts';
import { type LaunchedShell, type LaunchOptions, launchShell } from './launch-shell.ts';
import { egressRefusalsOf } from './network-refusals.ts';
import { PausableDeadline } from './pausable-deadline.ts';
import { type ConsumedShellPermit, consumeShellExecutionPermit, createShellExecutionBinding } from './permit.ts';
import { sessionFolders } from './session-folders.ts';
import { prepareBashShell, type ShellPreparation } from './shell-preparation.ts';
import { annotateWithSandboxViolations, blockedEvidence } from './violation-hints.ts';

const DESCRIPTION = `Run a Bash command on the user's computer and get its output and exit code.

- Each command has a shell of its own. The folder in which it ends is where the next one starts; variables do not last.
- Prefer the file tools for reading, searching and changing files.
- The command is checked before it runs, so write what it does plainly: paths as they are, not put together by variables, command substitutions, braces or xargs; no eval, sudo, or piping into a shell. Pass longer programs to an interpreter in a quoted here-document.
- Nobody can type into it: use the options that make programs ask nothing.
- Start servers and watchers with run_in_background, read them with bash_output and end them with bash_kill.`;

export const BashToolInputSchema = z.object({
  command: z.string().min(1).describe('The command.'),
  cwd: z.string().optional().describe('The folder to run in, if not the current one.'),
  timeoutSeconds: z
    .number()
    .int()
    .min(1)
    .default(DEFAULT_TIMEOUT_SECONDS)
    .describe('After this time the command is ended.'),
  run_in_background: z.boolean().default(false).describe('Answer at once with a shell id; the command goes on.'),
  executionMode: z
    .enum(['default', 'host'])
    .default('default')
    .describe('"host" asks the user to let this command run outside the sandbox. Only when it cannot work inside.'),
  justification: z
    .string()
    .optional()
    .describe('With executionMode "host": why the command needs it, in one sentence.'),
});

export class BashTool extends ZodTool<typeof BashToolInputSchema> {
  readonly name = 'bash';
  readonly description = DESCRIPTION;
  readonly category = 'shell';
  readonly awaitCancellationSettlement = true;
  readonly inputSchema = BashToolInputSchema;

  protected async executeTyped(
    input: z.infer<typeof BashToolInputSchema>,
    context: ToolExecutionContext,
  ): Promise<ToolExecutionResult> {
    // Covers what the schema above does not express: "host" needs a justification and cannot be
    // combined with run_in_background.
    const asked = parseShellToolInput(input);
    if (!asked) return toolErrorResult('bash: a command outside the sandbox needs a justification, and no background.');
    // The input is passed on in its own form too, because a permit is matched against the call as
    // it came in, not against the parsed values.
    const admitted = admit(asked, input, context);
    if (!admitted) return { output: `spawn failed: ${GATE_REFUSAL}`, isError: true, metadata: {} };
    const { extraAllowedDirectories = [], abortSignal: signal, cwd: workspace, metadata } = context;
    const sessionId = toolSessionId(context);
    // With the workspace /w, a cwd of "sub" gives /w/sub, an absolute path replaces the workspace,
    // and no cwd gives /w itself.
    const resolvedCwd = resolve(workspace, asked.cwd ?? '.');
    const { command, timeoutSeconds, runInBackground } = asked;
    // Background shells are kept under their session, so without one the later calls could not
    // find the shell again.
    if (runInBackground && sessionId === undefined)
      return toolErrorResult('bash: there is no conversation to keep it.');
    // Launch and run are given this same object, so the time limit is not counted separately for
    // each.
    const deadline = new PausableDeadline(resolveShellTimeoutMs(timeoutSeconds));
    const { toolUseId } = metadata;
    // A background launch gets neither the signal nor the cwd probe: the end of this turn must not
    // stop it, and its last folder is not followed by the session.
    const launchOptions: LaunchOptions = {
      label: runInBackground ? 'tool:bash:background' : 'tool:bash',
      withCwdProbe: !runInBackground,
      writeRoots: onlyReads(command) ? [] : [workspace, ...extraAllowedDirectories],
      owner: {
        kind: 'shell',
        toolName: this.name,
        ...(toolUseId !== undefined && { toolUseId }),
        context: currentShellInvocationFacts(workspace),
      },
      deadline,
      ...(sessionId !== undefined && { sessionId }),
      ...(admitted.permit && { permit: admitted.permit }),
      ...(!runInBackground && { signal }),
    };
    let preparation: ShellPreparation;
    let launched: LaunchedShell;
    try {
      const plan = sandboxState.getHostShellExecutionPlan(asked.executionMode);
      preparation = await prepareBashShell({ command, resolvedCwd, plan }, signal);
      launched = await launchShell(preparation, launchOptions);
    } catch (error) {
      // A cancelled turn ends as an abort. Without this line it would be reported as a failed
      // spawn.
      signal.throwIfAborted();
      return { output: `spawn failed: ${errorMessageOf(error)}`, isError: true, metadata: {} };
    }
    // The assertion holds because a background call without a session was answered above.
    if (runInBackground) return startedInBackground(preparation, launched, sessionId!);
    const result = await runBashCommand(preparation, launched, {
      timeoutSeconds,
      deadline,
      signal,
      ...(metadata.toolOutputCaptureFactory && { captureFactory: metadata.toolOutputCaptureFactory }),
      ...(context.showOutput && { progress: { write: context.showOutput, end: () => undefined } }),
      ...(admitted.permit && { permit: admitted.permit }),
      ...(sessionId !== undefined && { sessionId }),
    });
    return finish(result, { preparation, launched, workspace, sessionId, extraAllowedDirectories });
  }
}

/** A command that gets no place to write in leaves none to be searched afterwards: most commands only look around. */
function onlyReads(command: string): boolean {
  const { leaves, parseError } = listShellLeafCommands(command);
  // `test -w` and `find -writable` change nothing, but their answer depends on the right to write.
  // With no write roots they would report folders as closed that are open to other commands.
  const asksForRights = leaves.some(({ argv }) => argv.includes('-w') || argv.includes('-writable'));
  // One leaf that is not known to be read-only gives the whole command the write roots, as does a
  // command that cannot be parsed. `ls && grep x f` passes if both of its leaves do.
  return !parseError && !asksForRights && leaves.every((leaf) => isReadOnlyLeafCommand(leaf));
}

/** The call runs on the route and in the way that was decided for it, or not at all. */
function admit(
  { command, timeoutSeconds, executionMode, runInBackground, cwd }: ShellToolInput,
  rawInput: unknown,
  context: ToolExecutionContext,
): { permit?: ConsumedShellPermit } | undefined {
  const plan = sandboxState.getHostShellExecutionPlan(executionMode);
  // A plan that needs the user's approval is admitted by a permit alone; a route grant in the
  // context is not looked at. The binding holds the input, the plan, the folder and the extra
  // directories, so that the permit is consumed for this very call.
  if (plan.requiresExplicitUserApproval) {
    const binding = createShellExecutionBinding({
      rawInput,
      plan,
      toolName: 'bash',
      toolUseId: context.metadata.toolUseId ?? '',
      executionCwd: context.cwd,
      extraAllowedDirectories: context.extraAllowedDirectories ?? [],
    });
    const permit = consumeShellExecutionPermit(context.hostShellExecutionPermit, binding);
    return permit && { permit };
  }
  // The folder is resolved in the same way as in executeTyped, so the grant is consumed for the
  // folder in which the command will run.
  const route = executionRouter.consumeExecutionGrantForShellInvocation({
    grant: context.executionRouteGrant,
    legacyPlan: plan,
    toolName: 'bash',
    command,
    cwd: resolve(context.cwd, cwd ?? '.'),
    timeoutSeconds,
    background: runInBackground,
  });
  // An empty object means admitted without a permit, undefined means refused. The caller tells
  // them apart by truthiness, so this must not become a plain pass-through of the route.
  return route ? {} : undefined;
}

function startedInBackground(
  { command }: ShellPreparation,
  { child, observation, aftermath }: LaunchedShell,
  sessionId: string,
): ToolExecutionResult {
  // No cwd probe, capture or progress is involved here. In contrast to a command that is moved
  // later, the manager is given the observation too and is not told to leave the output alone.
  const shellId = backgroundShellManager.register({
    sessionId,
    command,
    child,
    startedAt: new Date().toISOString(),
    killProcessGroup: process.platform !== 'win32',
    observation,
    aftermath,
  });
  const hint =
    'Read output with bash_output({ shellId }); stop it with bash_kill({ shellId }). This shell is managed by the session and is stopped when the session ends. Descendants that leave the owned process group may survive its cleanup.';
  return {
    output: JSON.stringify({ backgrounded: true, shellId, status: 'running', hint }),
    isError: false,
    metadata: { backgrounded: true, shellId },
  };
}

interface FinishedRun {
  readonly preparation: ShellPreparation;
  readonly launched: LaunchedShell;
  readonly workspace: string;
  readonly sessionId: string | undefined;
  readonly extraAllowedDirectories: readonly string[];
}

/**
 * reportedCwd is taken out of the result here: it serves the session's folder and is not part of
 * the tool's answer.
 */
async function finish({ reportedCwd, ...result }: BashRunResult, run: FinishedRun): Promise<ToolExecutionResult> {
  const { preparation, launched, workspace, sessionId, extraAllowedDirectories: allowedDirectories } = run;
  const { command, resolvedCwd, home } = preparation;
  const isMoved = result.metadata?.['backgrounded'] === true;
  // The output of a moved command is JSON, which appended notes would make unreadable, and the
  // command has not ended, so there is no last folder to follow.
  if (isMoved) return result;
  // Gives a note if the session could not stay where the command ended, for example because that
  // folder was deleted, and otherwise undefined. Without a session no folder is remembered.
  const reset =
    sessionId === undefined
      ? undefined
      : sessionFolders.follow(sessionId, reportedCwd, resolvedCwd, { workspace, allowedDirectories });
  // Goes by the code, not by the name: this is true for a command that ended with an error, for
  // whatever reason, if its preparation has a home. A successful command gets no sandbox hints.
  const wasStopped = home !== undefined && result.isError;
  const refusals = launched.egressToken === undefined ? [] : egressRefusalsOf(launched.egressToken);
  const output = wasStopped
    ? annotateWithSandboxViolations({ output: result.output, refusals }, command)
    : result.output;
  // The notes keep this order: launch, aftermath, folder reset. Missing ones are filtered out, as
  // join would turn them into empty paragraphs.
  const notes = [...launched.notices, await launched.aftermath, reset].filter((note) => note !== undefined);
  // The evidence is drawn from result.output and not from the annotated text, so that the added
  // hints are not taken for something the command printed.
  return {
    ...result,
    output: [output, ...notes].join('\n\n'),
    metadata: {
      ...result.metadata,
      ...(reset !== undefined && { cwdReset: true }),
      ...(wasStopped && blockedEvidence(result.output, command, resolvedCwd)),
    },
  };
}
