import { BlockList, isIPv4, isIPv6 } from 'node:net';

// Where an address leads, as far as its number tells: to the public internet, to the service that hands out a
// cloud machine's keys, into the user's own networks, or back to this computer.
export type AddressClass = 'public' | 'metadata' | 'internal' | 'this-computer' | 'unroutable';

const ranges = (family: 'ipv4' | 'ipv6', ...cidrs: string[]) => {
  const list = new BlockList();
  for (const cidr of cidrs) {
    const [net, prefix] = cidr.split('/') as [string, string];
    list.addSubnet(net, Number(prefix), family);
  }
  return (address: string) => list.check(address, family);
};

const isCarrierGradeNatV4 = ranges('ipv4', '100.64.0.0/10');
const V4: [AddressClass, (address: string) => boolean][] = [
  ['metadata', ranges('ipv4', '169.254.0.0/16', '100.100.100.200/32', '168.63.129.16/32', '192.0.0.192/32')],
  ['internal', ranges('ipv4', '10.0.0.0/8', '172.16.0.0/12', '192.168.0.0/16', '100.64.0.0/10')],
  ['this-computer', ranges('ipv4', '127.0.0.0/8', '0.0.0.0/8')],
  [
    'unroutable',
    ranges(
      'ipv4',
      '192.0.0.0/24',
      '192.0.2.0/24',
      '192.88.99.0/24',
      '198.18.0.0/15',
      '198.51.100.0/24',
      '203.0.113.0/24',
      '224.0.0.0/4',
      '240.0.0.0/4',
    ),
  ],
];
const V6: [AddressClass, (address: string) => boolean][] = [
  ['metadata', ranges('ipv6', 'fd00:ec2::/32', 'fd20:ce::254/128')],
  ['internal', ranges('ipv6', 'fc00::/7')],
  ['this-computer', ranges('ipv6', '::1/128', '::/128')],
  // Transition addresses carry another address that nobody has looked at.
  ['unroutable', ranges('ipv6', '2001::/23', '2001:db8::/32', '2002::/16', '3fff::/20')],
];
const isGlobalUnicast = ranges('ipv6', '2000::/3');

/** "::ffff:a.b.c.d" and the prefix through which an IPv6 network reaches IPv4. */
const EMBEDDING_PREFIXES = [0xffffn, 0x64_ff9b_0000_0000_0000_0000n];

export function addressClass(text: string): AddressClass {
  const address = withoutBrackets(text);
  if (isIPv4(address)) return V4.find(([, holds]) => holds(address))?.[0] ?? 'public';
  const value = parseIpv6Address(address);
  if (value === undefined) return 'unroutable';
  if (EMBEDDING_PREFIXES.includes(value >> 32n)) return addressClass(dotted(value & 0xffff_ffffn));
  const plain = address.replace(/%.*$/, '');
  return V6.find(([, holds]) => holds(plain))?.[0] ?? (isGlobalUnicast(plain) ? 'public' : 'unroutable');
}

/** Addresses that a provider, or a private overlay network, shares out behind one public one. */
export function isCarrierGradeNat(text: string): boolean {
  const address = withoutBrackets(text);
  if (isIPv4(address)) return isCarrierGradeNatV4(address);
  const value = parseIpv6Address(address);
  return value !== undefined && value >> 32n === 0xffffn && isCarrierGradeNatV4(dotted(value & 0xffff_ffffn));
}

const withoutBrackets = (text: string) =>
  text
    .trim()
    .replace(/^\[(.*)\]$/, '$1')
    .toLowerCase();
const dotted = (value: bigint) => [24n, 16n, 8n, 0n].map((shift) => (value >> shift) & 0xffn).join('.');

export function parseIpv6Address(text: string): bigint | undefined {
  const address = text.toLowerCase().replace(/%.*$/s, '');
  if (!isIPv6(address)) return undefined;
  const hex = address.replace(/[\d.]+\.[\d.]+$/, (v4) => {
    const [a = 0, b = 0, c = 0, d = 0] = v4.split('.').map(Number);
    return `${((a << 8) | b).toString(16)}:${((c << 8) | d).toString(16)}`;
  });
  const [before, after] = hex.split('::').map((side) => (side === '' ? [] : side.split(':')));
  const written = [...before!, ...(after ?? [])].length;
  if (after && written === 8) return undefined; // a "::" never stands for nothing
  const groups = after ? [...before!, ...Array<string>(8 - written).fill('0'), ...after] : before!;
  return groups.reduce((value, group) => (value << 16n) | BigInt(`0x${group}`), 0n);
}

/** The IPv4 address in the text of an IPv4-mapped one, in either of its spellings. */
export function mappedIpv4Of(text: string): string | undefined {
  const rest = text.slice('::ffff:'.length);
  if (isIPv4(rest)) return rest;
  const groups = rest.split(':');
  if (groups.length > 2 || !groups.every((group) => /^[0-9a-f]{1,4}$/.test(group))) return undefined;
  const digits = groups
    .map((group) => group.padStart(4, '0'))
    .join('')
    .padStart(8, '0');
  return dotted(BigInt(`0x${digits}`));
}
