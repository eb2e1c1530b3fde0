/*
 * Checks how far the end of a conversation reaches. The first test ends a child and then the root,
 * with one release step that throws, and looks at the sites, the epoch and the family links
 * afterwards. The second follows folders opened for one plugin until the workspace root above them
 * is revoked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { managerOf } from './permission-manager.fixture.ts';
import { createPluginSurfacePermissionScope } from './plugin-surface-scope.ts';
import { noteChildSession, rootSessionOf } from './session-families.ts';
import { endSessionScopedPermissions } from './session-scope-end.ts';

const floor = { code: 'sandbox-unavailable', reason: '' };
const site = 'https://a.test/x';

test('what was allowed for a family of conversations ends with its root, whatever fails on the way', () => {
  const manager = managerOf();
  for (const child of ['b', 'c']) noteChildSession(child, 'a');
  // `noteChildSession` stores the root and not the parent, so 'grandchild' is linked to 'a' and
  // still ends with it after 'b' has gone.
  noteChildSession('grandchild', 'b');
  for (const id of ['a', 'b', 'c', 'other']) manager.browserSites.allow(id, site, 'this-site');
  manager.addFloorSessionGrant('a', floor);
  const epoch = manager.getPolicyEpoch();
  const allowed = () => ['a', 'b', 'c', 'other'].filter((id) => manager.browserSites.allows(id, site));

  endSessionScopedPermissions('b', { permissionManager: manager, release: [] });
  assert.deepEqual(allowed(), ['a', 'c', 'other']);
  // Only a site grant went with 'b', and that does not change the policy. Ending 'a' also removes
  // a floor grant, which is why the epoch differs further down.
  assert.equal(manager.getPolicyEpoch(), epoch);

  const ended: string[] = [];
  const release = [
    () => {
      throw new Error('a terminal does not close');
    },
    (isEnded: (id: string) => boolean) => void ended.push(...['a', 'c', 'grandchild', 'other'].filter(isEnded)),
  ];
  assert.throws(() => endSessionScopedPermissions('a', { permissionManager: manager, release }), AggregateError);
  assert.deepEqual(allowed(), ['other']);
  assert.deepEqual(ended, ['a', 'c', 'grandchild']);
  assert.notEqual(manager.getPolicyEpoch(), epoch);
  // The link to 'a' is forgotten although a release step threw, so 'c' is its own root again.
  assert.equal(rootSessionOf('c'), 'c');
});

test('a folder that is opened for one plugin is open to no other, and closed with its root', () => {
  let changes = 0;
  const scope = createPluginSurfacePermissionScope({
    readPersistedDirectories: () => ['/shared'],
    onSessionDirectoryAdded: () => (changes += 1),
    onSessionDirectoriesRevoked: () => (changes += 1),
  });
  const contextOf = (ownerPluginId: string) =>
    scope.createPermissionContext({ ownerPluginId }, { trustOrigin: 'unknown' });
  const mine = contextOf('mine');
  mine.onSessionDirectoryGrant('/work/a');
  mine.onSessionDirectoryGrant('/work/keep/b');
  mine.onTurnDirectoryGrant('/tmp');
  assert.deepEqual(mine.getAdditionalDirectories(), ['/shared', '/work/a', '/work/keep/b', '/tmp']);
  assert.deepEqual(contextOf('other').additionalDirectories, ['/shared']);
  const answer = scope.revokeWorkspaceRoot('/work', { preserveRoots: ['/work/keep'] });
  assert.deepEqual(answer, { sessionDirectoriesRemoved: 1, turnDirectoriesRemoved: 0 });
  // A fresh context still has the kept session folder but not `/tmp`, which was granted for a
  // turn.
  assert.deepEqual(contextOf('mine').additionalDirectories, ['/shared', '/work/keep/b']);
  // Two session folders added and one revocation make three; the turn folder reports nothing.
  assert.equal(changes, 3);
});
