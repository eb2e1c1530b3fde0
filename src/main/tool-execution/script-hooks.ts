/*
 * Turns a tool call into the plain record given to script hooks, leaving out optional fields that
 * are not set.
 */
import type { ScriptHookCall } from './contracts.ts';
import type { ToolCall } from './tool-call.ts';

/** The call as the scripts of user and plugins hear of it. */
export function scriptHookCallOf(call: ToolCall): ScriptHookCall {
  const { tool, category, input, cwd, sessionId, permissionContext, signal } = call;
  // The input is cloned, so a change made to the record's input does not reach the call.
  return {
    toolName: tool.name,
    source: tool.source,
    category,
    input: structuredClone(input),
    permissionContext,
    cwd,
    ...(sessionId !== undefined && { sessionId }),
    ...(tool.mcpServerId && { mcpServerId: tool.mcpServerId }),
    ...(tool.pluginId && { pluginId: tool.pluginId }),
    ...(signal && { abortSignal: signal }),
  };
}
