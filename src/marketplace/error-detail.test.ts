/*
 * Runs one table of code, detail and expected verdict through the parser, so that a detail is
 * accepted just when its reason belongs to the code and its fields match exactly. The refused rows
 * cover extra, absent and mistyped fields, reasons of another code, and names that every object
 * inherits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseMarketplaceErrorDetail } from './error-detail.ts';

for (const [code, detail, valid] of [
  ['SOURCE_UNREACHABLE', { reason: 'offline' }, true],
  ['SOURCE_UNREACHABLE', { reason: 'offline', host: 'a' }, false],
  ['SOURCE_UNREACHABLE', { reason: 'dns' }, false],
  ['SOURCE_UNREACHABLE', { reason: 'token', host: 'a' }, false],
  ['SOURCE_UNREACHABLE', { reason: 'constructor' }, false],
  ['constructor', { reason: 'name' }, false],
  ['PACKAGE_YANKED', { reason: 'offline' }, false],
  ['SOURCE_SSH_HOST_UNKNOWN', { reason: 'unknown', host: 'a', port: 22 }, true],
  ['SOURCE_SSH_HOST_UNKNOWN', { reason: 'unknown', host: 'a', port: '22' }, false],
  ['SOURCE_SSH_HOST_UNKNOWN', { reason: 'unknown', host: 'a', port: Number.POSITIVE_INFINITY }, false],
  ['SOURCE_ID_INVALID', { reason: 'reserved-prefix', prefix: 'x', issuer: 'github' }, true],
  ['SOURCE_ID_INVALID', { reason: 'reserved-prefix', prefix: 'x', issuer: 'nobody' }, false],
  ['SOURCE_REF_NOT_FOUND', { reason: 'missing', ref: 'a', repository: 'b', available: [] }, true],
  ['SOURCE_REF_NOT_FOUND', { reason: 'missing', ref: 'a', repository: 'b', available: [1] }, false],
  ['SOURCE_UNREACHABLE', ['offline'], false],
  ['SOURCE_UNREACHABLE', null, false],
] as const) {
  // JSON.stringify writes Infinity as null, so that row's title shows a null port.
  test(`${code} ${valid ? 'carries' : 'refuses'} ${JSON.stringify(detail)}`, () => {
    const parsed = parseMarketplaceErrorDetail(code as string, detail);
    assert.deepEqual(parsed, valid ? detail : undefined);
    // An accepted detail has to be a new object; deepEqual alone would also pass for the one
    // handed in.
    assert.ok(!valid || (parsed as unknown) !== detail);
  });
}
