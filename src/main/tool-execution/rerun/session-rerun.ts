import { randomUUID } from 'node:crypto';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { ReplayResolver } from '../../permissions/recently-denied.ts';
import { isValidSessionId } from '../../sessions/session-folders.ts';
import type { ExecuteOptions, ToolRecord, ToolUse, ToolUseResult } from '../contracts.ts';
import { bindReplayRoot, createReplayReference, readReplayReference } from './replay-reference.ts';

// A denied call can be run again after a restart too, from the conversation that it was made in. Nothing is taken from
// whoever asks: the input comes from the stored conversation, and must be the one that was denied.

type RerunRequest = Parameters<ReplayResolver>[0];

export interface SessionRerunNeeds {
  readonly memoryManager: {
    readonly sessions: {
      loadSession(sessionId: string): ChatMessage[] | null;
      loadSessionMetadata(sessionId: string): { projectRoot?: string } | null;
    };
  };
  readonly toolRegistry: { findByName(name: string): ToolRecord | undefined };
  readonly executeAll: (toolUses: ToolUse[], options: ExecuteOptions) => Promise<ToolUseResult[]>;
}

interface StoredCall {
  readonly toolUse: ToolUse;
  readonly options: ExecuteOptions;
}

export function createSessionRerunHandler(needs: SessionRerunNeeds): ReplayResolver {
  return async (request) => {
    try {
      const found = await storedCall(needs, request);
      if (!found) return { ok: false, error: 'rerun-unavailable' };
      const results = await needs.executeAll([found.toolUse], found.options);
      const isDone = results.length === 1 && results[0]?.is_error === false;
      return isDone ? { ok: true } : { ok: false, error: 'rerun-failed' };
    } catch {
      return { ok: false, error: 'rerun-unavailable' };
    }
  };
}

/** Surfaces outside this computer never reach the user's own permission to run something again. */
const REMOTE_ORIGINS = ['tailnet-surface', 'platform-bridge'];

async function storedCall(
  { memoryManager, toolRegistry }: SessionRerunNeeds,
  { invocationRef, sessionId, toolName, source }: RerunRequest,
): Promise<StoredCall | undefined> {
  const reference = readReplayReference(invocationRef);
  const origin = reference?.replayOrigin;
  if (!reference || !origin || origin.remoteController || REMOTE_ORIGINS.includes(origin.trustOrigin)) return undefined;
  if (!isValidSessionId(sessionId)) return undefined;
  const { toolUseId, rootDigest, inputDigest, pluginId, mcpServerId } = reference;
  const { sessions } = memoryManager;
  const cwd = sessions.loadSessionMetadata(sessionId)?.projectRoot;
  if (!cwd) return undefined;

  const calls = (sessions.loadSession(sessionId) ?? [])
    .flatMap((row) => (row.role === 'assistant' ? (row.toolCalls ?? []) : []))
    .filter(({ id }) => id === toolUseId);
  const [call] = calls;
  const hasOwners = (record: { pluginId?: string; mcpServerId?: string } | undefined) =>
    record?.pluginId === pluginId && record?.mcpServerId === mcpServerId;
  if (!call || calls.length !== 1 || 'invalidInput' in call || !isRecord(call.input)) return undefined;
  if (call.name !== toolName || call.source !== source || !hasOwners(call)) return undefined;
  const again = createReplayReference(call.input, { cwd, toolUseId });
  if (again?.inputDigest !== inputDigest || again.rootDigest !== rootDigest) return undefined;

  const tool = toolRegistry.findByName(toolName);
  if (!tool || tool.source !== source || tool.category !== call.category || !hasOwners(tool)) return undefined;
  if (!(await fitsSchema(tool, call.input))) return undefined;
  const replayRootBinding = bindReplayRoot(cwd, rootDigest);
  if (!replayRootBinding) return undefined;
  const { trustOrigin, otherPrincipal, overlayTriggerOrigin } = origin;
  return {
    toolUse: { id: randomUUID(), name: toolName, input: structuredClone(call.input) },
    options: {
      sessionId,
      executionCwd: cwd,
      replayRootBinding,
      ...(overlayTriggerOrigin && { overlayTriggerOrigin }),
      permissionContext: { trustOrigin, otherPrincipal, manualRerun: true, headless: false },
    },
  };
}

/** The tool may have changed since. A schema that can't be read proves nothing. */
async function fitsSchema(tool: ToolRecord, input: unknown): Promise<boolean> {
  const schema = tool.toJsonSchema();
  if (!isRecord(schema) || schema['$async'] === true) return false;
  // By its name: taken whole, the library brings its messages in 60 languages into every start of the host.
  const { fromJSONSchema } = await import('zod');
  return fromJSONSchema(schema).safeParse(input).success;
}
