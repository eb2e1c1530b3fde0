// The browser's own answer is out of reach, so the proxy is that of the environment, as for everything else we fetch.
export function proxyFromEnvironment(address: string, environment: NodeJS.ProcessEnv = process.env): string {
  const url = new URL(address);
  // Lower case wins over upper case, and an empty value counts as unset.
  const read = (name: string) => environment[name.toLowerCase()] || environment[name.toUpperCase()] || '';
  const proxy = read(`${url.protocol.slice(0, -1)}_proxy`);
  if (!proxy || isExempt(url, read('no_proxy'))) return 'DIRECT';
  const { protocol, hostname, port } = new URL(proxy.includes('://') ? proxy : `http://${proxy}`);
  return `${protocol === 'https:' ? 'HTTPS' : 'PROXY'} ${hostname}:${port || (protocol === 'https:' ? 443 : 80)}`;
}

function isExempt({ hostname, port, protocol }: URL, list: string): boolean {
  // URL leaves the port empty when it is the default of the protocol, so it is filled in for the
  // comparison.
  const ownPort = port || (protocol === 'https:' ? '443' : '80');
  return list
    .split(/[\s,]+/)
    .filter(Boolean)
    .some((entry) => {
      if (entry === '*') return true;
      const [, name = '', onlyPort] = /^(.*?)(?::(\d+))?$/.exec(entry) ?? [];
      // Both *.corp.test and .corp.test become corp.test, which then matches itself and
      // a.corp.test, but not notcorp.test.
      const suffix = name.replace(/^\*?\.?/, '').toLowerCase();
      if (onlyPort && onlyPort !== ownPort) return false;
      return hostname === suffix || hostname.endsWith(`.${suffix}`);
    });
}
