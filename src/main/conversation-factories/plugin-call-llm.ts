import type { AuditLoggerPort } from '../conversation/contracts.ts';

export interface PluginLlmLimits {
  maxCalls?: number;
  windowMs?: number;
  now?: () => number;
}

export interface LlmCaller<Options> {
  callLlm(prompt: string, options?: Options): Promise<string>;
}

/** A plugin asks the user's model at the user's cost: it may do so a number of times within a window of time. */
export function createPluginCallLlm<Options>(
  llmCaller: LlmCaller<Options>,
  auditLogger: AuditLoggerPort,
  { maxCalls = 20, windowMs = 600_000, now = Date.now }: PluginLlmLimits = {},
): (pluginId: string, prompt: string, options?: Options) => Promise<string> {
  const callTimes = new Map<string, number[]>();
  const audit = (type: string, input: string) =>
    auditLogger.log({ timestamp: new Date(now()).toISOString(), sessionId: 'plugin', type, input });

  return async (pluginId, prompt, options) => {
    const at = now();
    const recent = (callTimes.get(pluginId) ?? []).filter((time) => at - time < windowMs);
    callTimes.set(pluginId, recent);
    if (recent.length >= maxCalls) {
      try {
        audit('error', `[${pluginId}] callLlm rate-limit exceeded (${recent.length}/${maxCalls} in ${windowMs}ms)`);
      } catch {
        // The plugin is refused all the same.
      }
      throw new Error(`[${pluginId}] callLlm rate-limit exceeded: at most ${maxCalls} calls per ${windowMs}ms`);
    }
    recent.push(at);
    audit('tool_call', `[${pluginId}] callLlm promptLen=${prompt.length}`);
    return llmCaller.callLlm(prompt, options);
  };
}
