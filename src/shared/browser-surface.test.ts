/*
 * Checks what the parsers of tab messages accept and refuse. Two tables cover operations for the
 * window and states of its tabs, with one test for each row; a last test covers the tabs bound to
 * conversations. Valid objects are spread and changed in a detail, so that each refused row breaks
 * a rule of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseBrowserTabControlState,
  parseBrowserTabOpRequest,
  parseSessionTabBindingsState,
} from './browser-surface.ts';

/**
 * The empty address is valid; ids, in contrast, must not be empty.
 */
const open = { requestId: 'r', op: 'new', url: '', active: false };
const plain = { requestId: 'r', op: 'wake', tabId: 't' };
const operations: [string, object, boolean][] = [
  ['a new tab', open, true],
  ['a new tab in a place', { ...open, sessionId: 's', ownerSessionId: 's', inTabId: 't' }, true],
  ['a new tab with a name', { ...open, tabId: 't' }, false],
  ['a new tab for nobody', { ...open, sessionId: '' }, false],
  ['a request without its name', { ...open, requestId: '' }, false],
  ['a plain operation', plain, true],
  ['a plain operation with more', { ...plain, url: '' }, false],
  ['an unknown operation', { ...plain, op: 'explode' }, false],
];
for (const [name, value, accepted] of operations) {
  test(`the window ${accepted ? 'is asked for' : 'never hears of'} ${name}`, () => {
    assert.deepEqual(parseBrowserTabOpRequest(value), accepted ? value : null);
  });
}

const actor = { sessionId: 's' };
/**
 * An embedded tab has a rendererTabId and no opener. The popup below is the reverse, and mixing
 * the two is refused.
 */
const tab = {
  ...{ tabId: 'tab-1', rendererTabId: 'browser:1', url: '', title: '', mode: 'human', owner: null, lease: null },
  ...{ generation: 1, kind: 'embedded', openerTabId: null },
};
const popup = { ...tab, tabId: 'tab-2', rendererTabId: null, kind: 'popup', openerTabId: 'tab-1' };
const lease = { id: 'l', actor, lifetime: 'borrowed' };
/**
 * With no owner the lease must be borrowed. An owned lease needs an owner from the same
 * conversation, so the rows change owner and lifetime together or break the pair.
 */
const active = { ...tab, mode: 'agent-active', lease };
const states: [string, object[], boolean][] = [
  ['a tab and its popup', [tab, popup], true],
  ['a borrowed tab', [active], true],
  ['an owned tab', [{ ...active, owner: actor, lease: { ...lease, lifetime: 'owned' } }], true],
  ['one tab twice', [tab, tab], false],
  ['two tabs in one place', [tab, { ...tab, tabId: 'tab-2' }], false],
  ['a tab without a place', [{ ...tab, rendererTabId: null }], false],
  ['a popup that opened itself', [{ ...popup, openerTabId: 'tab-2' }], false],
  ['a lease on a tab that no agent controls', [{ ...active, mode: 'human' }], false],
  ['an owned lease on a tab without an owner', [{ ...active, lease: { ...lease, lifetime: 'owned' } }], false],
  ['a borrowed lease on a tab with an owner', [{ ...active, owner: actor }], false],
  [
    "a lease of somebody else's",
    [{ ...active, owner: { sessionId: 'x' }, lease: { ...lease, lifetime: 'owned' } }],
    false,
  ],
  ['an incomplete tab', [{ ...tab, title: undefined }], false],
];
for (const [name, tabs, accepted] of states) {
  test(`a state of tabs ${accepted ? 'may have' : 'never has'} ${name}`, () => {
    // Revision 0 is the lowest that counts as valid.
    const state = { revision: 0, tabs };
    assert.deepEqual(parseBrowserTabControlState(state), accepted ? state : null);
  });
}

test('a conversation and a tab are named once', () => {
  const binding = { sessionId: 's', browserTabIds: ['a', 'b'], terminalTabIds: [] };
  const parse = (bindings: object[]) =>
    parseSessionTabBindingsState({ revision: 1, bindings, nativeBrowserTabIds: [] });
  // Two conversations may name the same tabs: ids must differ within a list, not between
  // conversations.
  assert.ok(parse([binding, { ...binding, sessionId: 't' }]));
  // The same sessionId twice is refused, even though both entries say the same.
  assert.equal(parse([binding, binding]), null);
  assert.equal(parse([{ ...binding, browserTabIds: ['a', 'a'] }]), null);
});
