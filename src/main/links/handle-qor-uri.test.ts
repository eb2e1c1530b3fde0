/*
 * Sends links through `handleQorUri` and watches what reaches the marketplace window and the host
 * events. The tests share the module state of one process, so their order counts: the first needs
 * a start without a window, and the shutdown it begins still holds during the second.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onHostEvent } from '../host-events/host-events.ts';
import { beginShuttingDown } from '../lifecycle/shutdown-state.ts';
import type { MarketplaceDeepLink } from './deep-links.ts';
import { handleQorUri, openMarketplaceLinksWith } from './handle-qor-uri.ts';
import { expectPluginSignIn } from './plugin-sign-ins.ts';

/**
 * A link without a `url` shows up as `false`, so an unexpected kind would fail the comparison.
 */
const sources = (links: MarketplaceDeepLink[]) => links.map((link) => 'url' in link && link.url);

test('marketplace links wait for the application and come in order; once it ends they are dropped', async () => {
  const shown: MarketplaceDeepLink[] = [];
  const show = async (link: MarketplaceDeepLink) => {
    shown.push(link);
    if (shown.length === 1) throw new Error('the window has gone'); // the next link does not suffer for it
  };
  // No window is known yet, so both links are kept. The unknown one below is refused before it
  // could be kept.
  await handleQorUri('qor://marketplace/add?url=one');
  await handleQorUri('qor://marketplace/add?url=two');
  await handleQorUri('qor://unknown/');
  // Shows the kept links before it resolves, which puts 'three' behind them.
  await openMarketplaceLinksWith(show);
  await handleQorUri('qor://marketplace/add?url=three');
  assert.deepEqual(sources(shown), ['one', 'two', 'three']);

  using signIn = expectPluginSignIn('mail');
  // Cannot be taken back, as the signal aborts once for the whole process. Marketplace links are
  // dropped from here on, but sign-in codes are handled before that check and still arrive.
  beginShuttingDown('test');
  await handleQorUri('qor://marketplace/add?url=four');
  assert.equal(shown.length, 3);
  const codes: object[] = [];
  onHostEvent('plugin.auth.code.received', (received) => codes.push(received));
  await handleQorUri(`${signIn.redirectUri}?code=abc&state=${signIn.state}`);
  assert.deepEqual(codes, [{ pluginId: 'mail', code: 'abc' }]);
});

test('a code reaches only the plugin that waits for it, with the secret of its sign-in, and once', async () => {
  const codes: string[] = [];
  onHostEvent('plugin.auth.code.received', ({ pluginId, code }) => codes.push(`${pluginId} ${code}`));
  const mail = expectPluginSignIn('mail');
  const calendar = expectPluginSignIn('calendar');
  // No state, a wrong one, that of another plugin, the right one, and the right one again: only
  // the fourth passes, and it uses up the sign-in.
  for (const link of [
    `${mail.redirectUri}?code=foreign`,
    `${mail.redirectUri}?code=foreign&state=guessed`,
    `${mail.redirectUri}?code=foreign&state=${calendar.state}`,
    `${mail.redirectUri}?code=own&state=${mail.state}`,
    `${mail.redirectUri}?code=again&state=${mail.state}`,
  ])
    await handleQorUri(link);
  // Ends the wait, so even the right state comes too late.
  calendar[Symbol.dispose]();
  await handleQorUri(`${calendar.redirectUri}?code=late&state=${calendar.state}`);
  assert.deepEqual(codes, ['mail own']);
});
