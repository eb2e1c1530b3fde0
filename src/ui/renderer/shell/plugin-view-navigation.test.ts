/*
 * Checks how choosing a plugin's view leads through sign-in to the open view, and what a failure
 * leaves behind. The navigation runs against plain functions that record calls and errors, while
 * the tests feed it facts through follow and settle the login call themselves.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { t } from '../../../i18n/runtime.ts';
import { type PluginAuthState, PluginViewNavigation, signInFailure } from './plugin-view-navigation.ts';

const VIEW = 'plugin:mail:inbox';
const views = [{ pluginId: 'mail', extension: { id: 'inbox' } }];
const cards = [{ id: 'mail', auth: { loginTool: 'mail_login' } }];

beforeEach(() => mock.restoreAll());

function navigate() {
  let active = 'home';
  const calls: unknown[][] = [];
  const errors: string[] = [];
  let finish = Promise.withResolvers<void>();
  const navigation = new PluginViewNavigation({
    callPluginMethod: (...call) => {
      calls.push(call);
      // Each login call gets a new deferred, which stays open until the test settles it through
      // end().
      return (finish = Promise.withResolvers()).promise;
    },
    refreshAuthStatus: () => {},
    activeView: () => active,
    setActiveView: (view) => (active = view),
    pushError: (message) => errors.push(message),
    t,
  });
  // Builds a new status object each time. The navigation compares statuses by identity, so even
  // the same kind again would count as news.
  const follow = (kind: string) =>
    navigation.follow({ views, cards, authStatuses: new Map<string, PluginAuthState>([['mail', { kind }]]) });
  return { navigation, calls, errors, follow, active: () => active, end: () => finish };
}

test('a view that needs its user signed in opens once that has happened', () => {
  const { navigation, calls, follow, active } = navigate();
  follow('unauthed');
  navigation.handleViewSelect(VIEW);
  // The second choice comes while the first login is still running, so only one call is expected.
  navigation.handleViewSelect(VIEW);
  assert.deepEqual([active(), calls], ['home', [['mail_login', undefined, { userAction: true }]]]);
  follow('loading');
  assert.equal(active(), 'home');
  follow('authed');
  assert.equal(active(), VIEW);

  navigation.handleViewSelect('settings');
  navigation.handleViewSelect('plugin:unknown:view');
  assert.equal(active(), 'settings');
  navigation.handleViewSelect(VIEW);
  // Without its view but with its card, the plugin counts as preparing and the active view stays.
  // Once the card is gone too, the view falls back to home.
  navigation.follow({ views: [], cards, authStatuses: new Map() });
  assert.deepEqual([active(), navigation.pluginPaneFor(VIEW)], [VIEW, { preparing: true, authError: null }]);
  navigation.follow({ views: [], cards: [], authStatuses: new Map() });
  assert.equal(active(), 'home', 'the plugin is gone');
});

test('a failed sign-in is told, kept for its view, and forgotten on the next try', async (context) => {
  const warn = context.mock.method(console, 'warn', () => {});
  const { navigation, errors, follow, active, end } = navigate();
  follow('unauthed');
  navigation.handleViewSelect(VIEW);
  // The first change after this point is the failure itself. The message is pushed in the same
  // synchronous run, so errors is filled once the await resumes.
  const told = new Promise<void>((resolve) => navigation.subscribe(resolve));
  end().reject(Object.assign(new Error('no'), { code: 'non-corp-network' }));
  await told;
  const text = /^Extension login failed\. code: non-corp-network\. Corporate network or VPN is required/;
  assert.match(navigation.pluginPaneFor(VIEW).authError!, text);
  assert.match(errors[0]!, text);
  assert.equal(warn.mock.calls[0]?.arguments[0], "[plugin-auth] mail loginTool 'mail_login' failed");
  // The failure dropped the waiting view, so a later sign-in clears the error without moving the
  // user.
  follow('authed');
  assert.deepEqual([active(), navigation.pluginPaneFor(VIEW).authError], ['home', null]);

  navigation.handleViewSelect('mail');
  assert.equal(warn.mock.calls[1]?.arguments[0], "[nav] ignoring unknown view key 'mail'");
});

// A string code wins, then a string error, then a bracketed part of the message. The last row has
// no code because a bracketed one must begin with a letter or digit.
for (const [error, code] of [
  [{ code: 'a', error: 'b' }, 'a'],
  [{ code: 7, error: 'b' }, 'b'],
  [new Error('it failed [x.y:z] here'), 'x.y:z'],
  [new Error('it failed [-x] here'), undefined],
] as const) {
  test(`the code of a sign-in failure: ${code}`, () => {
    const expected = code ? `Extension login failed. code: ${code}.` : 'Extension login failed. Open';
    assert.ok(signInFailure(error, t).startsWith(expected));
  });
}
