/*
 * Decides which `request_plugin` calls are granted, within a limit per turn and one per session.
 * Granted ids are added directly to the sets in the given state, whereas the counters come back in
 * the result and the caller has to store them. Calls of other tools are handed back in
 * `remaining`, unanswered.
 */
import { t } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ToolUse, ToolUseResult } from '../contracts.ts';

const log = createLogger('conversation');

export const PLUGIN_EXPANSIONS_PER_TURN = 5;
export const PLUGIN_EXPANSIONS_PER_SESSION = 30;

export interface PluginExpansionState {
  turnCount: number;
  sessionCount: number;
  activePluginIds: Set<string>;
  availablePluginIds: ReadonlySet<string>;
  sessionActivatedPluginIds: Set<string>;
  turnOnlyPluginIds?: Set<string>;
  isPluginEnabled(pluginId: string): boolean;
}

export interface PluginExpansion {
  results: ToolUseResult[];
  remaining: ToolUse[];
  activatedPluginIds: string[];
  turnCount: number;
  sessionCount: number;
}

/** The model asks for a plugin by name, and the tools of that plugin come into its sight. */
export function expandRequestedPlugins(toolUses: readonly ToolUse[], state: PluginExpansionState): PluginExpansion {
  const expansion: PluginExpansion = {
    results: [],
    remaining: [],
    activatedPluginIds: [],
    turnCount: state.turnCount,
    sessionCount: state.sessionCount,
  };
  // An empty set joins to an empty string, which the fallback text then replaces.
  const available = [...state.availablePluginIds].join(', ') || t('be_pluginExpansion.noneAvailable');
  for (const toolUse of toolUses) {
    if (toolUse.name !== 'request_plugin') {
      expansion.remaining.push(toolUse);
      continue;
    }
    const answer = (content: string, is_error: boolean) =>
      void expansion.results.push({ tool_use_id: toolUse.id, content, is_error, durationMs: 0 });
    const { pluginId } = toolUse.input;

    // The checks run from the malformed id to the limits, so a wrong id gets the list of available
    // ones even when the limit is reached. No refusal uses up a request.
    if (typeof pluginId !== 'string' || pluginId === '') {
      answer(t('be_pluginExpansion.missingPluginId', { available }), true);
    } else if (!state.availablePluginIds.has(pluginId)) {
      answer(t('be_pluginExpansion.unknownPluginId', { pluginId, available }), true);
    } else if (expansion.turnCount >= PLUGIN_EXPANSIONS_PER_TURN) {
      const max = String(PLUGIN_EXPANSIONS_PER_TURN);
      answer(t('be_pluginExpansion.turnLimitExceeded', { max, pluginId }), true);
    } else if (expansion.sessionCount >= PLUGIN_EXPANSIONS_PER_SESSION) {
      const max = String(PLUGIN_EXPANSIONS_PER_SESSION);
      log.warn("request_plugin session cap reached (%s). Rejecting '%s'.", max, pluginId);
      answer(t('be_pluginExpansion.sessionLimitExceeded', { max, pluginId }), true);
    } else {
      // A plugin that is active already still passes through here and costs one request.
      state.activePluginIds.add(pluginId);
      // Asked for by name, the plugin stops being turn-only; otherwise `resolveToolScope` would
      // drop it at the next turn.
      state.turnOnlyPluginIds?.delete(pluginId);
      // A disabled plugin survives into later turns only through this set, which `isUsable`
      // consults there.
      if (!state.isPluginEnabled(pluginId)) state.sessionActivatedPluginIds.add(pluginId);
      expansion.activatedPluginIds.push(pluginId);
      expansion.turnCount += 1;
      expansion.sessionCount += 1;
      answer(t('be_pluginExpansion.activated', { pluginId }), false);
    }
  }
  return expansion;
}
