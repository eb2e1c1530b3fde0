/*
 * Works out which plugins and tools a turn offers, and measures the result. `resolveToolScope`
 * carries over what the last turn had, adds forced and turn-only plugins, and lets
 * `shouldDeferToolSchemas` decide whether external tools are sent at once or wait in the
 * catalogue. That decision has to precede the tool names, because the registry needs a scope to
 * say what it offers. `toolExposure` later counts what was loaded and what stayed deferred.
 */
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import type { RequestInputProjection, ToolSchemaEntry } from '../../models/provider.ts';
import type { TurnToolScope } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';

// Which tools a turn sees. Those of many plugins would fill the request, so beyond a budget they wait in a catalogue
// until the model asks for them by name.
const EAGER_SCHEMA_TOKENS = 12_000;

export interface ToolScopeOptions {
  turnScopedPluginIds?: readonly string[];
}

/**
 * Builds a fresh scope with new sets, so changes made during this turn do not reach into the scope
 * of the last one.
 */
export function resolveToolScope(
  loop: ConversationLoop,
  input: string,
  { turnScopedPluginIds = [] }: ToolScopeOptions = {},
): TurnToolScope {
  const { deps, toolRegistry } = loop;
  // Without an input nobody asks for what earlier turns brought in.
  const lastTurnScope = input === '' ? null : loop.lastTurnScope;
  const lastTurnToolNames = lastTurnScope && loop.lastTurnToolNames;
  const forced = deps.forcedActivePluginIds ?? new Set<string>();
  // Turn-only plugins of the last turn are left behind here, unless the new turn names them again.
  const kept = [...(lastTurnScope?.activePluginIds ?? [])].filter((id) => !lastTurnScope?.turnOnlyPluginIds?.has(id));
  // Forced plugins pass the allowlist, yet they still have to be enabled or activated for the
  // session.
  const activePluginIds = new Set(
    filterAllowedPluginIds(loop, [...kept, ...forced]).filter((id) => isUsable(loop, id)),
  );

  const turnOnlyPluginIds = new Set<string>();
  const listed = new Set(deps.pluginRuntime?.listPluginIds());
  for (const id of turnScopedPluginIds) {
    // An id that is active already is skipped so that it is not marked turn-only, which would make
    // a lasting plugin vanish after this turn.
    if (activePluginIds.has(id) || !listed.has(id) || !deps.pluginRuntime?.isPluginEnabled(id)) continue;
    if (filterAllowedPluginIds(loop, [id]).length === 0) continue;
    activePluginIds.add(id);
    turnOnlyPluginIds.add(id);
  }

  const scope: TurnToolScope = {
    activePluginIds,
    activeToolNames: new Set(),
    forcedToolNames: new Set(),
    includeBuiltins: true,
    includeMcp: !deps.headless,
    includeEgress: !deps.headless,
    deferral: shouldDeferToolSchemas(loop, activePluginIds),
    ...(turnOnlyPluginIds.size > 0 && { turnOnlyPluginIds }),
  };
  // Takes schemas and catalogue together, because under deferral a tool promoted last turn is
  // found in the catalogue while `activeToolNames` is still empty.
  const offered = new Set(
    [...toolRegistry.getToolSchemasForScope(scope), ...toolRegistry.getToolCatalogForScope(scope)].map(
      ({ name }) => name,
    ),
  );
  // Names whose plugin is gone or no longer allowed fall out here instead of lingering in the
  // scope.
  for (const name of lastTurnToolNames ?? []) if (offered.has(name)) scope.activeToolNames.add(name);
  const visible = new Set(toolRegistry.getModelVisibleTools().map(({ name }) => name));
  // Forced names are checked against model visibility alone, not against `offered`, so they can
  // reach beyond the active plugins.
  for (const name of deps.forcedActiveToolNames ?? []) {
    if (!visible.has(name)) continue;
    scope.activeToolNames.add(name);
    scope.forcedToolNames.add(name);
  }
  return scope;
}

/**
 * Without an allowlist every id passes; an empty one blocks all but the forced. With `a` allowed
 * and `b` forced, the ids `a`, `b`, `c` become `a`, `b`.
 */
export function filterAllowedPluginIds({ deps }: ConversationLoop, ids: Iterable<string>): string[] {
  const { allowedPluginIds: allowed, forcedActivePluginIds: forced } = deps;
  return [...ids].filter((id) => !allowed || allowed.has(id) || forced?.has(id) === true);
}

/**
 * Without a plugin runtime there is nothing to ask, and every id counts as usable.
 */
const isUsable = ({ deps, sessionActivatedPluginIds }: ConversationLoop, id: string) =>
  !deps.pluginRuntime || deps.pluginRuntime.isPluginEnabled(id) || sessionActivatedPluginIds.has(id);

/**
 * Measures the schemas as if nothing were deferred and nothing promoted, so the decision depends
 * on the active plugins and not on earlier searches. Built-in tools are left out of the sum. An
 * estimate of exactly 12,000 tokens is still sent at once.
 */
export function shouldDeferToolSchemas(
  { toolRegistry, deps }: ConversationLoop,
  activePluginIds: ReadonlySet<string>,
): boolean {
  const eager = toolRegistry.getToolSchemasForScope({
    activePluginIds: new Set(activePluginIds),
    activeToolNames: new Set(),
    forcedToolNames: new Set(),
    includeBuiltins: true,
    includeMcp: !deps.headless,
    includeEgress: !deps.headless,
    deferral: false,
  });
  const external = eager.filter(isDeferrable);
  return external.length > 0 && estimateTokens(JSON.stringify(external)) > EAGER_SCHEMA_TOKENS;
}

const isDeferrable = ({ source }: { source?: string }) => source === 'plugin' || source === 'mcp';

export interface ToolExposure {
  loadedToolCount: number;
  loadedToolSourceCounts: Record<string, number>;
  deferredCatalogCount: number;
  deferredCatalogSourceCounts: { plugin: number; mcp: number };
  promotedToolNames: string[];
  loadedPluginIds: string[];
  loadedMcpServerIds: string[];
  deferredPluginIds: string[];
  deferredMcpServerIds: string[];
  toolSchemaTokens: number;
  projectedRequestInputTokens: number | null;
  deferralEligibleLoadedCount: number;
  deferredLoadedRatio: number | null;
}

/** What the model could see, kept with the turn's audit row: it shows whether deferring tools pays. */
export function toolExposure(
  { toolRegistry }: ConversationLoop,
  scope: TurnToolScope,
  schemas: readonly ToolSchemaEntry[],
  promotedToolNames: readonly string[],
  projection: RequestInputProjection | null,
): ToolExposure {
  const loadedNames = new Set(schemas.map(({ name }) => name));
  // The catalogue may also list promoted tools; without this filter they would count as both
  // loaded and deferred.
  const deferred = toolRegistry.getToolCatalogForScope(scope).filter(({ name }) => !loadedNames.has(name));
  const countOf = (source: string) => deferred.filter((entry) => entry.source === source).length;
  const loadedToolSourceCounts: Record<string, number> = {};
  // A schema without a source counts as built-in.
  for (const { source = 'builtin' } of schemas) {
    loadedToolSourceCounts[source] = (loadedToolSourceCounts[source] ?? 0) + 1;
  }
  // Built-in tools are never deferred, so they stay out of the ratio. With 3 eligible tools loaded
  // and 9 deferred it is 9 / 12 = 0.75; with neither it is null, which avoids dividing by zero.
  const eligible = schemas.filter(isDeferrable).length;
  return {
    loadedToolCount: schemas.length,
    loadedToolSourceCounts,
    deferredCatalogCount: deferred.length,
    deferredCatalogSourceCounts: { plugin: countOf('plugin'), mcp: countOf('mcp') },
    promotedToolNames: [...new Set(promotedToolNames)],
    loadedPluginIds: idsOf(schemas, 'pluginId'),
    loadedMcpServerIds: idsOf(schemas, 'mcpServerId'),
    deferredPluginIds: idsOf(deferred, 'pluginId'),
    deferredMcpServerIds: idsOf(deferred, 'mcpServerId'),
    toolSchemaTokens: projection?.toolSchemaTokens ?? estimateTokens(JSON.stringify({ tools: schemas })),
    projectedRequestInputTokens: projection?.totalTokens ?? null,
    deferralEligibleLoadedCount: eligible,
    deferredLoadedRatio: eligible + deferred.length === 0 ? null : deferred.length / (eligible + deferred.length),
  };
}

/**
 * Entries without the id yield an empty array, which `flatMap` drops; the Set removes repeats and
 * keeps the order of first appearance.
 */
const idsOf = <K extends 'pluginId' | 'mcpServerId'>(entries: readonly { [N in K]?: string }[], key: K): string[] => [
  ...new Set(entries.flatMap((entry) => entry[key] ?? [])),
];
