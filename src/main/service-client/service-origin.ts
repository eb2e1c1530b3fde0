export class ServiceClientError extends Error {
  override readonly name = 'ServiceClientError';
}

export interface OriginRules {
  /** For a service on the developer's own machine. */
  allowLoopbackHttp?: boolean;
}

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

export const isLoopbackHost = (hostname: string): boolean => LOOPBACK_HOSTS.includes(hostname);

/** Answers it without a slash at its end. */
export function validateServiceOrigin(value: string, { allowLoopbackHttp }: OriginRules = {}): string {
  const url = URL.parse(value);
  if (!url) throw new ServiceClientError(`service base is not a URL: ${value}`);
  const { protocol, hostname, origin } = url;
  // It is quoted in the log, and may hold a password.
  const shown = url.username || url.password ? origin : value;
  const isLocal = protocol === 'http:' && allowLoopbackHttp === true && isLoopbackHost(hostname);
  if (protocol !== 'https:' && !isLocal) throw new ServiceClientError(`service base must be https: ${shown}`);
  if (value !== origin && value !== `${origin}/`) {
    throw new ServiceClientError(`service base must be an origin: ${shown}`);
  }
  return origin;
}
