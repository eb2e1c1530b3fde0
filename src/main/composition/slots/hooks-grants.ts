/*
 * Starts the tool execution, then the script hooks, then the shells, all around one shared
 * `toolExecutionParts` object. That object is completed in place before the hooks and the shells
 * receive it.
 */
import { type ShellServices, startShells } from '../../shell/shell-stage.ts';
import { hostTerminalApprovalFacts } from '../../terminal/tools/terminal-run.ts';
import { startToolExecution, type ToolExecutionServices } from '../../tool-execution/executor-stage.ts';
import { type ScriptHookServices, startScriptHooks } from '../../tool-execution/hooks/hook-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends ToolExecutionServices, ScriptHookServices, ShellServices {}
}

export const hooksGrants: CompositionModule = {
  name: 'hooks-grants',
  async boot(context) {
    const execution = startToolExecution(context);
    execution.toolExecutionParts.hostTerminalFacts = hostTerminalApprovalFacts;
    const { recordReviewerDecision } = context;
    // The key is added only if the context already has the function; otherwise it isn't set at
    // all, not even to undefined.
    if (recordReviewerDecision) Object.assign(execution.toolExecutionParts, { recordReviewerDecision });
    const scriptHooks = await startScriptHooks(context, execution.toolExecutionParts);
    // The shells start only once the hooks are ready.
    return { ...execution, ...scriptHooks, ...(await startShells(context, execution.toolExecutionParts)) };
  },
};
