/*
 * Hands a denied call to the permission manager's store and, if the call can be named by a replay
 * reference, attaches a closure that runs it again. The origin of the call is worked out first,
 * because without one there is no reference, and the entry is then listed for reading only. A
 * rerun goes through services.runAgain as a fresh tool use, bound to the project folder as it was
 * at the denial.
 */
import { randomUUID } from 'node:crypto';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';
import { inputSummary } from '../audit/audit-rows.ts';
import type { PermissionContext, ToolUseResult } from '../contracts.ts';
import {
  bindReplayRoot,
  createReplayReference,
  isTriggerOrigin,
  type ReplayOrigin,
  type ReplayReference,
  ROOT_CHANGED,
} from './replay-reference.ts';
import type { ToolCall } from '../tool-call.ts';

const log = createLogger('recently-denied');

/** The user finds the call among the denied ones, and can have it run after all. */
export async function listDenial(call: ToolCall, reason: string): Promise<void> {
  const store = call.services.permissionManager?.getRecentlyDenied?.();
  if (!store || call.denialIsListed) return;
  // Set before the first await, so a second denial of the same call that arrives while the store
  // is still writing returns at the check above.
  call.denialIsListed = true;
  const { tool, category, audit, request, sessionId, cwd } = call;
  const { id: toolUseId, input } = request.toolUse;
  const { pluginId, mcpServerId } = tool;
  const replayOrigin = replayOriginOf(call);
  const owners = { ...(pluginId && { pluginId }), ...(mcpServerId && { mcpServerId }) };
  const reference = replayOrigin && createReplayReference(input, { cwd, toolUseId, ...owners, replayOrigin });
  // The closure may run long after this call has ended, so it keeps its own copy of the input that
  // belongs to the digest in the reference.
  const copy = reference && structuredClone(input);
  try {
    await store.append({
      ...(sessionId !== undefined && { sessionId }),
      toolName: tool.name,
      source: tool.source,
      category,
      inputSummary: inputSummary(input, audit),
      reason,
      ...(reference && copy && { invocationRef: reference, rerun: () => rerun(call, reference, copy) }),
    });
  } catch (error) {
    // A failing store is only logged: the denial itself stands, and the caller gets no exception
    // from the append.
    log.warn('a denied call could not be listed: %s', errorMessageOf(error));
  }
}

function replayOriginOf({ permissionContext, request }: ToolCall): ReplayOrigin | undefined {
  const { trustOrigin, remoteControllerAuthority, otherPrincipal, floor } = permissionContext;
  const { approvalReasonPrefix, overlayTriggerOrigin } = request.options;
  if (trustOrigin === 'unknown') return undefined;
  const trigger = isTriggerOrigin(overlayTriggerOrigin) ? overlayTriggerOrigin : undefined;
  // One sign is enough to count as another principal. With otherPrincipal unset and a valid
  // overlayTriggerOrigin, for example, the flag still becomes true.
  return {
    trustOrigin,
    remoteController: remoteControllerAuthority !== undefined,
    otherPrincipal:
      otherPrincipal === true ||
      approvalReasonPrefix !== undefined ||
      floor?.code === 'other-principal' ||
      trigger !== undefined,
    ...(trigger !== undefined && { overlayTriggerOrigin: trigger }),
  };
}

async function rerun(call: ToolCall, reference: ReplayReference, input: Record<string, unknown>) {
  const { request, cwd, sessionId, permissionContext, services, tool } = call;
  const replayRootBinding = bindReplayRoot(cwd, reference.rootDigest);
  if (!replayRootBinding) throw new Error(ROOT_CHANGED);
  const { replayOrigin } = reference;
  // The old approval surface is left out of the new context. The flags set further down must
  // follow the spread, or the values of the denied call would win over them.
  const { approvalSurface: _surface, ...context } = permissionContext;
  const { approvalReasonPrefix } = request.options;
  const result = await services.runAgain({
    toolUse: { id: randomUUID(), name: tool.name, input: structuredClone(input) },
    batchId: randomUUID(),
    displayOrder: 0,
    options: {
      ...(sessionId !== undefined && { sessionId }),
      executionCwd: cwd,
      replayRootBinding,
      ...(approvalReasonPrefix !== undefined && { approvalReasonPrefix }),
      ...(replayOrigin?.overlayTriggerOrigin && { overlayTriggerOrigin: replayOrigin.overlayTriggerOrigin }),
      permissionContext: {
        ...context,
        otherPrincipal: replayOrigin?.otherPrincipal ?? false,
        headless: false,
        ownerUnattended: false,
        manualRerun: true,
      } satisfies PermissionContext,
    },
  });
  // The store's callback signals failure by throwing, so a sealed action or an error result must
  // not be returned as if the call had run.
  if ('sealedAction' in result || (result as ToolUseResult).is_error) {
    throw new Error('The manual rerun was denied or failed');
  }
  return result as ToolUseResult;
}
