/*
 * Splits the tools of a turn into those offered with a full schema and those merely listed in a
 * catalogue. `schemasForScope` and `catalogForScope` read the same scope, so naming a reachable
 * MCP or plugin tool moves it from the catalogue to the schemas. With `deferral` set to false the
 * catalogue is empty and reachable tools are offered at once. Builtins do not wait in the
 * catalogue.
 */
import type { ToolSchemaEntry } from '../models/provider.ts';
import { createLogger } from '../logging/logger.ts';
import type { ToolCatalogEntry, ToolRecord } from './contracts.ts';

const log = createLogger('tool-registry');

const CATALOG_DESCRIPTION_CHARS = 100;

/** What a turn may see. Deferred tools wait in the catalogue until they are asked for by name. */
export interface ToolScope {
  includeBuiltins: boolean;
  includeMcp: boolean;
  includeEgress: boolean;
  activePluginIds: Iterable<string>;
  activeToolNames?: Iterable<string>;
  deferral?: boolean;
}

export function schemasForScope(tools: readonly ToolRecord[], scope: ToolScope): ToolSchemaEntry[] {
  const isOffered = offeredIn(scope);
  return tools.filter(isOffered).flatMap((tool) => {
    // Caught per tool, so one schema that cannot be built costs the turn that tool and not the
    // whole list.
    try {
      return schemaEntryForTool(tool, tool.toJsonSchema());
    } catch (error) {
      log.warn("toJsonSchema failed for '%s': %s", tool.name, error instanceof Error ? error.message : String(error));
      return [];
    }
  });
}

function offeredIn(scope: ToolScope): (tool: ToolRecord) => boolean {
  const plugins = new Set(scope.activePluginIds);
  // A missing list gives an empty set. Unless deferral is off, no MCP or plugin tool is then
  // offered.
  const named = new Set(scope.activeToolNames);
  // Only an explicit false turns deferral off; leaving the field out keeps it on.
  const isActive = ({ name }: ToolRecord) => scope.deferral === false || named.has(name);
  return (tool) => {
    switch (tool.source) {
      case 'builtin':
        if (tool.requiresMcpScope && !scope.includeMcp) return false;
        return scope.includeBuiltins && (!tool.arbitraryEgress || scope.includeEgress);
      case 'mcp':
        return scope.includeMcp && isActive(tool);
      case 'plugin':
        if (!tool.pluginId) log.warn("plugin tool '%s' missing pluginId — skipped in scope filter", tool.name);
        return tool.pluginId !== undefined && plugins.has(tool.pluginId) && isActive(tool);
    }
  };
}

export function catalogForScope(tools: readonly ToolRecord[], scope: ToolScope): ToolCatalogEntry[] {
  if (scope.deferral === false) return [];
  const plugins = new Set(scope.activePluginIds);
  const named = new Set(scope.activeToolNames);
  return tools.flatMap((tool) => {
    const isReachable =
      tool.source === 'mcp' ? scope.includeMcp : tool.pluginId !== undefined && plugins.has(tool.pluginId);
    // A builtin that carries a plugin id may get this far. `catalogEntryForTool` answers undefined
    // for it, and the empty array drops it.
    return isReachable && !named.has(tool.name) ? (catalogEntryForTool(tool) ?? []) : [];
  });
}

const ownersOf = ({ pluginId, workerId, mcpServerId }: ToolRecord) => ({
  ...(pluginId && { pluginId }),
  ...(workerId && { workerId }),
  ...(mcpServerId && { mcpServerId }),
});

export function schemaEntryForTool(tool: ToolRecord, inputSchema: Record<string, unknown>): ToolSchemaEntry {
  const { name, description, source, category } = tool;
  return { name, description, input_schema: inputSchema, source, category, ...ownersOf(tool) };
}

export function catalogEntryForTool(tool: ToolRecord): ToolCatalogEntry | undefined {
  const { name, source } = tool;
  if (source === 'builtin') return undefined;
  return { name, description: trimCatalogDescription(tool.description), source, ...ownersOf(tool) };
}

export function trimCatalogDescription(description: string): string {
  // Line breaks must become spaces first, because the dot in the pattern below does not match
  // them.
  const text = description.replace(/\s+/g, ' ').trim();
  // A full stop ends the sentence only before a space: "Reads v1.2 files. Fast." gives "Reads v1.2
  // files."
  const sentence = /^.*?\.(?= )/.exec(text)?.[0] ?? text;
  if (sentence.length <= CATALOG_DESCRIPTION_CHARS) return sentence;
  // 97 characters and three dots make exactly 100.
  return `${sentence.slice(0, CATALOG_DESCRIPTION_CHARS - 3)}...`;
}
