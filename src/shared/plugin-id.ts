/** A plugin's id names folders, secrets and views, so it holds nothing that a path or a key could be cut at. */
export function isPluginId(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 214 && /^[a-zA-Z0-9._-]+$/.test(value) && !/^\.+$/.test(value);
}
