// Where secrets lie, and what decides which programs run. Everything that keeps agents from them reads this table: the
// file tools, the judgement of command lines, and the sandbox.

export interface SensitiveLocation {
  /** The application's own folder, the home of the user, or the root of the file system. */
  readonly anchor: 'qor-home' | 'home' | 'root';
  readonly segments: readonly string[];
  readonly kind: 'dir' | 'file';
  /** Parts of it may be read by the agent whom they belong to. */
  readonly access?: 'read-only';
  /** Older versions lie beside it, as NAME.1 or NAME.bak. */
  readonly rotations?: true;
}

const rows = (anchor: SensitiveLocation['anchor'], kind: SensitiveLocation['kind'], places: string) =>
  places
    .trim()
    .split(/\s*\n\s*/)
    .map((place) => ({ anchor, kind, segments: place.split('/') }));

export const SENSITIVE_HOME_LOCATIONS: readonly SensitiveLocation[] = [
  ...rows('qor-home', 'dir', 'secrets\nkeys\nsubscription-runtimes\nhost-runtime'),
  ...['qor-secrets.json', 'auth-partitions.json', 'plugins/auth-partitions.json'].map(
    (place) => ({ anchor: 'qor-home', kind: 'file', segments: place.split('/'), rotations: true }) as const,
  ),
  ...['sessions', 'side-chat', 'sub-agents'].map(
    (name) => ({ anchor: 'qor-home', kind: 'dir', segments: [name], access: 'read-only' }) as const,
  ),
  ...rows(
    'qor-home',
    'dir',
    'snapshots\nsearch\nmemories\naudit\nconfig\npermissions\nmcp\ncode-checkpoints\ndiff-cache',
  ),
  ...rows(
    'home',
    'dir',
    `.ssh
     .gnupg
     .aws
     .azure
     .kube
     .password-store
     .mozilla
     .thunderbird
     .local/share/keyrings
     .local/share/kwalletd
     .config/gcloud
     .config/gh
     .config/op
     .config/google-chrome
     .config/chromium
     .config/microsoft-edge
     .config/BraveSoftware
     snap/chromium
     snap/firefox
     .var/app/org.mozilla.firefox
     .var/app/com.google.Chrome
     Library/Keychains
     Library/Cookies
     Library/Application Support/Google/Chrome
     Library/Application Support/Firefox
     AppData/Roaming/Mozilla/Firefox
     AppData/Local/Google/Chrome/User Data
     AppData/Local/Microsoft/Edge/User Data
     AppData/Roaming/Microsoft/Credentials
     AppData/Local/Microsoft/Credentials
     AppData/Roaming/Microsoft/Protect`,
  ),
  ...rows(
    'home',
    'file',
    `.netrc
     _netrc
     .npmrc
     .pypirc
     .pgpass
     .my.cnf
     .git-credentials
     .config/git/credentials
     .docker/config.json
     .cargo/credentials.toml
     .gem/credentials
     .bash_history
     .zsh_history
     .python_history
     .node_repl_history
     .psql_history
     .mysql_history`,
  ),
  ...rows('root', 'file', 'etc/shadow\netc/gshadow'),
];

const OWN_SECRETS = new Set([
  ...['secrets', 'keys', 'subscription-runtimes', 'qor-secrets.json', 'auth-partitions.json', 'host-runtime'],
]);
const HOME_SECRETS = new Set(['Library', 'AppData', '.mozilla', '.thunderbird', 'snap', '.var', '.password-store']);
/** Their secrets are single files or lie in rows of their own. */
const PLAIN_CONFIGURATION = new Set(['git', 'qor', 'curlrc', 'gh', 'gcloud']);

/** Secrets themselves, and not only what is private. */
export function isSecretHomeLocation({ anchor, segments }: Pick<SensitiveLocation, 'anchor' | 'segments'>): boolean {
  const [first = '', second, third] = segments;
  if (anchor === 'qor-home') {
    return (
      OWN_SECRETS.has(first) || (first === 'plugins' && second === 'auth-partitions.json' && segments.length === 2)
    );
  }
  if (anchor === 'root') return second === 'shadow';
  if (first === '.config') return second === undefined || !PLAIN_CONFIGURATION.has(second);
  const isKeyring = first === '.local' && second === 'share' && (third === 'keyrings' || third === 'kwalletd');
  return HOME_SECRETS.has(first) || isKeyring;
}

export interface SensitivePattern {
  readonly pattern: string;
  /** Also where the file system tells letter cases apart. */
  readonly insensitive?: true;
  /** Reading is harmless, writing decides what runs later. */
  readonly writes?: true;
}

const patterns = (text: string, rest: Omit<SensitivePattern, 'pattern'> = {}): SensitivePattern[] =>
  text
    .trim()
    .split(/\s+/)
    .map((pattern) => ({ pattern, ...rest }));

const placePattern = ({ anchor, segments, kind }: SensitiveLocation): SensitivePattern => ({
  pattern: `${anchor === 'root' ? '/' : '**/'}${segments.join('/')}${kind === 'dir' ? '/**' : ''}`,
});

export const SENSITIVE_PATTERNS: readonly SensitivePattern[] = [
  ...patterns('**/.env **/.env.* **/.envrc', { insensitive: true }),
  ...SENSITIVE_HOME_LOCATIONS.filter(({ anchor }) => anchor !== 'qor-home').map(placePattern),
  ...patterns('**/id_rsa **/id_rsa.* **/id_dsa **/id_dsa.* **/id_ecdsa **/id_ecdsa.* **/id_ed25519 **/id_ed25519.*'),
  ...patterns('**/*.pem **/*.key **/*.p12 **/*.pfx **/*.jks **/*.keystore **/*.ppk **/*.kdbx', { insensitive: true }),
  ...patterns(
    '**/.git/config **/.htpasswd **/credentials.json **/secrets.json **/secrets.yml **/secrets.yaml **/secrets.toml',
  ),
  ...patterns('/proc/*/environ /proc/*/mem /proc/*/task/*/environ /proc/*/task/*/mem'),
  ...patterns(
    `**/.bashrc **/.bash_profile **/.bash_login **/.bash_logout **/.profile **/.zshrc **/.zshenv **/.zprofile
     **/.zlogin **/.zlogout **/.config/fish/** **/.gitconfig **/.config/git/config **/.git/hooks/**
     **/authorized_keys /etc/cron* /etc/cron*/** /var/spool/cron/** **/.config/autostart/** **/.config/systemd/user/**
     **/Library/LaunchAgents/** **/AppData/Roaming/Microsoft/Windows/Start*Menu/Programs/Startup/**`,
    { writes: true },
  ),
];

/** They show which variables a project wants, and hold no values. */
export const isEnvironmentTemplate = (name: string): boolean =>
  /^\.env\.(?:.+\.)?(?:example|sample|template|dist|defaults?)$/i.test(name);
