// How programs in the sandbox find the proxy, and show it who they are.

/** Where the inside of a sandbox reaches the host's proxy. */
const INNER_PROXY = 'localhost:3128';
const PROXIES = ['http', 'https', 'all', 'grpc'].flatMap((name) => [`${name}_proxy`, `${name.toUpperCase()}_PROXY`]);
/** Servers that the command starts itself. */
const OWN = 'localhost,127.0.0.1,::1';

const DIRECT = new Set(['JAVA_TOOL_OPTIONS', 'SANDBOX_RUNTIME']);

/** From what the runtime sets, only what is about the network: the rest speaks of itself. */
export function proxyEnvironment(
  runtimeEnv: Readonly<Record<string, string>>,
  token: string,
): Readonly<Record<string, string>> {
  const address = `http://qor:${token}@${INNER_PROXY}`;
  return {
    ...Object.fromEntries(Object.entries(runtimeEnv).filter(([name]) => DIRECT.has(name))),
    ...Object.fromEntries(PROXIES.map((name) => [name, address])),
    NO_PROXY: OWN,
    no_proxy: OWN,
  };
}
