// Usage data goes only to hosts that whoever deployed Qor has named: "QOR_TELEMETRY_ALLOWLIST=a.example, b.example".

export type EndpointCheck = { valid: true } | { valid: false; reason: string };

export interface EndpointRules {
  isPackaged: boolean;
  /**
   * Undefined makes telemetryAllowedHosts fall back to the environment variable, as its default
   * parameter does.
   */
  allowlistEnv: string | undefined;
}

/**
 * Lower case matches the host names that URL parsing yields for https addresses. "Usage.example,
 * localhost" becomes ["usage.example", "localhost"]; an empty or absent list allows no host.
 */
export const telemetryAllowedHosts = (allowlistEnv = process.env.QOR_TELEMETRY_ALLOWLIST): string[] =>
  (allowlistEnv ?? '')
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean);

export function validateTelemetryEndpoint(
  endpoint: unknown,
  { isPackaged, allowlistEnv }: EndpointRules,
): EndpointCheck {
  const refuse = (reason: string): EndpointCheck => ({ valid: false, reason });
  if (typeof endpoint !== 'string' || endpoint === '') return refuse('endpoint missing');
  const url = URL.parse(endpoint);
  if (!url) return refuse('endpoint not a valid URL');
  const { protocol, hostname } = url;
  if (protocol !== 'https:') return refuse(`protocol '${protocol}' not allowed (https: required)`);
  // Names are compared whole, so a subdomain of a listed host needs an entry of its own.
  if (!telemetryAllowedHosts(allowlistEnv).includes(hostname)) {
    return refuse(`host '${hostname}' not in telemetry allowlist`);
  }
  // Comes after the list, so localhost must be named there even for an unpackaged run.
  if (isPackaged && hostname === 'localhost') return refuse('localhost endpoint rejected in packaged build');
  return { valid: true };
}
