/*
 * Pins down which links the two parsers accept, with one table for marketplace links and one for
 * sign-in callbacks. Each row becomes its own test, and `undefined` stands for a link that is
 * refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseMarketplaceDeepLink, parsePluginAuthCallback } from './deep-links.ts';

/**
 * What `plugin/my-tool@community` is taken apart into: the kind before the slash, then name and
 * source on either side of the last `@`.
 */
const myTool = { sourceId: 'community', kind: 'plugin', name: 'my-tool' };

// The bare `#` and `?` rows matter because a parsed URL reports both as empty, so the parser must
// look at the link text. 2049 letters are one too many. `%2D` decodes to a hyphen and passes,
// while `%E0%A4` cannot be decoded and leaves no name at all.
for (const [link, expected] of [
  ['qor://Marketplace/add?url=https%3A%2F%2Fgit.example%2Fa%2Fb', { action: 'add', url: 'https://git.example/a/b' }],
  ['qor://marketplace/add?url=owner/name', { action: 'add', url: 'owner/name' }],
  ['qor://marketplace/add?url=~/tools', { action: 'add-refused', reason: 'deep-link-path' }],
  ['qor://marketplace/add?url=C:%5Ctools', { action: 'add-refused', reason: 'deep-link-path' }],
  ['qor://marketplace/add?url=FILE:///etc', { action: 'add-refused', reason: 'deep-link-path' }],
  ['qor://marketplace/add?url=a&url=b', undefined],
  ['qor://marketplace/add?url=a&ref=main', undefined],
  ['qor://marketplace/add?url=a%0Ab', undefined],
  [`qor://marketplace/add?url=${'a'.repeat(2049)}`, undefined],
  ['qor://marketplace/add?url=a#', undefined],
  ['qor://marketplace/remove?url=a', undefined],
  ['https://marketplace/add?url=a', undefined],
  ['qor://install/plugin/my-tool@community', { action: 'install', key: myTool }],
  ['qor://uninstall/plugin/my%2Dtool@community', { action: 'uninstall', key: myTool }],
  ['qor://install/plugin/my--tool@community', undefined],
  ['qor://install/theme/my-tool@community', undefined],
  ['qor://install/plugin/my-tool', undefined],
  ['qor://install/plugin/a%40b@community', undefined],
  ['qor://install/plugin/%E0%A4@community', undefined],
  ['qor://install/plugin/my-tool@community/more', undefined],
  ['qor://install/plugin/my-tool@community?', undefined],
  [`qor://install/plugin/glpat-${'a1'.repeat(12)}@community`, undefined],
] as const) {
  // Cut to 70 letters to keep the overlong address out of the test's title.
  test(`the marketplace link ${link.slice(0, 70)} means ${JSON.stringify(expected)}`, () => {
    assert.deepEqual(parseMarketplaceDeepLink(link), expected);
  });
}

// Other parameters such as `scope` are ignored, but a second `code` refuses the link. In the `..`
// row the URL parser resolves the path to `/`, which leaves an empty plugin id.
for (const [link, expected] of [
  ['qor://Plugin-Sign-In/mail?code=4/0Ab&state=s&scope=x', { pluginId: 'mail', code: '4/0Ab', state: 's' }],
  ['qor://plugin-sign-in/mail?code=a&code=b', undefined],
  ['qor://plugin-sign-in/mail?code=', undefined],
  ['qor://plugin-sign-in/mail/more?code=a', undefined],
  ['qor://plugin-sign-in/..?code=a', undefined],
  ['qor://install/mail?code=a', undefined],
] as const) {
  test(`the sign-in link ${link} means ${JSON.stringify(expected)}`, () => {
    assert.deepEqual(parsePluginAuthCallback(link), expected);
  });
}
