/*
 * Checks three ids and gathers a snapshot of one plugin. The hooks do not depend on a generation
 * and are listed even when none is active. Skill and tools are read while a lease keeps the active
 * generation as it is, and the lease is given back whether the reading succeeds or throws.
 * Ownership is compared at each source, so that parts of other plugins stay out.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { isPluginId } from '../../../shared/plugin-id.ts';
import { type Refusal, refusal } from './contracts.ts';

// What the active generation of a plugin brings: one of its skills, its tools, and its hooks that run before a tool.

interface PluginOwned {
  readonly pluginId: string;
}

export interface ScriptHookView {
  readonly id: string;
  readonly event: string;
  readonly matcher?: string;
  readonly owner?: PluginOwned;
}

export interface PluginGeneration {
  readonly pluginVersion: string;
  readonly generationId: string;
  readonly artifactGenerationId: string;
}

export interface GenerationTool {
  readonly name: string;
  readonly source: string;
  readonly version?: string;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
  readonly pluginGeneration?: PluginOwned & { readonly generationId: string };
}

export interface PluginBundleContext {
  scriptHookManager?: {
    hooksOfType(type: 'pre'): readonly ScriptHookView[];
    matchesTool(hook: ScriptHookView, toolName: string): boolean;
  };
  pluginBundleLifecycle?: {
    /** The generation stays as it is until it is released. */
    acquire(pluginId: string): Promise<{ readonly generation: PluginGeneration; release(): unknown }>;
  };
  skillStore?: {
    loadPluginGeneration(
      generation: PluginGeneration,
      skillId: string,
    ): Promise<{ name: string; body: string; pluginOwner?: PluginOwned } | null | undefined>;
  };
  toolRegistry?: { listAll(): readonly GenerationTool[] };
}

export interface PluginBundleSnapshot {
  ok: true;
  pluginId: string;
  active: { version: string; generationId: string; artifactGenerationId: string } | null;
  skill: { name: string; body: string; owner: PluginOwned } | null;
  tools: object[];
  hooks: { probeToolName: string; registered: object[]; matchingPreToolUse: string[] };
}

/**
 * One to 128 characters, the first a letter or digit. A colon is not allowed, as it separates the
 * parts of the full skill id.
 */
const SKILL_LOCAL_ID = /^[a-z0-9][a-z0-9._-]{0,127}$/i;
/**
 * Unlike a skill id, a tool name may contain colons and begin with an underscore.
 */
const TOOL_NAME = /^[A-Za-z0-9_][A-Za-z0-9_.:-]{0,127}$/;

/**
 * Compares code units and not by locale, so the order does not depend on the machine's language.
 */
const byText = (a: string, b: string) => (a === b ? 0 : a < b ? -1 : 1);

export async function probePluginSkillHook(
  deps: PluginBundleContext,
  pluginId: unknown,
  skillLocalId: unknown,
  probeToolName: unknown,
): Promise<PluginBundleSnapshot | Refusal> {
  if (!isPluginId(pluginId)) return refusal('invalid-plugin-id');
  if (typeof skillLocalId !== 'string' || !SKILL_LOCAL_ID.test(skillLocalId)) return refusal('invalid-skill-local-id');
  if (typeof probeToolName !== 'string' || !TOOL_NAME.test(probeToolName)) {
    return refusal('invalid-hook-probe-tool-name');
  }
  // Serves twice: as the answer when nothing is active, and as the base that the full answer
  // overwrites.
  const inactive: PluginBundleSnapshot = {
    ok: true,
    pluginId,
    active: null,
    skill: null,
    tools: [],
    hooks: hooksOf(deps, pluginId, probeToolName),
  };
  const lease = await acquireActive(deps, pluginId);
  // Happens without a lifecycle as well as without an active generation; neither is an error.
  if (!lease) return inactive;
  try {
    const { generation } = lease;
    const { pluginVersion: version, generationId, artifactGenerationId } = generation;
    // Skill 'notes' of plugin 'demo' is asked for as 'plugin:demo:notes'.
    const skill = await deps.skillStore?.loadPluginGeneration(generation, `plugin:${pluginId}:${skillLocalId}`);
    // A skill that names no owner, or another one, is reported as null.
    const owner = skill?.pluginOwner;
    return {
      ...inactive,
      active: { version, generationId, artifactGenerationId },
      skill: skill && owner?.pluginId === pluginId ? { name: skill.name, body: skill.body, owner } : null,
      tools: toolsOf(deps, pluginId, generationId),
    };
  } finally {
    // Awaited, so the snapshot arrives after the release has finished. If the release fails, its
    // error takes the place of the result.
    await lease.release();
  }
}

async function acquireActive({ pluginBundleLifecycle }: PluginBundleContext, pluginId: string) {
  try {
    // The `await` is needed: a promise returned as it is would reject outside this `try`.
    return await pluginBundleLifecycle?.acquire(pluginId);
  } catch (error) {
    // The whole message is compared, so another wording in the lifecycle would make an inactive
    // plugin an exception here. Other errors go on to the caller.
    if (error instanceof Error && error.message === `plugin '${pluginId}' has no active generation`) return undefined;
    throw error;
  }
}

function hooksOf({ scriptHookManager }: PluginBundleContext, pluginId: string, probeToolName: string) {
  const own = (scriptHookManager?.hooksOfType('pre') ?? [])
    .filter(({ owner }) => owner?.pluginId === pluginId)
    .toSorted((a, b) => byText(a.id, b.id));
  // The matching ids are a part of the registered hooks in the same order. The `!` below holds
  // because without a manager `own` is empty and the callback does not run.
  return {
    probeToolName,
    registered: own.map(({ id, event, matcher, owner }) => definedFields({ id, event, matcher, owner })),
    matchingPreToolUse: own.filter((hook) => scriptHookManager!.matchesTool(hook, probeToolName)).map(({ id }) => id),
  };
}

/**
 * The generation has to match as well as the plugin, so tools that belong to another generation of
 * the same plugin are left out. Ownership is read from `pluginGeneration`; the tool's own
 * `pluginId` is only passed on.
 */
const toolsOf = ({ toolRegistry }: PluginBundleContext, pluginId: string, generationId: string): object[] =>
  (toolRegistry?.listAll() ?? [])
    .filter(
      ({ source, pluginGeneration: owner }) =>
        (source === 'plugin' || source === 'mcp') &&
        owner?.pluginId === pluginId &&
        owner.generationId === generationId,
    )
    .toSorted((a, b) => byText(a.name, b.name))
    .map(({ name, source, version, pluginId: plugin, mcpServerId }) =>
      definedFields({ name, source, version, pluginId: plugin, mcpServerId, generationId }),
    );
