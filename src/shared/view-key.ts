// The names of the views that the main window can show: its own, and those that plugins add.
export const BUILTIN_VIEW_KEYS = [
  'home',
  'project-home',
  'settings',
  'work-board',
  'routines',
  'memory',
  'starred',
  'insights',
  'terminal',
  'web',
  'folder',
] as const;
export type BuiltinViewKey = (typeof BUILTIN_VIEW_KEYS)[number];

export type ParsedViewKey =
  | { kind: 'builtin'; key: BuiltinViewKey }
  | { kind: 'plugin'; key: string; pluginId: string; viewId: string };

/**
 * Built-in names are tried first and must match exactly, capitals included. Undefined stands for a
 * key of neither kind.
 */
export function parseViewKey(key: string): ParsedViewKey | undefined {
  const builtin = BUILTIN_VIEW_KEYS.find((name) => name === key);
  if (builtin) return { kind: 'builtin', key: builtin };
  // Neither id may be empty or hold a colon, so plugin:acme:board splits in just one way. Without
  // a match the empty list leaves both ids undefined.
  const [, pluginId, viewId] = /^plugin:([^:]+):([^:]+)$/.exec(key) ?? [];
  return pluginId && viewId ? { kind: 'plugin', key, pluginId, viewId } : undefined;
}

export function isViewKey(key: string): boolean {
  return parseViewKey(key) !== undefined;
}

export function isSurfaceViewKey(key: string): key is 'terminal' | 'web' | 'folder' {
  return key === 'terminal' || key === 'web' || key === 'folder';
}

/**
 * Nothing is checked here: an id with a colon yields a key that parseViewKey refuses.
 */
export function pluginViewKey(pluginId: string, viewId: string): string {
  return `plugin:${pluginId}:${viewId}`;
}

export function pluginViewKeyFor(contribution: { pluginId: string; extension: { id: string } }): string {
  return pluginViewKey(contribution.pluginId, contribution.extension.id);
}
