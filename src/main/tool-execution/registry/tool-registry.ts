/*
 * Holds the versions of each tool under its name and, beside them, the highest one, which answers
 * lookups by name and feeds the lists for a model. Tools change either at once or in two steps: a
 * reservation locks names and owners, and its publish or cancel frees them. Lists for a model pass
 * the deny rules first, then the tool's own visibility, then the scope. A counter rises with each
 * change, so a holder of an older list can notice it.
 */
import { escapeRegExp } from '../../../shared/escape-regexp.ts';
import { compareSemver } from '../../../shared/semver.ts';
import type { ToolRecordView, ToolRegistryPort } from '../../conversation/tool-ports.ts';
import type { ToolSchemaEntry } from '../../models/provider.ts';
import type { ToolCatalogEntry, ToolRecord } from '../contracts.ts';
import { assertToolGovernanceShape, isModelExposedTool } from './tool-record.ts';
import { catalogForScope, schemasForScope, type ToolScope } from '../tool-scope.ts';
import { addVersion, copyVersions, highestVersion, removeVersions, type ToolVersions } from './tool-versions.ts';

export interface DenyRule {
  /** A whole tool name, in which `*` stands for any characters. */
  readonly pattern: string;
}

/** A swap of tools that is ready, and happens when what serves them goes live. */
export interface RegistryReplacement {
  readonly replacementTools: readonly ToolRecord[];
  publish(): void;
  cancel(): void;
}

/**
 * The keys that a swap locks. They may go beyond the names whose tools it changes.
 */
interface Reservation {
  names: Iterable<string>;
  plugins?: Iterable<string>;
  servers?: Iterable<string>;
}

/** Every tool of the host, whoever provides it. The model is offered tools from here and calls them by name. */
export class ToolRegistry implements ToolRegistryPort {
  /**
   * By name, then by version. `#visible` is derived from this, so a change here has to be followed
   * by `#show` or a rebuild.
   */
  #versions: ToolVersions = new Map();
  #visible = new Map<string, ToolRecord>();
  #denied: readonly RegExp[] = [];
  #generation = 0;
  /**
   * Set only on scoped views, and called anew each time, so a view notices changes of its parent.
   */
  readonly #parentGeneration: (() => string) | undefined;
  // Who holds a name or an owner until its swap is published or given up.
  readonly #names = new Map<string, object>();
  readonly #plugins = new Map<string, object>();
  readonly #servers = new Map<string, object>();

  constructor(parentGeneration?: () => string) {
    this.#parentGeneration = parentGeneration;
  }

  get size(): number {
    // Counts names, not versions.
    return this.#visible.size;
  }

  /** Changes with every change of the tools or of what is hidden. */
  getGeneration(): string {
    const own = String(this.#generation);
    // A view that has registered one tool, under a parent at 3, gives `3:1`.
    return this.#parentGeneration ? `${this.#parentGeneration()}:${own}` : own;
  }

  register(tool: ToolRecord | ToolRecordView): void {
    const record = tool as ToolRecord;
    const { name, pluginId, mcpServerId } = record;
    // Checked before anything is written: a swap has prepared its versions already, and publishing
    // would overwrite what was added to the name meanwhile.
    if (this.#names.has(name)) throw new Error(`Tool name is reserved by an MCP generation transition: ${name}`);
    if (pluginId) this.#assertPluginIsFree(pluginId);
    if (mcpServerId) this.#assertServerIsFree(mcpServerId);
    addVersion(this.#versions, record);
    this.#show(name);
    this.#generation += 1;
  }

  registerBatch(tools: readonly (ToolRecord | ToolRecordView)[]): void {
    // Shapes are checked for the whole batch before the first tool goes in. A name collision, by
    // contrast, shows in the second loop, when earlier tools are already registered.
    for (const tool of tools) assertToolGovernanceShape(tool as ToolRecord);
    for (const tool of tools) this.register(tool);
  }

  unregisterByPlugin(pluginId: string): void {
    this.replacePluginTools([pluginId], []);
  }

  replacePluginTools(pluginIds: Iterable<string>, replacements: readonly ToolRecord[]): void {
    // Empty ids are dropped, so `['']` counts as no target at all.
    const targets = new Set([...pluginIds].filter((id) => id !== ''));
    for (const id of targets) this.#assertPluginIsFree(id);
    if (targets.size === 0) {
      if (replacements.length > 0) throw new Error('replacePluginTools requires pluginIds for replacement tools');
      return;
    }
    for (const { name, source, pluginId } of replacements) {
      if (source !== 'plugin' || !pluginId) {
        throw new Error(`replacePluginTools expected plugin-sourced tool: ${name}`);
      }
      if (this.#names.has(name)) throw new Error(`Tool name is reserved by a generation transition: ${name}`);
      if (!targets.has(pluginId)) {
        throw new Error(`replacePluginTools received tool '${name}' for plugin '${pluginId}' outside target set`);
      }
    }
    // The work is done on a copy that takes over only at the end, so a collision in `addVersion`
    // leaves the old tools in place.
    const next = copyVersions(this.#versions);
    // Removing comes before adding, or a replacement with the same name and version as its
    // predecessor would be refused as already registered.
    removeVersions(next, ({ source, pluginId }) => source === 'plugin' && targets.has(pluginId ?? ''));
    for (const tool of replacements) addVersion(next, tool);
    this.#versions = next;
    // The non-null assertion needs each remaining name to have at least one version.
    this.#visible = new Map([...next].map(([name, held]) => [name, highestVersion(held.values())!]));
    this.#generation += 1;
  }

  unregisterByMcp(serverId: string): void {
    this.#assertServerIsFree(serverId);
    // Works on the live map and returns the names that lost a version. Each is shown anew, for a
    // name may keep other versions.
    const touched = removeVersions(this.#versions, ({ mcpServerId }) => mcpServerId === serverId);
    if (touched.length === 0) return;
    for (const name of touched) this.#show(name);
    this.#generation += 1;
  }

  reserveMcpReplacement(serverIds: Iterable<string>, replacements: readonly ToolRecord[]): RegistryReplacement {
    for (const { name, source, mcpServerId } of replacements) {
      if (source !== 'mcp' || !mcpServerId) throw new Error(`MCP replacement expected an MCP-owned tool: ${name}`);
    }
    const targets = new Set(serverIds);
    // Owners of replacements are locked even if they aren't among `serverIds`. Their present tools
    // stay, though, because only the targets count as replaced.
    const servers = targets.union(new Set(replacements.map(({ mcpServerId }) => mcpServerId!)));
    for (const id of servers) if (this.#servers.has(id)) throw new Error(`MCP tool owner is already reserved: ${id}`);
    const isReplaced = ({ source, mcpServerId }: ToolRecord) => source === 'mcp' && targets.has(mcpServerId ?? '');
    const names = this.#affectedNames(isReplaced, replacements);
    for (const name of names) {
      if (this.#names.has(name)) throw new Error(`MCP replacement tool name is already reserved: ${name}`);
    }
    // Collisions come up here, while nothing is locked yet, so a refusal needs no undoing.
    const prepared = this.#prepare(isReplaced, replacements);
    return this.#reserve(prepared, names, replacements, { names, servers });
  }

  reservePluginReplacement(
    pluginId: string,
    replacements: readonly ToolRecord[],
    ownedMcpServerIds: Iterable<string> = [],
    extraReservedNames: Iterable<string> = [],
  ): RegistryReplacement {
    if (!pluginId) throw new Error('Plugin registry replacement requires pluginId');
    if (this.#plugins.has(pluginId)) throw new Error(`Plugin tool owner is already reserved: ${pluginId}`);
    for (const tool of replacements) {
      if (tool.source !== 'plugin' || tool.pluginId !== pluginId) {
        throw new Error(`Plugin replacement expected '${pluginId}' tool: ${tool.name}`);
      }
    }
    const servers = new Set(ownedMcpServerIds);
    // Tools of the plugin's own servers go out with it. Replacements are plugin tools only, so the
    // swap brings none of those back.
    const isReplaced = (tool: ToolRecord) =>
      (tool.source === 'plugin' && tool.pluginId === pluginId) || servers.has(tool.mcpServerId ?? '');
    const affected = this.#affectedNames(isReplaced, replacements);
    // Extra names are locked but kept out of `affected`, so publishing doesn't touch them.
    const names = affected.union(new Set(extraReservedNames));
    const prepared = this.#prepare(isReplaced, replacements);
    // All conflicts must be found before `#reserve`, which would overwrite the holder of a key
    // without asking.
    for (const id of servers) if (this.#servers.has(id)) throw new Error(`MCP tool owner is already reserved: ${id}`);
    for (const name of names) if (this.#names.has(name)) throw new Error(`Tool name is already reserved: ${name}`);
    return this.#reserve(prepared, affected, replacements, { names, plugins: [pluginId], servers });
  }

  findByName(name: string): ToolRecord | undefined {
    // Deny rules don't apply here, nor in the lookup by version.
    return this.#visible.get(name);
  }

  findByNameVersion(name: string, version: string): ToolRecord | undefined {
    return this.#versions.get(name)?.get(version);
  }

  listVersions(name: string): ToolRecord[] {
    // Copied into a new array, so sorting leaves the order of the held versions alone.
    const held = [...(this.#versions.get(name)?.values() ?? [])];
    return held.sort((a, b) => compareSemver(a.version, b.version));
  }

  listAll(): ToolRecord[] {
    return [...this.#visible.values()];
  }

  listPluginIds(): string[] {
    const versions = [...this.#versions.values()].flatMap((held) => [...held.values()]);
    // Goes through all versions, not just the highest. An empty array in `flatMap` adds nothing,
    // which drops tools of other sources.
    return [...new Set(versions.flatMap(({ source, pluginId }) => (source === 'plugin' && pluginId) || []))];
  }

  getVisibleTools(): ToolRecord[] {
    return this.listAll().filter(({ name }) => !this.#denied.some((pattern) => pattern.test(name)));
  }

  getModelVisibleTools(): ToolRecord[] {
    return this.getVisibleTools().filter(isModelExposedTool);
  }

  getToolSchemas(): ToolSchemaEntry[] {
    // Every known plugin counts as active and nothing is deferred, so the scope holds back none of
    // the plugin tools.
    const activePluginIds = this.listPluginIds();
    return this.getToolSchemasForScope({
      includeBuiltins: true,
      includeMcp: true,
      includeEgress: true,
      activePluginIds,
      deferral: false,
    });
  }

  getToolSchemasForScope(scope: ToolScope): ToolSchemaEntry[] {
    return schemasForScope(this.getModelVisibleTools(), scope);
  }

  getToolCatalogForScope(scope: ToolScope): ToolCatalogEntry[] {
    return catalogForScope(this.getModelVisibleTools(), scope);
  }

  /** Denied tools stay callable by the host itself, but no model sees them. */
  setDenyRules(rules: readonly DenyRule[]): void {
    this.#denied = rules.map(({ pattern }) => {
      // `mcp*` becomes `^mcp.*$`. The fixed parts are escaped, so a dot in a pattern means a dot,
      // and several stars in a row act as one.
      const parts = pattern.split(/\*+/).map(escapeRegExp);
      return new RegExp(`^${parts.join('.*')}$`, 's');
    });
    this.#generation += 1;
  }

  createScopedView(names: Iterable<string>): ToolRegistry {
    const wanted = new Set(names);
    const view = new ToolRegistry(() => this.getGeneration());
    // Copies the tools of this moment, each in its highest version. Later changes of the parent
    // don't reach the view, but its generation shows that there were some.
    for (const tool of this.getVisibleTools()) if (wanted.has(tool.name)) view.register(tool);
    return view;
  }

  #show(name: string): void {
    // Must run after each change to a name's versions: the next lower version takes over when the
    // highest goes, and the name disappears with the last.
    const highest = highestVersion(this.#versions.get(name)?.values());
    if (highest) this.#visible.set(name, highest);
    else this.#visible.delete(name);
  }

  #assertPluginIsFree(id: string): void {
    if (this.#plugins.has(id)) throw new Error(`Plugin tool owner is reserved by a generation transition: ${id}`);
  }

  #assertServerIsFree(id: string): void {
    if (this.#servers.has(id)) throw new Error(`MCP tool owner is reserved by a generation transition: ${id}`);
  }

  #affectedNames(isReplaced: (tool: ToolRecord) => boolean, replacements: readonly ToolRecord[]): Set<string> {
    const names = new Set(replacements.map(({ name }) => name));
    // One replaced version is enough to affect a name, because publishing exchanges all versions
    // of a name together.
    for (const [name, held] of this.#versions) if ([...held.values()].some(isReplaced)) names.add(name);
    return names;
  }

  #prepare(isReplaced: (tool: ToolRecord) => boolean, replacements: readonly ToolRecord[]): ToolVersions {
    const prepared = copyVersions(this.#versions);
    removeVersions(prepared, isReplaced);
    for (const tool of replacements) addVersion(prepared, tool);
    return prepared;
  }

  #reserve(
    prepared: ToolVersions,
    affected: Iterable<string>,
    replacements: readonly ToolRecord[],
    { names, plugins = [], servers = [] }: Reservation,
  ): RegistryReplacement {
    // An empty object serves as the identity of this swap; no other reservation can equal it.
    const token = {};
    // Spread into arrays because the keys are walked twice, to lock and to release, and an
    // iterator could be used up after the first time.
    const held = [
      [this.#names, [...names]],
      [this.#plugins, [...plugins]],
      [this.#servers, [...servers]],
    ] as const;
    for (const [reservations, keys] of held) for (const key of keys) reservations.set(key, token);

    let isOpen = true;
    const release = () => {
      isOpen = false;
      for (const [reservations, keys] of held) {
        // Frees only keys that this swap still holds.
        for (const key of keys) if (reservations.get(key) === token) reservations.delete(key);
      }
    };
    return Object.freeze({
      replacementTools: Object.freeze([...replacements]),
      // Moves over the affected names alone, not the whole prepared map, since other names may
      // have changed after it was made. A name missing from it is removed.
      publish: () => {
        if (!isOpen) return;
        for (const name of affected) {
          const versions = prepared.get(name);
          if (versions) this.#versions.set(name, versions);
          else this.#versions.delete(name);
          this.#show(name);
        }
        // One step for the whole swap, however many tools it changes.
        this.#generation += 1;
        release();
      },
      // Leaves tools and generation as they are; the prepared versions are simply never used.
      cancel: () => {
        if (isOpen) release();
      },
    });
  }
}
