import { AsyncLocalStorage } from 'node:async_hooks';

export type EffectiveOrigin = 'mcp-app' | 'ui' | 'plugin';

// Who started the call that runs now. A call inside another can only raise it: a plugin that the user's click set off
// still acts for the user, and whatever an MCP App sets off stays that app's doing.
const origins = new AsyncLocalStorage<{ effectiveOrigin: EffectiveOrigin }>();

export function runWithInvocationOrigin<T>(first: unknown, second: unknown, run: () => T): T {
  return origins.run({ effectiveOrigin: resolveEffectiveOrigin(currentInvocationOrigin(), second, first) }, run);
}

export function resolveEffectiveOrigin(...origin: readonly [unknown, unknown, unknown]): EffectiveOrigin {
  if (origin.includes('mcp-app')) return 'mcp-app';
  return origin.includes('ui') ? 'ui' : 'plugin';
}

export const currentInvocationOrigin = (): EffectiveOrigin | undefined => origins.getStore()?.effectiveOrigin;
