import assert from 'node:assert/strict';
import { test } from 'node:test';
import { extractNetworkMethod, hasNetworkPayload, isGraphMetadataRead } from './tool-request-facts.ts';

test('the method is the first that is named, however it is written', () => {
  assert.equal(extractNetworkMethod({ method: ' ', verb: ' post ' }), 'POST');
  assert.equal(extractNetworkMethod({ method: 4 }), undefined);
});

for (const [input, expected] of [
  [{ body: '  ' }, false],
  [{ body: 0 }, true],
  [{ attachments: [] }, false],
  [{ data: { a: 1 } }, true],
] as const) {
  test(`${JSON.stringify(input)} ${expected ? 'sends' : 'does not send'} something`, () =>
    assert.equal(hasNetworkPayload(input), expected));
}

for (const [input, path, expected] of [
  [{ method: 'get', url: 'x' }, '/v1.0/me/', true],
  [{}, '/me', true],
  [{}, '/v1.0/me/messages', false],
  [{ method: 'POST' }, '/me', false],
  [{ select: 'mail' }, '/me', false],
] as const) {
  test(`${JSON.stringify(input)} of ${path} ${expected ? 'only reads' : 'does more than read'} the profile`, () =>
    assert.equal(isGraphMetadataRead(input, { path }), expected));
}
