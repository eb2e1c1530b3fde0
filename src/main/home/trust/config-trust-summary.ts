import { displaySafeLabel } from '../../../shared/display-safe-text.ts';
import { isRecord } from '../../../shared/is-record.ts';
import type { ConfigContent } from './config-trust-content.ts';
import { CONFIG_TRUST_FILES, type ConfigTrustItem } from './config-trust-items.ts';

// One line that tells the user what an item would be allowed to do. The content comes from anybody: it may hold secrets,
// and characters that make a line look like another one.

/** Takes credentials out of a text. Without one, arguments of commands are not shown at all. */
export type Scrub = (text: string) => string;

const MAX_LIST_ITEMS = 20;
const MAX_LABEL_CHARS = 200;

export function summarizeConfigTrustItem(
  { key }: Pick<ConfigTrustItem, 'key'>,
  content: ConfigContent,
  scrub?: Scrub,
): string | undefined {
  if (content.kind === 'tree') return list([...content.files.keys()]);
  const value = parseObject(content.bytes);
  if (!value) return undefined;
  switch (key) {
    case CONFIG_TRUST_FILES.mcpServers:
    case CONFIG_TRUST_FILES.mcpServersBackup:
      return list(recordsOf(value.servers).map((server) => `${label(server.name)}: ${serverTarget(server, scrub)}`));
    case CONFIG_TRUST_FILES.pluginRegistry:
      return list(recordsOf(value.plugins).map(({ id }) => label(id)));
    case CONFIG_TRUST_FILES.permissionRules: {
      const allowed = recordsOf(value.rules).filter(({ action }) => action === 'allow');
      return `mode ${label(value.mode)}; allow ${list(allowed.map(({ pattern }) => label(pattern))) || 'none'}`;
    }
  }
  return key.endsWith('/install-receipt.json') ? `${label(value.pluginId)}@${label(value.version)}` : undefined;
}

function serverTarget({ url, command, args }: Record<string, unknown>, scrub: Scrub | undefined): string {
  if (typeof url === 'string') return label(withoutCredentials(url));
  const words = Array.isArray(args) ? args.filter((word) => typeof word === 'string') : [];
  if (words.length === 0) return label(command);
  // The program alone says little: "npx" runs anything.
  return scrub ? label(scrub([command, ...words].join(' '))) : `${label(command)} …`;
}

function withoutCredentials(address: string): string {
  const url = URL.parse(address);
  return url ? url.protocol + (url.host ? `//${url.host}` : '') + url.pathname : '?';
}

const label = (value: unknown): string =>
  typeof value === 'string' && value !== '' ? displaySafeLabel(value, MAX_LABEL_CHARS) : '?';

function list(items: readonly string[]): string {
  const shown = items.slice(0, MAX_LIST_ITEMS).map((item) => displaySafeLabel(item, 2 * MAX_LABEL_CHARS));
  return shown.join(', ') + (items.length > MAX_LIST_ITEMS ? `, … (${items.length})` : '');
}

const recordsOf = (value: unknown): readonly Record<string, unknown>[] =>
  Array.isArray(value) ? value.map((element) => (isRecord(element) ? element : {})) : [];

function parseObject(bytes: Uint8Array): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(Buffer.from(bytes).toString('utf8'));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
