// What children get of the host's environment: what is listed here and nothing else, so that no key of the host reaches a
// command because nobody thought of it.

type Environment = Readonly<Record<string, string | undefined>>;

const ALWAYS = [
  ...['PATH', 'HOME', 'USER', 'USERNAME', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH', 'LANG', 'LC_ALL', 'LC_CTYPE', 'TZ'],
  ...['TERM', 'SHELL', 'COMSPEC', 'PATHEXT', 'SystemDrive', 'SystemRoot', 'WINDIR', 'APPDATA', 'LOCALAPPDATA'],
  ...['PROGRAMDATA', 'PYTHONDONTWRITEBYTECODE', 'PYTHONUNBUFFERED', 'PYTHONUTF8', 'TMPDIR', 'TMP', 'TEMP', 'PWD'],
];
const PROXIES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'].flatMap((name) => [name, name.toLowerCase()]);
const CERTIFICATES = [
  ...['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'CURL_CA_BUNDLE', 'REQUESTS_CA_BUNDLE', 'PIP_CERT', 'GIT_SSL_CAINFO'],
  ...['AWS_CA_BUNDLE', 'CARGO_HTTP_CAINFO', 'DENO_CERT', 'CLOUDSDK_CORE_CUSTOM_CA_CERTS_FILE', 'NIX_SSL_CERT_FILE'],
];
/** What a sandbox sets for the commands in it. */
const SANDBOX_WRAPPER = [
  ...PROXIES,
  ...['FTP_PROXY', 'RSYNC_PROXY', 'GRPC_PROXY', 'ftp_proxy', 'grpc_proxy', 'DOCKER_HTTP_PROXY', 'DOCKER_HTTPS_PROXY'],
  ...['TYPE', 'ADDRESS', 'PORT', 'USERNAME', 'PASSWORD'].map((name) => `CLOUDSDK_PROXY_${name}`),
  ...['GIT_CONFIG_PARAMETERS', 'GIT_SSH_COMMAND'],
  ...CERTIFICATES,
  ...['TMPDIR', 'SANDBOX_RUNTIME'],
];

const wrapperKeys = new Set(SANDBOX_WRAPPER.map((name) => name.toUpperCase()));

export const isSandboxWrapperEnvKey = (name: string): boolean => wrapperKeys.has(name.toUpperCase());

const pick = (names: readonly string[], from: Environment): Record<string, string> =>
  Object.fromEntries(names.flatMap((name) => (from[name] === undefined ? [] : [[name, from[name]]])));

export const buildSafeChildEnv = (extra: Readonly<Record<string, string>> = {}): Record<string, string> => ({
  ...pick(ALWAYS, process.env),
  ...extra,
});

/** Outside the sandbox a command also needs the way that this network has to the world. */
export const buildHostShellChildEnv = (extra: Readonly<Record<string, string>> = {}): Record<string, string> => ({
  ...pick([...ALWAYS, ...PROXIES, ...CERTIFICATES], process.env),
  ...extra,
});
