/*
 * Brings tools from different providers into the one record form that the registry holds. Plugin
 * and server tools can come as plain declarations through `createDynamicTool`, while built-in ones
 * may extend `ZodTool`, which parses input before it runs. The remaining functions read such
 * records: who owns a name, whether a model may see it, and whether its governance fields are
 * allowed.
 */
import { z } from 'zod';
import type { ToolExecutionContext, ToolExecutionResult, ToolInput, ToolRecord, ToolSource } from '../contracts.ts';

/** A tool as its author writes it down; the rest has defaults. */
export type ToolDeclaration = Omit<ToolRecord, 'version' | 'toJsonSchema' | 'isReadOnly'> & {
  readonly version?: string;
  readonly jsonSchema: Record<string, unknown>;
  readonly isReadOnly?: ToolRecord['isReadOnly'];
};

const DEFAULT_TOOL_VERSION = '1.0.0';

export function createDynamicTool(declaration: ToolDeclaration): ToolRecord {
  // These optional fields are taken out and put back only when truthy, so `arbitraryEgress: false`
  // leaves no such key on the record.
  const { jsonSchema, requiresMcpScope, arbitraryEgress, resolveHostCeilingMs, approvalMemoryScope, ...fields } =
    declaration;
  return {
    ...fields,
    version: fields.version ?? DEFAULT_TOOL_VERSION,
    isReadOnly: fields.isReadOnly ?? (() => false),
    // Hands out the declared object itself on each call, not a copy.
    toJsonSchema: () => jsonSchema,
    ...(requiresMcpScope && { requiresMcpScope }),
    ...(arbitraryEgress && { arbitraryEgress }),
    ...(resolveHostCeilingMs && { resolveHostCeilingMs }),
    ...(approvalMemoryScope && { approvalMemoryScope }),
  };
}

/** A built-in tool whose input schema also checks what the model sent. */
export abstract class ZodTool<Schema extends z.ZodType = z.ZodType> implements ToolRecord {
  abstract readonly name: string;
  abstract readonly description: string;
  abstract readonly category: ToolRecord['category'];
  abstract readonly inputSchema: Schema;
  readonly source: ToolSource = 'builtin';
  readonly version: string = DEFAULT_TOOL_VERSION;

  protected abstract executeTyped(input: z.infer<Schema>, context: ToolExecutionContext): Promise<ToolExecutionResult>;

  /**
   * A tool counts as writing unless its class overrides this.
   */
  isReadOnly(_input: ToolInput): boolean {
    return false;
  }

  toJsonSchema(): Record<string, unknown> {
    // With `io: 'input'`, a field that has a default is not required, because parsing fills it in.
    return z.toJSONSchema(this.inputSchema, { io: 'input' });
  }

  async execute(input: ToolInput, context: ToolExecutionContext): Promise<ToolExecutionResult> {
    // Parsing comes first, so `executeTyped` sees defaults filled in. Bad input rejects the
    // promise with a ZodError and the tool never runs.
    return this.executeTyped(this.inputSchema.parse(input), context);
  }
}

export const toolErrorResult = (message: string): ToolExecutionResult => ({
  output: JSON.stringify({ error: message }),
  isError: true,
});

/**
 * Metadata is untyped here, so anything but a string counts as no session.
 */
export function toolSessionId({ metadata }: Pick<ToolExecutionContext, 'metadata'>): string | undefined {
  const sessionId: unknown = metadata.sessionId;
  return typeof sessionId === 'string' ? sessionId : undefined;
}

/**
 * A missing flag counts as visible; only an explicit false hides the tool.
 */
export const isModelExposedTool = (tool: Pick<ToolRecord, 'modelVisible'>): boolean => tool.modelVisible !== false;

/** All versions of one name have one owner: nobody replaces somebody else's tool. */
export function toolOwnerKey({ name, source, pluginId, mcpServerId }: ToolRecord): string {
  switch (source) {
    case 'builtin':
      return 'builtin';
    case 'plugin':
      if (!pluginId) throw new Error(`Plugin tool '${name}' is missing pluginId`);
      // The prefix keeps a plugin and a server with the same id apart: `plugin:maps` is not
      // `mcp:maps`.
      return `plugin:${pluginId}`;
    case 'mcp':
      if (!mcpServerId) throw new Error(`MCP tool '${name}' is missing mcpServerId`);
      return `mcp:${mcpServerId}`;
    default:
      throw new Error(`Unsupported tool source for '${name}': ${String(source)}`);
  }
}

type Governed = Pick<ToolRecord, 'name' | 'source' | 'category' | 'categoryForInput' | 'decisionOverride'>;

/** Only the host's own tools decide about themselves, and each of them says how. */
export function assertToolGovernanceShape(tool: Governed): void {
  const { name, source, category, categoryForInput, decisionOverride } = tool;
  const refuse = (reason: string) => {
    throw new Error(reason);
  };
  // Tools from outside may not claim the meta category, override the decision or pick a category
  // by input, as each of these would let them shape their own approval.
  if (source !== 'builtin') {
    const external = `External tool '${name}' cannot declare`;
    if (category === 'meta') refuse(`${external} the host-only meta category`);
    if (decisionOverride) refuse(`${external} decisionOverride`);
    if (categoryForInput) refuse(`${external} categoryForInput`);
  } else if (category === 'meta') {
    if (categoryForInput) refuse(`Meta tool '${name}' cannot declare categoryForInput`);
    // Being absent is refused too: a meta tool has no default decision.
    if (decisionOverride !== 'ask' && decisionOverride !== 'always-allow-with-audit') {
      refuse(`Builtin meta tool '${name}' requires a supported decisionOverride`);
    }
  } else if (decisionOverride) {
    refuse(`Non-meta builtin tool '${name}' cannot declare decisionOverride`);
  }
}
