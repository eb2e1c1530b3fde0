/*
 * Pins down how address text is sorted into classes and how IPv6 text is read. The table covers
 * brackets, zones, upper case and embedded IPv4 forms, and expects malformed text to be
 * 'unroutable' instead of throwing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { addressClass, mappedIpv4Of, parseIpv6Address } from './addresses.ts';

for (const [address, expected] of [
  ['93.184.216.34', 'public'],
  ['2606:2800:220:1::1', 'public'],
  ['169.254.169.254', 'metadata'],
  ['fd00:ec2::254', 'metadata'],
  ['192.168.1.4', 'internal'],
  ['100.64.0.9', 'internal'],
  ['fd7a:115c:a1e0::1', 'internal'],
  ['127.0.0.53', 'this-computer'],
  ['0.0.0.0', 'this-computer'],
  ['[::1]', 'this-computer'],
  ['::ffff:127.0.0.1', 'this-computer'],
  ['::FFFF:a9fe:a9fe', 'metadata'],
  ['64:ff9b::10.0.0.1', 'internal'],
  ['::ffff:8.8.8.8', 'public'],
  ['2002:7f00:1::', 'unroutable'],
  ['fe80::1%eth0', 'unroutable'],
  ['224.0.0.1', 'unroutable'],
  ['1::2::3', 'unroutable'],
  ['not an address', 'unroutable'],
] as const) {
  test(`${address} is ${expected}`, () => assert.equal(addressClass(address), expected));
}

test('IPv6 text is read as one number, whatever its spelling', () => {
  assert.equal(parseIpv6Address('::1'), 1n);
  assert.equal(parseIpv6Address('0:0:0:0:0:ffff:1.2.3.4'), 0xffff_0102_0304n);
  // Eight groups are written out already, which leaves nothing for the double colon to stand for.
  assert.equal(parseIpv6Address('1:2:3:4:5:6:7::8'), undefined);
  // Each hexadecimal group holds two bytes: 102 is 0x0102 and gives 1 and 2, 304 gives 3 and 4.
  assert.equal(mappedIpv4Of('::ffff:102:304'), '1.2.3.4');
  assert.equal(mappedIpv4Of('::ffff:304'), '0.0.3.4');
  assert.equal(mappedIpv4Of('::ffff:1:2:3'), undefined);
});
