// What the input of a network tool says about the request that it makes: how it asks, whether it sends anything.
const METHOD_KEYS = ['method', 'httpMethod', 'verb'] as const;
const PAYLOAD_KEYS = [
  'payload',
  'body',
  'data',
  'content',
  'message',
  'text',
  'summary',
  'file',
  'files',
  'attachment',
  'attachments',
] as const;
/** Fields that say where a request goes. */
const DESCRIPTOR_KEYS = ['url', 'uri', 'href', 'endpoint', 'path', 'host', 'hostname', 'baseUrl', 'version'] as const;
const NON_PAYLOAD_KEYS = new Set<string>([...METHOD_KEYS, ...DESCRIPTOR_KEYS]);
const PROFILE_PATHS = new Set(['/v1.0/me', '/beta/me', '/me']);

type ToolInput = Readonly<Record<string, unknown>>;

export function extractNetworkMethod(input: ToolInput): string | undefined {
  const method = METHOD_KEYS.map((key) => input[key]).find((value) => typeof value === 'string' && value.trim());
  return typeof method === 'string' ? method.trim().toUpperCase() : undefined;
}

export function hasMeaningfulPayload(value: unknown): boolean {
  if (value === null || value === undefined) return false;
  if (typeof value === 'string') return value.trim() !== '';
  if (typeof value === 'object') return (Array.isArray(value) ? value : Object.keys(value)).length > 0;
  return true;
}

export const hasNetworkPayload = (input: ToolInput): boolean =>
  PAYLOAD_KEYS.some((key) => hasMeaningfulPayload(input[key]));

export const hasNonDescriptorGraphInput = (input: ToolInput): boolean =>
  Object.entries(input).some(([key, value]) => !NON_PAYLOAD_KEYS.has(key) && hasMeaningfulPayload(value));

/** Reading who the user is. Only the path is looked at: whoever relies on it checks the host too. */
export function isGraphMetadataRead(input: ToolInput, target: { readonly path: string }): boolean {
  return (
    (extractNetworkMethod(input) ?? 'GET') === 'GET' &&
    !hasNetworkPayload(input) &&
    !hasNonDescriptorGraphInput(input) &&
    PROFILE_PATHS.has(target.path.replace(/\/+$/, ''))
  );
}
