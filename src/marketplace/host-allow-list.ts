// The hosts that a package may reach, as it declares them. A user reads this list before installing, so each entry has to
// mean what it seems to: no patterns, no names that cover half of the web, no look-alikes.

const MAX_ENTRIES = 16;

/** One label below these belongs to somebody, the suffix itself to thousands. */
const SHARED_SUFFIXES: ReadonlySet<string> = new Set([
  'com', 'net', 'org', 'io', 'dev', 'app', 'ai', 'co', 'gov', 'edu', 'co.uk', 'org.uk', 'ac.uk', 'gov.uk', 'co.kr',
  'or.kr', 'go.kr', 'ac.kr', 'co.jp', 'ne.jp', 'or.jp', 'com.au', 'net.au', 'org.au', 'com.br', 'com.cn', 'com.tw',
  'co.in', 'co.nz', 'co.za', 'com.mx', 'com.sg', 'com.tr', 'github.io', 'gitlab.io', 'pages.dev', 'workers.dev',
  'vercel.app', 'netlify.app', 'web.app', 'firebaseapp.com', 'herokuapp.com', 'cloudfront.net', 'amazonaws.com',
  'azurewebsites.net', 'blob.core.windows.net',
]); // prettier-ignore

export const isLoopbackHost = (host: string): boolean =>
  host === 'localhost' ||
  host.endsWith('.localhost') ||
  host === '::1' ||
  host === '[::1]' ||
  /^127(?:\.\d{1,3}){3}$/.test(host);

export function normalizeDomainEntries(
  entries: readonly string[],
  { allowLoopback = false }: { allowLoopback?: boolean } = {},
): string[] {
  const hosts = new Set<string>();
  for (const entry of entries) {
    const host = entry.trim().toLowerCase().replace(/\.$/, '');
    if (host === '') continue;
    if (!(allowLoopback && isLoopbackHost(host))) refuseUnclearHost(entry, host);
    hosts.add(host);
  }
  if (hosts.size > MAX_ENTRIES) {
    throw new Error(`host-allow-list: at most ${MAX_ENTRIES} entries permitted (got ${hosts.size})`);
  }
  return [...hosts];
}

function refuseUnclearHost(entry: string, host: string): void {
  if (host.includes('*')) throw new Error(`host-allow-list: wildcard host '${entry}' is not allowed`);
  if (host.includes('/')) throw new Error(`host-allow-list: '${entry}' must be a hostname, not a URL`);
  if (SHARED_SUFFIXES.has(host)) {
    throw new Error(`host-allow-list: '${entry}' is a public-suffix-style top level — refusing to allow blanket-match`);
  }
  if (!host.includes('.')) {
    throw new Error(
      `host-allow-list: '${entry}' must contain at least one dot — single-label hosts blanket-match every site under that label`,
    );
  }
  if (/(?:^|\.)xn--/.test(host)) {
    throw new Error(
      `host-allow-list: '${entry}' contains an IDN-punycode label (xn--*) — homoglyph risk; declare the ASCII brand domain instead`,
    );
  }
}

/** An entry stands for its host and all below it. */
export function matchesAllowedDomain(host: string, entries: readonly string[]): boolean {
  const name = host.toLowerCase().replace(/\.$/, '');
  return entries.some((entry) => name === entry || name.endsWith(`.${entry}`));
}
