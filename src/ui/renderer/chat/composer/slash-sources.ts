/*
 * Collects what the slash menu can offer from the MCP servers, the skills and the prompt
 * templates, and brings it into one shape. The sources are asked at the same time, each through
 * orNothing, so one that is absent or fails ends as an empty list. The result is a snapshot: later
 * changes show only after another load.
 */
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { QorApi } from '../../qor-api.ts';

export interface NamedTool {
  name: string;
  serverId: string;
}

export interface McpPromptOffer extends NamedTool {
  title?: string;
  description?: string;
  arguments: { name: string; description?: string; required: boolean }[];
}

export interface PluginPromptOffer {
  /** "extension:" in front of it marks the prompt of an extension. */
  id: string;
  name: string;
  packageName: string;
  argumentHint?: string;
  description?: string;
}

export interface SkillOffer {
  name: string;
  description: string;
}

export interface SlashSources {
  mcpTools: NamedTool[];
  mcpPrompts: McpPromptOffer[];
  pluginPrompts: PluginPromptOffer[];
  skills: SkillOffer[];
}

/** A bridge without one of these simply offers less. */
interface SourceBridge {
  /**
   * Optional, as is the list inside the answer, so both gaps end in an empty list.
   */
  listSkills?: () => Promise<{ skills?: SkillOffer[] }>;
  listPersonaPrompts?: () => Promise<{ templates?: PluginPromptOffer[] }>;
}

/** What one source cannot say must not hide what the others can. */
export async function orNothing<Answer>(answer: Promise<Answer> | undefined): Promise<Answer | undefined> {
  try {
    // Awaiting undefined gives undefined, so the result of an optional call can be passed in
    // directly. The await has to stay inside the try: a promise returned without it would reject
    // past the catch.
    return await answer;
  } catch (error) {
    console.warn('[qor] a part of the composer menu could not be read:', errorMessageOf(error));
    return undefined;
  }
}

const mcp = (): Partial<QorNamespace['mcp']> | undefined => (globalThis as { qor?: Partial<QorNamespace> }).qor?.mcp;

export async function loadSlashSources(api: QorApi): Promise<SlashSources> {
  const { listSkills, listPersonaPrompts } = api as SourceBridge;
  const [servers, skillList, promptList] = await Promise.all([
    orNothing(mcp()?.servers?.()),
    orNothing(listSkills?.()),
    orNothing(listPersonaPrompts?.()),
  ]);
  // Servers in any other state are dropped with their tools and prompts.
  const connected = (servers ?? []).filter(({ status }) => status === 'connected');
  // A name offered by two servers yields two entries, told apart by serverId. An empty title or
  // description is left out, and an argument counts as required only if it says so with true.
  return {
    mcpTools: connected.flatMap(({ id: serverId, registeredTools }) =>
      registeredTools.map((name) => ({ name, serverId })),
    ),
    mcpPrompts: connected.flatMap(({ id: serverId, prompts = [] }) =>
      prompts.map(({ name, title, description, arguments: declared = [] }) => ({
        name,
        serverId,
        ...(title && { title }),
        ...(description && { description }),
        arguments: declared.map((argument) => ({ ...argument, required: argument.required === true })),
      })),
    ),
    pluginPrompts: promptList?.templates ?? [],
    skills: (skillList?.skills ?? []).map(({ name, description }) => ({ name, description })),
  };
}
