/*
 * Gives the host's own tools one common shape and holds the helpers that their bodies share.
 * `agentTool` turns a short declaration into a full tool, deriving the schema and the read-only
 * answer. Inside `execute`, a body reads its input as a record and replies through `answer` or
 * `refuse`, both of which put JSON text into the output.
 */
import { isRecord } from '../../shared/is-record.ts';
import type { ToolRecordView } from '../conversation/contracts.ts';
import type { SubAgentRunner } from '../conversation/sub-agents/sub-agent-runner.ts';

// The shape in which a registry takes the tools of the host itself.
export interface AgentToolContext {
  /** The folder that the calling conversation works in. */
  cwd?: string;
  abortSignal?: AbortSignal;
  metadata?: Record<string, unknown>;
}

export interface AgentToolResult {
  output: string;
  isError: boolean;
}

export interface AgentTool extends ToolRecordView {
  readonly source: 'builtin';
  readonly category: 'read' | 'meta';
  readonly version: '1.0.0';
  /** A tool that acts through others is asked about, or allowed and noted. */
  readonly decisionOverride?: 'ask' | 'always-allow-with-audit';
  /** May run beside others of one round. */
  readonly parallelSafe?: boolean;
  resolveHostCeilingMs?(): number;
  toJsonSchema(): object;
  isReadOnly(input: unknown): boolean;
  execute(input: unknown, context: AgentToolContext): Promise<AgentToolResult>;
}

export interface RunnerAccess {
  getRunner: () => SubAgentRunner | null | undefined;
}

/**
 * The omitted members are those that `agentTool` fills in, so a declaration cannot contradict
 * them. `execute` comes back in a looser form that takes a record and may answer without a
 * promise.
 */
type Declaration = Omit<AgentTool, 'source' | 'version' | 'toJsonSchema' | 'isReadOnly' | 'execute'> & {
  properties?: Record<string, object>;
  required?: readonly string[];
  execute: (input: Record<string, unknown>, context: AgentToolContext) => Promise<AgentToolResult> | AgentToolResult;
};

export function agentTool({ properties = {}, required = [], execute, ...tool }: Declaration): AgentTool {
  return {
    ...tool,
    source: 'builtin',
    version: '1.0.0',
    toJsonSchema: () => ({ type: 'object', properties, required, additionalProperties: false }),
    // Follows from the category alone; the input is not looked at.
    isReadOnly: () => tool.category === 'read',
    // Input that is no record becomes an empty one, so a body can report missing fields instead of
    // failing on access. The async wrapper also turns a synchronous throw into a rejection.
    execute: async (input, context) => execute(isRecord(input) ? input : {}, context),
  };
}

export const answer = (value: object, isError = false): AgentToolResult => ({ output: JSON.stringify(value), isError });
/**
 * `more` is spread last, so an `error` key in it would replace the message.
 */
export const refuse = (error: string, more: object = {}): AgentToolResult => answer({ error, ...more }, true);

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
export const trimmed = (value: unknown): string => textOf(value).trim();

/**
 * A missing or non-text id comes out as an empty string, which callers can test as absent.
 */
export const sessionIdOf = ({ metadata }: AgentToolContext): string => textOf(metadata?.['sessionId']);
/**
 * No depth counts as 0. A value that is not a number becomes NaN, which fails the comparison and
 * so counts as not in a sub-agent.
 */
export const isInSubAgent = ({ metadata }: AgentToolContext): boolean => Number(metadata?.['spawnDepth'] ?? 0) >= 1;
