/*
 * Checks how plugin calls state that the user acted, and how the answers to a local install reach
 * the page. Both tests install a fake host and change its answers or the browser's gesture state
 * between calls.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installFakeHost, setUserActivation } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';

test("a call of a plugin is the user's own only while the browser says so", async () => {
  const host = installFakeHost({ [CHANNELS.plugins.call]: () => null });
  const { callPluginMethod } = host.globals.qorApi;
  setUserActivation(true);
  // Even during a gesture a call that does not claim to be the user's is sent with userAction
  // false.
  await callPluginMethod('mail.status');
  await callPluginMethod('mail.login', { a: 1 }, { userAction: true, operationGrantToken: '' });
  setUserActivation(false);
  // The claim is made without a gesture, so it is turned to false. The grant token still goes
  // along, because it does not depend on the gesture.
  await callPluginMethod('mail.send', undefined, { userAction: true, operationGrantToken: 'g1' });
  assert.deepEqual(host.argsOf(CHANNELS.plugins.call), [
    ['mail.status', undefined, { userAction: false }],
    ['mail.login', { a: 1 }, { userAction: true }],
    ['mail.send', undefined, { userAction: false, operationGrantToken: 'g1' }],
  ]);
});

test('a local install is done, refused with an error, or given up', async () => {
  const host = installFakeHost({ [CHANNELS.plugins.installLocal]: () => null });
  const { installLocalPlugin } = host.globals.qorApi;
  assert.equal(await installLocalPlugin(), null);
  // A refusal must reject and not resolve, so a page cannot take it for an installed plugin. The
  // message names the call and carries the host's error.
  host.answer({ [CHANNELS.plugins.installLocal]: () => ({ ok: false, error: 'unauthorized-frame' }) });
  await assert.rejects(installLocalPlugin(), { message: 'installLocalPlugin: unauthorized-frame' });
  host.answer({ [CHANNELS.plugins.installLocal]: () => ({ pluginId: 'mail' }) });
  assert.deepEqual(await installLocalPlugin(), { pluginId: 'mail' });
});
