/*
 * Handles the model's calls of `request_plugin` and `tool_search` inside a running turn. A call
 * first passes the approval for cross-agent input; then the matching pure function decides on it,
 * and this code carries the outcome into the turn, the loop and the plugin runtime. When something
 * was activated or promoted, the tool schemas are rebuilt from the changed scope, so that the next
 * request offers the new tools. The per-turn counters live on the turn, the per-session ones on
 * the loop.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ToolUse, ToolUseResult } from '../contracts.ts';
import { approveCrossAgentMetaTools } from '../cross-agent-approval.ts';
import { expandRequestedPlugins } from './plugin-expansion.ts';
import { filterAllowedPluginIds } from './tool-scope.ts';
import { searchToolCatalog } from './tool-search.ts';
import type { Turn } from '../turn/turn-state.ts';

/** The two tools through which the model widens its own set of tools. Answers null for any other. */
export async function interceptMetaTool(turn: Turn, toolUse: ToolUse): Promise<ToolUseResult | null> {
  const { loop, sessionId, options, signal } = turn;
  // Approval comes before the switch, since both branches change scope and counters; a denied call
  // must leave them untouched.
  const { approved, denied } = await approveCrossAgentMetaTools(
    loop,
    [toolUse],
    turn.approvalReasonPrefix,
    options.inputOrigin ?? 'unknown',
    sessionId,
    signal,
  );
  if (denied[0]) {
    const { content, authorizationRequired } = denied[0];
    return {
      tool_use_id: toolUse.id,
      content,
      is_error: true,
      durationMs: 0,
      ...(authorizationRequired && { authorizationRequired }),
    };
  }
  // Neither approved nor denied also ends in null, before any state is changed.
  if (approved.length === 0) return null;
  switch (toolUse.name) {
    case 'request_plugin':
      return requestPlugin(turn, toolUse);
    case 'tool_search':
      return searchTools(turn, toolUse);
    default:
      return null;
  }
}

function requestPlugin(turn: Turn, toolUse: ToolUse): ToolUseResult | null {
  const { loop, scope, sessionId } = turn;
  const { pluginRuntime, allowedPluginIds, auditLogger } = loop.deps;
  const isPluginEnabled = (id: string) => pluginRuntime?.isPluginEnabled(id) ?? false;
  // A copy is needed: the expansion adds to this very set, and the loop below finds the new ids by
  // comparing the two.
  const before = new Set(loop.sessionActivatedPluginIds);
  // A disabled plugin can be requested only if the allowlist names it. With no allowlist, just the
  // enabled ones are known.
  const known = (pluginRuntime?.listPluginIds() ?? []).filter((id) => isPluginEnabled(id) || allowedPluginIds?.has(id));
  const expansion = expandRequestedPlugins([toolUse], {
    turnCount: turn.pluginExpansions,
    sessionCount: loop.sessionPluginExpansions,
    activePluginIds: scope.activePluginIds,
    availablePluginIds: new Set(filterAllowedPluginIds(loop, known)),
    sessionActivatedPluginIds: loop.sessionActivatedPluginIds,
    turnOnlyPluginIds: scope.turnOnlyPluginIds,
    isPluginEnabled,
  });
  turn.pluginExpansions = expansion.turnCount;
  loop.sessionPluginExpansions = expansion.sessionCount;
  // Runs for ids that this call added, so asking again for a plugin activated earlier in the
  // session neither notifies the runtime nor logs a second time.
  for (const pluginId of loop.sessionActivatedPluginIds) {
    if (before.has(pluginId)) continue;
    pluginRuntime?.setSessionActivated(sessionId, pluginId);
    auditLogger?.log({
      timestamp: new Date().toISOString(),
      sessionId,
      type: 'info',
      input: `session_activated_disabled_plugin pluginId=${pluginId} (non-persistent; registry stays enabled:false)`,
    });
  }

  const result = expansion.results[0] ?? null;
  if (!result || expansion.activatedPluginIds.length === 0) return result;
  // Order matters: the expansion has already added the plugin to `scope.activePluginIds`, the
  // deferral is judged anew with it, and only then are the schemas rebuilt under that decision.
  scope.deferral = loop.shouldDeferToolSchemas(scope.activePluginIds);
  turn.toolSchemas = loop.rebuildToolSchemas(scope);
  const loadedCount = String(turn.toolSchemas.length);
  const { content } = result;
  if (!scope.deferral) {
    return { ...result, content: t('be_conversationLoop.pluginToolsEager', { content, loadedCount }) };
  }
  // Counts the whole catalogue of the scope; tools that are loaded already are not subtracted.
  const catalogCount = String(loop.toolRegistry.getToolCatalogForScope(scope).length);
  return { ...result, content: t('be_conversationLoop.pluginToolsDeferred', { content, catalogCount, loadedCount }) };
}

function searchTools(turn: Turn, toolUse: ToolUse): ToolUseResult | null {
  const { loop, scope } = turn;
  const search = searchToolCatalog([toolUse], {
    turnCount: turn.toolSearches,
    sessionCount: loop.sessionToolSearches,
    activeToolNames: scope.activeToolNames,
    loadedTools: turn.toolSchemas,
    catalog: loop.toolRegistry.getToolCatalogForScope(scope),
  });
  turn.toolSearches = search.turnCount;
  loop.sessionToolSearches = search.sessionCount;
  // Gathers names over all searches of the turn, besides the scope's own set.
  turn.promotedToolNames.push(...search.promotedToolNames);

  const result = search.results[0] ?? null;
  if (!result || search.promotedToolNames.length === 0) return result;
  // Has to be read before the rebuild replaces the list. With 12 schemas before and 14 after, the
  // answer reports 2 added; the clamp below keeps a list that shrank from giving a negative
  // number.
  const before = turn.toolSchemas.length;
  turn.toolSchemas = loop.rebuildToolSchemas(scope);
  const loadedCount = String(turn.toolSchemas.length);
  const added = String(Math.max(0, turn.toolSchemas.length - before));
  const { content } = result;
  return { ...result, content: t('be_conversationLoop.searchToolLoaded', { content, loadedCount, added }) };
}
