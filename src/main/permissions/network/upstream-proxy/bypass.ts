import { BlockList, isIP } from 'node:net';

/** Entries are separated by commas. What follows a mere blank is not read, as command line programs do it. */
export function bypassesProxy(list: string, host: string): boolean {
  if (host === '') return false;
  if (list === '*') return true;
  const version = isIP(host);
  const name = host.toLowerCase().replace(/\.$/, '');
  for (const entry of entriesOf(list)) {
    if (version !== 0) {
      if (bypassAddressMatches(entry, host, version)) return true;
      continue;
    }
    const domain = entry.toLowerCase().replace(/\.$/, '').replace(/^\./, '');
    if (domain !== '' && (name === domain || name.endsWith(`.${domain}`))) return true;
  }
  return false;
}

export function entriesOf(list: string): string[] {
  const readable = /^[ \t,]*[^ \t,]+(?:[ \t]*,[ \t,]*[^ \t,]+)*/.exec(list)?.[0] ?? '';
  return readable.split(/[ \t,]+/).filter((entry) => entry !== '');
}

function bypassAddressMatches(entry: string, address: string, version: number): boolean {
  const [net = '', prefix, ...more] = entry.split('/');
  if (entry.length >= 128 || more.length > 0 || net.includes('%') || isIP(net) !== version) return false;
  const full = version === 4 ? 32 : 128;
  if (prefix !== undefined && (!/^\d+$/.test(prefix) || Number(prefix) > full)) return false;
  let bits = prefix === undefined ? full : Number(prefix);
  if (version === 4 && bits === 0 && net !== '0.0.0.0') bits = full; // nobody who names one address means them all
  const family = version === 4 ? 'ipv4' : 'ipv6';
  const subnet = new BlockList();
  subnet.addSubnet(net, bits, family);
  return subnet.check(address, family);
}
