/*
 * Puts the permission policy before a pretend browser whose page, rules and answers a test can
 * change, even while a question is open. The policy reads them through callbacks, so a new
 * browser.page or browser.rules counts from its next look. The list of questions asked tells a
 * refusal by rule from one given by the user.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserSiteDecision, BrowserSitePermission } from '../../../shared/browser-workspace.ts';
import { BrowserSitePermissionPolicy, type PermissionContext, type PermissionPrompt } from './site-permissions.ts';

const url = 'https://a.example/call';

function browserWith(rules: Partial<Record<BrowserSitePermission, BrowserSiteDecision>> = {}, storageStatus = 'ready') {
  const browser = {
    page: { guestId: 7, windowId: 1, documentGeneration: 1, url } as PermissionContext | undefined,
    rules,
    asked: [] as string[],
    answer: async (_question: PermissionPrompt) => true,
  };
  const policy = new BrowserSitePermissionPolicy({
    currentContext: () => browser.page,
    fullscreenAvailable: () => false,
    store: {
      snapshot: async () => ({
        bookmarks: [],
        history: [],
        sitePermissions: [],
        storageStatus: storageStatus as 'ready',
      }),
      // With any status but 'ready' every permission reads as blocked, whatever the rules say.
      peekDecision: (_origin, permission) =>
        storageStatus === 'ready' ? (browser.rules[permission] ?? 'ask') : 'block',
    },
    prompt: (question) => {
      // One question may cover several permissions; it is recorded as one entry, joined by commas.
      browser.asked.push(question.permissions.join());
      return browser.answer(question);
    },
  });
  return { browser, policy };
}

// Each row gives the name, permission, asking address, site rules, expected result and expected
// questions. 'media' stands for camera and microphone together: with the camera allowed, only the
// microphone is asked about, and with the camera blocked, nothing is. 'constructor' is there
// because a plain object inherits a member of that name.
for (const [name, permission, from, rules, granted, asked] of [
  ['what nothing is known of is asked', 'geolocation', url, {}, true, ['geolocation']],
  ['an allowed site is not asked about', 'geolocation', url, { geolocation: 'allow' }, true, []],
  ['nor is a blocked one', 'geolocation', url, { geolocation: 'block' }, false, []],
  ['a call needs what is not allowed yet', 'media', url, { camera: 'allow' }, true, ['microphone']],
  ['a call gets nothing when half of it is blocked', 'media', url, { camera: 'block' }, false, []],
  ['a frame of another site is refused', 'geolocation', 'https://b.example/', { geolocation: 'allow' }, false, []],
  ['no page fills the screen', 'fullscreen', url, { fullscreen: 'allow' }, false, []],
  ['what no page gets is not asked about', 'pointerLock', url, {}, false, []],
  ['a name of every object is no permission', 'constructor', url, {}, false, []],
  ['copying out of a page needs no leave', 'clipboardSanitizedWrite', url, {}, true, []],
] as const) {
  test(`sites: ${name}`, async () => {
    const { browser, policy } = browserWith(rules);
    assert.deepEqual([await policy.request(7, permission, from), browser.asked], [granted, [...asked]]);
    // After the request, check must come to the same result without a prompt.
    assert.equal(policy.check(7, permission, from), granted);
  });
}

test('an answer holds for one document, and never against the site rule', async () => {
  const { browser, policy } = browserWith();
  const request = () => policy.request(7, 'notifications', url);
  // The second request is met by the first answer, so there is one question for two grants.
  assert.deepEqual([await request(), await request(), browser.asked.length], [true, true, 1]);
  browser.rules = { notifications: 'block' };
  // The earlier yes is still there, but the block outweighs it.
  assert.deepEqual([policy.check(7, 'notifications', url), await request()], [false, false]);
  browser.rules = {};
  // With the rule gone, only the new document generation can make the old answer void.
  browser.page = { guestId: 7, windowId: 1, documentGeneration: 2, url };
  assert.equal(policy.check(7, 'notifications', url), false);
  await request();
  assert.equal(browser.asked.length, 2);
});

test('an answer comes too late for a page that has gone on, and for a site that was blocked meanwhile', async () => {
  // Each case changes one thing about the page while the question is open; the answer is yes, and
  // the result must still be false.
  for (const meanwhile of [{ documentGeneration: 2 }, { windowId: 2 }, { url: 'https://b.example/' }]) {
    const { browser, policy } = browserWith();
    browser.answer = async () => {
      browser.page = { guestId: 7, windowId: 1, documentGeneration: 1, url, ...meanwhile };
      return true;
    };
    assert.equal(await policy.request(7, 'geolocation', url), false);
  }
  const { browser, policy } = browserWith();
  browser.answer = async () => {
    // Here the page stays and the rule changes, so the rule has to be read again after the answer.
    browser.rules = { geolocation: 'block' };
    return true;
  };
  assert.equal(await policy.request(7, 'geolocation', url), false);
});

test('while the rules cannot be read, no site gets anything and nobody is asked', async () => {
  const { browser, policy } = browserWith({}, 'corrupt');
  assert.deepEqual([await policy.request(7, 'geolocation', url), browser.asked], [false, []]);
});

test('a page that goes on asking is refused until the user does something in it', async () => {
  const { browser, policy } = browserWith();
  browser.answer = async () => false;
  const ask = async (times: number) => {
    await Promise.all(Array.from({ length: times }, () => policy.request(7, 'geolocation', url)));
    return browser.asked.length;
  };
  // Twenty requests at once lead to three questions; the others are refused without one.
  assert.equal(await ask(20), 3);
  browser.page = { ...browser.page!, documentGeneration: 2 }; // it loads itself anew
  // Neither a new document nor this call gives the page new questions, or it could reload itself
  // to go on asking.
  policy.invalidateGuest(7);
  assert.equal(await ask(1), 3);
  // Only this lets it ask again, and the count goes from 3 to 4.
  policy.mayAskAgain(7);
  assert.equal(await ask(1), 4);
});
