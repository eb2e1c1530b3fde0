/*
 * Defines the events that hooks can attach to and shapes each one for the scripts. hookEventRecord
 * builds one flat record; from it come the JSON for the script's input, its environment variables
 * and, by way of the details, the text a matcher is compared with. HOOK_EVENTS is the single
 * source of the names and types, so a new event also needs its case in both switches below.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ScriptHookCall } from '../contracts.ts';

// The moments at which scripts of the user and of plugins are run, and what each of them is told.

/** By the names that scripts and configurations know; calls of tools have short names in the host. */
export const HOOK_EVENTS = {
  PreToolUse: 'pre',
  PermissionRequest: 'perm',
  PostToolUse: 'post',
  UserPromptSubmit: 'UserPromptSubmit',
  PostToolUseFailure: 'PostToolUseFailure',
  PermissionDenied: 'PermissionDenied',
  SessionStart: 'SessionStart',
  SessionEnd: 'SessionEnd',
  Notification: 'Notification',
  Stop: 'Stop',
  PreCompact: 'PreCompact',
  PostCompact: 'PostCompact',
  SubagentStart: 'SubagentStart',
  SubagentStop: 'SubagentStop',
} as const satisfies Record<string, string>;

export type HookEventName = keyof typeof HOOK_EVENTS;
export type HookEventType = (typeof HOOK_EVENTS)[HookEventName];

/**
 * Own keys only, so that a configured name like 'toString' is not taken for an event.
 */
export const isHookEventName = (name: string): name is HookEventName => Object.hasOwn(HOOK_EVENTS, name);

/**
 * The lookup in reverse, 'pre' to 'PreToolUse'. It finds a name for every type, because the types
 * are the values of that table.
 */
export const hookEventName = (type: HookEventType): HookEventName =>
  (Object.keys(HOOK_EVENTS) as HookEventName[]).find((name) => HOOK_EVENTS[name] === type)!;

/** What a script says against one of these refuses the moment itself. */
export const isBlockingEvent = (type: HookEventType): boolean => ['pre', 'perm', 'UserPromptSubmit'].includes(type);

/**
 * These two have nothing to compare; hookMatcherSubject gives an empty string for them.
 */
export const supportsMatcher = (type: HookEventType): boolean => type !== 'UserPromptSubmit' && type !== 'Stop';

export interface PromptDetails {
  readonly inputText: string;
  readonly inputOrigin?: string;
  readonly route?: string;
  readonly classification?: string;
}

/**
 * All optional, as each event fills in its own few. ownFields decides which of them a script gets
 * under the names it knows.
 */
export interface LifecycleDetails {
  readonly sessionSource?: string;
  readonly notificationType?: string;
  readonly toolName?: string;
  readonly errorMessage?: string;
  readonly durationMs?: number;
  readonly denyReason?: { readonly source: string; readonly reason: string };
  readonly sessionMeta?: object;
  readonly stopReason?: string;
  readonly toolCount?: number;
  /**
   * Matched against at the end of a session; for compaction it is first reduced to 'manual' or
   * 'auto'.
   */
  readonly reason?: string;
  readonly tokenEstimate?: number;
  readonly messagesBefore?: number;
  readonly messagesAfter?: number;
  readonly tokensBefore?: number;
  readonly tokensAfter?: number;
  readonly agentId?: string;
  readonly agentType?: string;
  readonly message?: string;
  readonly stopHookActive?: boolean;
}

type ToolDetails = Pick<
  ScriptHookCall,
  'toolName' | 'source' | 'category' | 'input' | 'mcpServerId' | 'pluginId' | 'toolOutput' | 'isError'
>;

/**
 * `toolName` is left out of the tool's details because the lifecycle details already declare it.
 * Everything but the four fields below may be absent, even the text of a prompt, which ownFields
 * therefore checks.
 */
export interface HookEventRecord
  extends LifecycleDetails, Partial<Omit<ToolDetails, 'toolName'>>, Partial<PromptDetails> {
  readonly hookType: HookEventType;
  readonly event: HookEventType;
  readonly sessionId: string;
  readonly trustOrigin: string;
}

/**
 * The details are spread first, so they cannot override type, session or trust origin. `hookType`
 * and `event` get the same value.
 */
export const hookEventRecord = (
  type: HookEventType,
  sessionId: string,
  trustOrigin: string,
  details: Partial<HookEventRecord>,
): HookEventRecord => definedFields({ ...details, hookType: type, event: type, sessionId, trustOrigin });

/**
 * Exactly 'manual' counts as manual; any other reason, or none, means 'auto'.
 */
const compactionTrigger = (reason: string | undefined) => (reason === 'manual' ? 'manual' : 'auto');

/** What the matcher of a hook is compared with. */
export function hookMatcherSubject(type: HookEventType, details: LifecycleDetails): string {
  // Names each type and has no default, so the compiler objects when an event is added without a
  // subject.
  switch (type) {
    case 'pre':
    case 'perm':
    case 'post':
    case 'PostToolUseFailure':
    case 'PermissionDenied':
      return details.toolName ?? '';
    case 'SessionStart':
      // A session without a source is matched as 'startup'. The default is for matching only: the
      // payload has the source as it was recorded.
      return details.sessionSource ?? 'startup';
    case 'SessionEnd':
      return details.reason ?? '';
    case 'Notification':
      return details.notificationType ?? 'agent_completed';
    case 'PreCompact':
    case 'PostCompact':
      // A matcher sees 'manual' or 'auto' here, never the raw reason, in line with the `trigger`
      // in the payload.
      return compactionTrigger(details.reason);
    case 'SubagentStart':
    case 'SubagentStop':
      return details.agentType ?? '';
    case 'UserPromptSubmit':
    case 'Stop':
      return '';
  }
}

/** One JSON object on the standard input of the script. */
export const hookPayload = (record: HookEventRecord, cwd: string): object =>
  definedFields({
    ...record,
    schema_version: 1,
    session_id: record.sessionId,
    cwd,
    hook_event_name: hookEventName(record.hookType),
    ...ownFields(record),
  });

/**
 * The fields that belong to one event, in snake case. hookPayload spreads them last, so they win
 * over fields of the same name in the record: at the start of a session `source` is that of the
 * session.
 */
function ownFields(record: HookEventRecord): object {
  const ofTool = { tool_name: record.toolName, tool_input: record.input };
  const ofAgent = { agent_id: record.agentId, agent_type: record.agentType };
  const ofStop = { stop_reason: record.stopReason, stop_hook_active: record.stopHookActive };
  switch (record.hookType) {
    case 'pre':
    case 'perm':
      return ofTool;
    case 'post':
      return { ...ofTool, tool_response: record.toolOutput, is_error: record.isError };
    case 'UserPromptSubmit':
      // An empty prompt passes; only a missing one throws. In a hook chain the error is caught and
      // becomes a denial, which refuses the prompt.
      if (typeof record.inputText !== 'string') throw new Error('UserPromptSubmit requires prompt text');
      return { prompt: record.inputText };
    case 'PostToolUseFailure':
      return { tool_name: record.toolName, error: record.errorMessage, duration_ms: record.durationMs };
    case 'PermissionDenied':
      return { tool_name: record.toolName, deny_reason: record.denyReason };
    case 'SessionStart':
      return { source: record.sessionSource, session_meta: record.sessionMeta };
    case 'SessionEnd':
      return { session_meta: record.sessionMeta, stop_reason: record.stopReason };
    case 'Notification':
      return { notification_type: record.notificationType };
    case 'Stop':
      return { ...ofStop, tool_count: record.toolCount, duration_ms: record.durationMs };
    case 'PreCompact':
      return { trigger: compactionTrigger(record.reason), token_estimate: record.tokenEstimate };
    case 'PostCompact':
      return {
        trigger: compactionTrigger(record.reason),
        messages_before: record.messagesBefore,
        messages_after: record.messagesAfter,
        tokens_before: record.tokensBefore,
        tokens_after: record.tokensAfter,
      };
    case 'SubagentStart':
      return ofAgent;
    case 'SubagentStop':
      // A subagent that ends is told like both an agent and a stop, but without the tool count
      // that 'Stop' has.
      return { ...ofAgent, ...ofStop };
  }
}

/**
 * The type appears in the host's short form, 'pre', where the payload says 'PreToolUse'. Optional
 * variables are left out when their value is missing or empty, so a script can test whether they
 * are set.
 */
export const hookEnvironment = (record: HookEventRecord, matcher?: string): Record<string, string> => ({
  QOR_HOOK_TYPE: record.hookType,
  QOR_HOOK_EVENT: record.event,
  ...(matcher && { QOR_HOOK_MATCHER: matcher }),
  ...(record.toolName && { QOR_HOOK_TOOL_NAME: record.toolName }),
  QOR_HOOK_SESSION_ID: record.sessionId,
  QOR_HOOK_TRUST_ORIGIN: record.trustOrigin,
  ...(record.mcpServerId && { QOR_HOOK_MCP_SERVER_ID: record.mcpServerId }),
  ...(record.pluginId && { QOR_HOOK_PLUGIN_ID: record.pluginId }),
});
