/*
 * Splits the tool calls of a round into those that may run and those that may not, when the round
 * was set off by another agent's message. Calls go through one at a time and end up in exactly one
 * of the two lists, in their original order. Without a label for the other agent everything is
 * approved. A gated call is approved by an allowing answer from the approval gate and by nothing
 * else; a missing gate or a failing one means denial.
 */
import { randomUUID } from 'node:crypto';
import {
  type AuthorizationRequiredState,
  issueAuthorizationRequiredControl,
} from '../permissions/authorization-required.ts';
import type { ToolUse } from './contracts.ts';
import type { ConversationLoop } from './conversation-loop.ts';

const META_TOOLS = new Set(['request_plugin', 'tool_search']);
const NO_SURFACE =
  'Authorization required: this cross-agent meta operation requires local approval, but this host has no approval surface. The turn has stopped and will not retry automatically.';

export interface DeniedMetaTool {
  toolUse: ToolUse;
  content: string;
  authorizationRequired?: AuthorizationRequiredState;
}

/** Another agent's message must not widen what this one can do before a person here has said yes. */
export async function approveCrossAgentMetaTools(
  { deps }: ConversationLoop,
  toolUses: readonly ToolUse[],
  crossAgentLabel: string | undefined,
  trustOrigin: string,
  sessionId: string,
  abortSignal?: AbortSignal,
): Promise<{ approved: ToolUse[]; denied: DeniedMetaTool[] }> {
  const approved: ToolUse[] = [];
  const denied: DeniedMetaTool[] = [];
  const audit = (event: string, name: string) =>
    deps.auditLogger?.log({
      timestamp: new Date().toISOString(),
      sessionId,
      type: 'error',
      input: `cross-agent-meta-${event}:${name}`,
    });

  for (const toolUse of toolUses) {
    const { name, input } = toolUse;
    if (crossAgentLabel === undefined || !META_TOOLS.has(name)) {
      approved.push(toolUse);
      continue;
    }
    // A turn that was already aborted skips this branch, so no authorization request is issued for
    // it; headless hosts skip it too and go on to the gate.
    if (!deps.headless && deps.approvalSurface === 'unavailable' && !abortSignal?.aborted) {
      audit('authorization-required', name);
      const { state } = issueAuthorizationRequiredControl({
        kind: 'tool',
        toolName: name,
        source: 'builtin',
        category: 'meta',
        reason: 'approval-surface-unavailable',
      });
      denied.push({ toolUse, content: NO_SURFACE, authorizationRequired: state });
      continue;
    }
    const refusal = { toolUse, content: `cross-agent-approval-denied: ${name}` };
    if (!deps.approvalGate) {
      audit('approval-unavailable', name);
      denied.push(refusal);
      continue;
    }
    try {
      // Awaited inside the loop, so the next request is not made until this one is answered.
      const { choice } = await deps.approvalGate.requestAndWait({
        id: randomUUID(),
        category: 'tool',
        kind: 'tool',
        toolName: name,
        toolCategory: 'meta',
        sessionId,
        args: input,
        reason: `${crossAgentLabel} cross-agent message requested ${name}`,
        source: 'builtin',
        createdAt: Date.now(),
        trustOrigin,
        abortSignal,
      });
      // The prefix admits every variant of an allowing choice; any other answer is a refusal.
      if (choice.startsWith('allow')) approved.push(toolUse);
      else denied.push(refusal);
    } catch {
      // An error from the gate denies this call alone, and the loop goes on with the rest.
      audit('approval-failed', name);
      denied.push(refusal);
    }
  }
  return { approved, denied };
}
