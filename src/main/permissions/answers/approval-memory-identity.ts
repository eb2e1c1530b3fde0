import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { ApprovalMemoryKey } from '../contracts.ts';

// By what an answer is found again. A server's tool may be remembered as a whole, but only under the name that the host
// itself gives to exactly that tool.

export interface ApprovalMemoryIdentity {
  /** The tool's own name for what the call does. */
  readonly key?: string;
  /** Names the target, whatever the arguments. */
  readonly memoryKey?: string;
  readonly scopeKind?: 'mcp-tool';
}

export interface McpToolApprovalScope {
  readonly kind: 'mcp-tool';
  readonly serverId: string;
  readonly toolName: string;
}

export function isMcpToolApprovalScope(value: unknown): value is McpToolApprovalScope {
  if (!isRecord(value) || Object.keys(value).length !== 3 || value.kind !== 'mcp-tool') return false;
  return [value.serverId, value.toolName].every((id) => typeof id === 'string' && id.trim() !== '');
}

export const mcpToolApprovalCacheKey = ({ kind, serverId, toolName }: McpToolApprovalScope): string =>
  `${toolName}:${canonicalStringify({ kind, serverId, toolName })}`;

export function approvalMemoryIdentity(
  cacheKey: string | undefined,
  memory: ApprovalMemoryKey | undefined,
): ApprovalMemoryIdentity | undefined {
  if (cacheKey === '') throw new Error('Approval cache key must be non-empty');
  if (!memory) {
    if (cacheKey === undefined) return undefined;
    throw new Error('Approval cache key is missing its remembered-identity mode');
  }
  if (memory.kind === 'args') return cacheKey === undefined ? undefined : Object.freeze({ key: cacheKey });
  if (memory.kind !== 'key' || typeof memory.key !== 'string' || memory.key === '') {
    throw new Error('Approval memory key must be non-empty');
  }
  const { key: memoryKey, scope } = memory;
  const isWholeTool = scope.kind === 'mcp-tool';
  if (isWholeTool) {
    if (!isMcpToolApprovalScope(scope)) throw new Error('Invalid tool approval scope');
    if (cacheKey !== mcpToolApprovalCacheKey(scope)) {
      throw new Error('Tool approval memory identity does not match its scope');
    }
  }
  return Object.freeze({
    ...(cacheKey !== undefined && { key: cacheKey }),
    memoryKey,
    ...(isWholeTool && { scopeKind: 'mcp-tool' as const }),
  });
}
