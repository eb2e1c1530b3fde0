import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { sha256Hex } from '../../files/digest.ts';
import type { ApprovalMemoryIdentity } from './approval-memory-identity.ts';
import type { FolderIdentity } from '../folder-identity.ts';

// The names under which answers are stored. They must stay the same from version to version: a denial whose name changed
// would be forgotten.

export interface RememberedCall {
  readonly toolName: string;
  /** The input, or its canonical text. */
  readonly args: unknown;
  readonly source: string;
  readonly trustOrigin?: string | undefined;
  readonly identity?: ApprovalMemoryIdentity | undefined;
}

export type ApprovalScope = 'global' | 'project' | 'session';

const digest = (...parts: unknown[]): string => sha256Hex(canonicalStringify(parts));

export const argsIdentityOf = (args: unknown): string => digest(argsText(args));
const argsText = (args: unknown) => (typeof args === 'string' ? args : canonicalStringify(args));

const FILE_WRITE = 'file-write-path:';

/** What the call is about, without where it runs. */
export function callKey(call: RememberedCall): string {
  const { identity } = call;
  if (identity?.memoryKey === undefined) return argsKey(call, identity?.key);
  return memoryKeyOf(call, identity.memoryKey);
}

const argsKey = ({ toolName, args, source, trustOrigin }: RememberedCall, cacheKey: string | undefined) =>
  digest('args', toolName, source, trustOrigin ?? null, argsText(args), cacheKey ?? null);

/** The tools that write one file share the answers about it. */
function memoryKeyOf({ toolName, source, trustOrigin }: RememberedCall, memoryKey: string): string {
  const isShared = source === 'builtin' && memoryKey.startsWith(FILE_WRITE);
  return digest('key', isShared ? null : toolName, source, trustOrigin ?? null, memoryKey);
}

/** Under which other names the user may have forbidden the same call: for its very arguments, or for this tool alone. */
export function narrowerCallKeys(call: RememberedCall): string[] {
  const { toolName, source, identity } = call;
  if (identity?.memoryKey === undefined) return [];
  const keys = [argsKey(call, identity.key)];
  if (identity.scopeKind === 'mcp-tool') keys.push(argsKey(call, undefined));
  if (source === 'builtin' && identity.memoryKey.startsWith(FILE_WRITE)) {
    keys.push(memoryKeyOf(call, `${toolName}:${identity.memoryKey.slice(FILE_WRITE.length)}`));
  }
  return keys;
}

export interface ApprovalPlace {
  readonly folder: FolderIdentity | undefined;
  readonly sessionId: string | undefined;
}

/**
 * An allowance ends with its folder: another one of the same name was never allowed anything. A denial holds for whatever
 * has that name. Nothing when the place lacks what the scope needs.
 */
export function storedKey(
  call: string,
  decision: 'allow' | 'deny',
  scope: ApprovalScope,
  { folder, sessionId }: ApprovalPlace,
): string | undefined {
  if (scope === 'global') return `global:${call}`;
  const place = folder && (decision === 'deny' ? [folder.realPath] : [folder.realPath, folder.file]);
  if (scope === 'session') return sessionId && `session:${decision}:${digest(call, place ?? null, sessionId)}`;
  return place && `project:${decision}:${digest(call, place)}`;
}
