/*
 * Checks the two places where the MCP surface does more than forward: the filter on lost servers
 * and the release of a card, which returns nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { installFakeHost } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';

test('a page learns of lost servers by name alone, and never waits for the end of a card', async () => {
  const host = installFakeHost();
  const { mcp } = host.globals.qor;
  const lost: string[] = [];
  mcp.onServerDisconnected((serverId) => lost.push(serverId));
  // Only the first payload is a record with a string id; the others must be dropped without an
  // error.
  for (const payload of [{ serverId: 'notes' }, { serverId: 7 }, undefined, 'notes']) {
    host.fire(CHANNELS.mcp.serverDisconnected, payload as never);
  }
  assert.deepEqual(lost, ['notes']);

  assert.equal(mcp.disposeUiSession('token'), undefined); // nothing handles the request, and nothing fails
  await mcp.callTool('notes', 'search', { q: 1 }).catch(() => {});
  assert.deepEqual(host.argsOf(CHANNELS.mcp.callTool), [['notes', 'search', { q: 1 }, undefined]]);
});
