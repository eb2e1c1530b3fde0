import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { parsePatchEnvelope } from '../../../shared/patch-envelope.ts';
import { PermissionContractError } from '../../permissions/contracts.ts';
import type { ApprovalMemory, ApprovalMemoryScope, ToolInput, ToolRecord } from '../contracts.ts';

// Under what an answer of the user is remembered: for exactly these arguments, or for a target that the tool names. The
// answer for a shell command holds only as long as commands run in the same way.

export interface ApprovalScopeKeys {
  readonly approvalCacheKey: string | undefined;
  readonly approvalMemory: ApprovalMemory;
}

interface ScopedCall {
  readonly tool: ToolRecord;
  readonly input: ToolInput;
  readonly cwd: string;
  readonly sessionId?: string;
  /** Names the way in which a shell command will run. */
  readonly planKey?: string;
}

export async function approvalScopeKeys({
  tool,
  input,
  cwd,
  sessionId,
  planKey,
}: ScopedCall): Promise<ApprovalScopeKeys> {
  const ownKey = tool.approvalCacheKey?.(input, { cwd });
  const approvalCacheKey = ownKey !== undefined && planKey !== undefined ? `${ownKey}:${planKey}` : ownKey;
  const given = await tool.approvalMemoryScope?.(input, { cwd, ...(sessionId !== undefined && { sessionId }) });
  if (!given) return { approvalCacheKey, approvalMemory: Object.freeze({ kind: 'args' }) };
  // Some scopes count only as the very object that was issued; those are frozen already.
  const scope = Object.isFrozen(given) ? given : Object.freeze({ ...given });
  if (scope.kind === 'mcp-tool') assertIsOwnScope(tool, scope);
  const identity = canonicalStringify({ scope: identityOf(scope), executionPlan: planKey ?? null });
  const key = `${memoryKeyFamily(tool, input, scope, planKey !== undefined)}:${identity}`;
  return { approvalCacheKey, approvalMemory: Object.freeze({ kind: 'key', key, scope }) };
}

function assertIsOwnScope(
  { source, mcpServerId, mcpRuleIdentity }: ToolRecord,
  { serverId, toolName }: Extract<ApprovalMemoryScope, { kind: 'mcp-tool' }>,
): void {
  if (source !== 'mcp' || serverId !== mcpServerId || toolName !== mcpRuleIdentity?.tool) {
    throw new PermissionContractError('Tool approval scope does not match the registered tool');
  }
}

const AGENT_TERMINAL = [
  'kind',
  'commandSha256',
  'tabId',
  'lane',
  'terminalSessionId',
  'sandboxGeneration',
  'cwd',
] as const;

const USERS_TERMINAL = [
  'kind',
  'commandSha256',
  'tabId',
  'lane',
  'terminalSessionId',
  'sessionId',
  'turnId',
  'shell',
  'physicalCwd',
  'cwdDevice',
  'cwdInode',
  'controlGeneration',
] as const;

/** The rest of a scope tells where the target stands right now, which changes under a remembered answer. */
function identityOf(scope: ApprovalMemoryScope): object {
  const only = (fields: readonly string[]) =>
    Object.fromEntries(Object.entries(scope).filter(([field]) => fields.includes(field)));
  switch (scope.kind) {
    case 'browser-origin':
      return only(['kind', 'origin', 'tabOpener']);
    case 'browser-agent-tabs':
      return only(['kind']);
    case 'terminal-command':
      return only(scope.lane === 'agent' ? AGENT_TERMINAL : USERS_TERMINAL);
    default:
      return scope;
  }
}

const WRITES_ONE_PATH = new Set(['write_file', 'edit_file', 'multi_edit', 'apply_patch']);

/** Whoever lets the agent write a file need not say so again for each way of writing it. To delete is another matter. */
function memoryKeyFamily(tool: ToolRecord, input: ToolInput, scope: ApprovalMemoryScope, hasPlan: boolean): string {
  const { name, source } = tool;
  if (source !== 'builtin') return name;
  if (scope.kind === 'path' && !hasPlan && WRITES_ONE_PATH.has(name)) return 'file-write-path';
  return name === 'apply_patch' && deletesFile(input['patch']) ? 'apply_patch-delete' : name;
}

function deletesFile(patch: unknown): boolean {
  const parsed = typeof patch === 'string' ? parsePatchEnvelope(patch) : undefined;
  return parsed?.ok === true && parsed.operations.some(({ kind }) => kind === 'delete');
}
