// What a child process learns of the host's environment. Keys and tokens lie there too, so variables pass by name.
import { delimiter, isAbsolute } from 'node:path';

export type ChildEnvironment = Record<string, string | undefined>;

const SAFE = `PATH HOME USER USERNAME USERPROFILE HOMEDRIVE HOMEPATH LANG LC_ALL LC_CTYPE TZ TERM SHELL COMSPEC PATHEXT
  SystemDrive SystemRoot WINDIR APPDATA LOCALAPPDATA PROGRAMDATA PYTHONDONTWRITEBYTECODE PYTHONUNBUFFERED PYTHONUTF8
  TMPDIR TMP TEMP PWD`.split(/\s+/);
const PROXIES = 'HTTP_PROXY HTTPS_PROXY ALL_PROXY NO_PROXY http_proxy https_proxy all_proxy no_proxy'.split(' ');
const CERTIFICATES = `NODE_EXTRA_CA_CERTS SSL_CERT_FILE CURL_CA_BUNDLE REQUESTS_CA_BUNDLE PIP_CERT GIT_SSL_CAINFO
  AWS_CA_BUNDLE CARGO_HTTP_CAINFO DENO_CERT CLOUDSDK_CORE_CUSTOM_CA_CERTS_FILE NIX_SSL_CERT_FILE`.split(/\s+/);
/** What a sandbox may set for the process that it confines. */
const OF_SANDBOX = [
  ...PROXIES,
  ...`FTP_PROXY RSYNC_PROXY GRPC_PROXY ftp_proxy grpc_proxy DOCKER_HTTP_PROXY DOCKER_HTTPS_PROXY CLOUDSDK_PROXY_TYPE
    CLOUDSDK_PROXY_ADDRESS CLOUDSDK_PROXY_PORT CLOUDSDK_PROXY_USERNAME CLOUDSDK_PROXY_PASSWORD GIT_CONFIG_PARAMETERS
    GIT_SSH_COMMAND`.split(/\s+/),
  ...CERTIFICATES,
  'TMPDIR',
  'SANDBOX_RUNTIME',
];
const ofSandbox = new Set(OF_SANDBOX.map((name) => name.toUpperCase()));

const pick = (names: readonly string[], from: ChildEnvironment): ChildEnvironment =>
  Object.fromEntries(names.flatMap((name) => (from[name] === undefined ? [] : [[name, from[name]]])));

/** An empty or relative entry means the folder that a command happens to run in. */
const wholeFolders = (path: string) =>
  path
    .split(delimiter)
    .filter((folder) => isAbsolute(folder))
    .join(delimiter);

export function buildSafeChildEnv(extra: ChildEnvironment = {}): ChildEnvironment {
  const safe = pick(SAFE, process.env);
  return { ...safe, ...(safe.PATH !== undefined && { PATH: wholeFolders(safe.PATH) }), ...extra };
}

/** For a shell that runs as the user would run it: it reaches the network the way the host does. */
export const buildHostShellChildEnv = (extra: ChildEnvironment = {}): ChildEnvironment => ({
  ...buildSafeChildEnv(),
  ...pick([...PROXIES, ...CERTIFICATES], process.env),
  ...extra,
});

/** What the sandbox changed counts, and nothing else that it passes on. */
export function overlaySandboxChildEnv(
  wrapper: ChildEnvironment,
  base: ChildEnvironment,
  host: ChildEnvironment = process.env,
): ChildEnvironment {
  const changed = OF_SANDBOX.filter((name) => wrapper[name] !== host[name]);
  return { ...base, ...pick(changed, wrapper) };
}

export const buildSandboxedChildEnv = (wrapper: ChildEnvironment, extra: ChildEnvironment = {}): ChildEnvironment =>
  overlaySandboxChildEnv(wrapper, buildSafeChildEnv(extra));

export const captureSandboxEnvironmentBaseline = (): Readonly<ChildEnvironment> =>
  Object.freeze(Object.fromEntries(OF_SANDBOX.map((name) => [name, process.env[name]])));

export const isSandboxWrapperEnvKey = (name: string): boolean => ofSandbox.has(name.toUpperCase());
