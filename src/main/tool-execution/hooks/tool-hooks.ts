/*
 * Runs the manager's hooks for one tool call under an authority made from the surrounding one and
 * the call's permission context. Tool events pass through `runPluginScriptHooks`, which ends them
 * when either the call or the surrounding work is aborted; lifecycle events go straight to the
 * manager.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { currentInvocationAuthority, runWithInvocationAuthority } from '../../conversation/invocation-authority.ts';
import type { HookChainResult, HookType, ScriptHookCall, ScriptHooksOfCalls } from '../contracts.ts';
import { untilAborted } from '../until-aborted.ts';
import { CANCELLED } from './hook-chain.ts';
import type { ScriptHookManager } from './script-hook-manager.ts';

const OTHER_PRINCIPAL = {
  code: 'other-principal',
  reason: 'This principal requires local approval for the action.',
} as const;

const RUNS = { pre: 'runPreToolUse', post: 'runPostToolUse', perm: 'runPermissionRequest' } as const;

/** The hooks around one call. They act on the authority of that call and end with it. */
export async function runPluginScriptHooks(
  manager: ScriptHookManager,
  type: HookType,
  { permissionContext, abortSignal, sessionId = 'unknown', ...details }: ScriptHookCall,
): Promise<HookChainResult> {
  const current = currentInvocationAuthority();
  // Either signal may be missing. With neither, the combined signal never fires.
  const signal = AbortSignal.any([abortSignal, current?.abortSignal].filter((one) => one !== undefined));
  if (signal.aborted) return CANCELLED;
  const { headless, ownerUnattended, approvalSurface, remoteControllerAuthority } = permissionContext;
  // Later fields override the inherited ones. Hooks switched off outside stay off, and the call's
  // own floor goes before `OTHER_PRINCIPAL`, which goes before the inherited floor.
  const authority = definedFields({
    ...current,
    allowExternalHooks: current?.allowExternalHooks !== false,
    headless,
    ownerUnattended,
    approvalSurface,
    remoteControllerAuthority,
    abortSignal: signal,
    floor: permissionContext.floor ?? (permissionContext.otherPrincipal ? OTHER_PRINCIPAL : current?.floor),
  });
  const call = { ...details, sessionId, trustOrigin: permissionContext.trustOrigin };
  try {
    return await untilAborted(
      signal,
      runWithInvocationAuthority(authority, () => manager[RUNS[type]](call, { abortSignal: signal })),
    );
  } catch (error) {
    // Once aborted, whatever error surfaces counts as the cancellation.
    if (signal.aborted) return CANCELLED;
    throw error;
  }
}

export const scriptHooksOfCalls = (manager: ScriptHookManager): ScriptHooksOfCalls => ({
  runToolHooks: (type, call) => runPluginScriptHooks(manager, type, call),
  runLifecycleEvent: (event, sessionId, trustOrigin, details) =>
    manager.runLifecycleEvent(event, sessionId, trustOrigin, details),
});
