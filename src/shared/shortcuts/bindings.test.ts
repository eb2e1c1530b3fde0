/*
 * Checks the rules for binding shortcuts along three paths: a single candidate, bindings read from
 * storage, and a patch made by the user. The first asks for the reason of a refusal, the second
 * expects bad entries to be dropped, and the third expects an error that rejects the whole change.
 * The tests run against the real shortcut definitions, so they also pin some defaults, such as the
 * keys of the command palette.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_SHORTCUT_SETTINGS, shortcutDefault, shortcutDefinition } from '../shortcuts.ts';
import { isWellFormed } from './accelerator.ts';
import {
  applyShortcutBindingsPatch,
  normalizeShortcutSettings,
  normalizeStoredShortcutBindings,
  resolvedShortcutBindings,
  shortcutRefusalReason,
} from './bindings.ts';

const none = DEFAULT_SHORTCUT_SETTINGS;
/**
 * Control+Shift+Space is refused further down because of this toggle, and allowed again once
 * enabled is false.
 */
const toggled = { ...none, toggleWindow: 'CommandOrControl+Shift+Space', enabled: true };

// The rows also fix which rule speaks first. CommandOrControl+C is well formed and has a modifier,
// yet it is reported with the shortcut that owns it. Shift+J needs another modifier where Shift+F5
// does not, and Command+J is reserved on the other platforms but free on macOS.
for (const [id, accelerator, platform, settings, expected] of [
  ['app.removed', 'Control+K', 'other', none, 'unknown-shortcut'],
  ['composer.send', 'Control+K', 'other', none, 'read-only'],
  ['app.search', 'CommandOrControl+C', 'other', none, 'fixed-key chat.stopWithCopyKey'],
  ['app.search', 'ctrl+j', 'other', none, 'malformed'],
  ['app.search', 'Shift+Alt+J', 'other', none, 'malformed'],
  ['app.search', 'Shift+J', 'other', none, 'needs-modifier'],
  ['app.search', 'Shift+F5', 'other', none, undefined],
  ['app.search', 'Command+J', 'other', none, 'os-reserved'],
  ['app.search', 'Command+J', 'darwin', none, undefined],
  ['app.search', 'CommandOrControl+Alt+Delete', 'other', none, 'os-reserved'],
  ['app.search', 'CommandOrControl+H', 'darwin', none, 'os-reserved'],
  ['app.search', 'Control+Shift+Space', 'other', toggled, 'fixed-key system.toggleWindow'],
  ['app.search', 'Control+Shift+Space', 'other', { ...toggled, enabled: false }, undefined],
] as const) {
  test(`binding ${id} to ${accelerator} on ${platform}: ${expected ?? 'allowed'}`, () => {
    const refusal = shortcutRefusalReason(id, accelerator, platform, settings);
    // An allowed binding gives undefined here, since the expression stops before it builds the
    // text.
    assert.equal(refusal && [refusal.reason, refusal.ownerId].filter(Boolean).join(' '), expected);
  });
}

test('the defaults are well formed and do not overlap', () => {
  for (const platform of ['darwin', 'other'] as const) {
    for (const { accelerator } of resolvedShortcutBindings(none, platform)) {
      assert.ok(accelerator === null || isWellFormed(accelerator), String(accelerator));
    }
    // A change anywhere checks every pair; moving one shortcut to free keys must find no other clash.
    assert.deepEqual(applyShortcutBindingsPatch(none, { 'app.search': 'F9' }, platform), { 'app.search': 'F9' });
  }
  assert.equal(shortcutDefault('composer.guide', 'other'), 'CommandOrControl+K');
  // An inherited property name such as toString must not pass for a shortcut id.
  assert.throws(() => shortcutDefinition('toString'), /^Error: Unknown shortcut id: toString$/);
});

test('stored bindings that no longer hold are dropped with their reason', () => {
  // One entry is good and each of the others breaks a different rule. The last is valid in itself,
  // but it repeats the default and so has no reason to be stored.
  const stored = {
    'app.search': 'Control+J',
    'app.gone': 'Control+K',
    'app.viewBack': 5,
    'composer.send': 'Control+L',
    'app.commandPalette': 'CommandOrControl+K',
  };
  const { bindings, dropped } = normalizeStoredShortcutBindings(stored, 'other');
  assert.deepEqual(bindings, { 'app.search': 'Control+J' });
  assert.deepEqual(
    dropped.map(({ id, reason }) => `${id} ${reason}`),
    ['app.gone unknown-id', 'app.viewBack malformed', 'composer.send read-only', 'app.commandPalette equals-default'],
  );
  // The star stands in for an id, because the stored value as a whole is at fault.
  assert.deepEqual(normalizeStoredShortcutBindings([], 'other').dropped, [
    { id: '*', value: [], reason: 'not-an-object' },
  ]);
});

test('a stored toggle that would take a fixed key is none', () => {
  // The report callback fails the test if it is called: with no bindings in the stored value there
  // is nothing to drop.
  const normalize = (toggleWindow: unknown) =>
    normalizeShortcutSettings({ toggleWindow, enabled: true }, none, 'other', () => assert.fail()).toggleWindow;
  assert.equal(normalize(' Alt+Shift+Q '), 'Alt+Shift+Q');
  // Control+C belongs to a fixed shortcut, Hyper+Q has the right shape but names an unknown part,
  // and the last two are not text.
  for (const refused of ['Control+C', 'Hyper+Q', null, 5]) assert.equal(normalize(refused), null);
  assert.deepEqual(
    normalizeShortcutSettings('x', toggled, 'other', () => assert.fail()),
    toggled,
  );
});

test('a patch binds, unbinds and refuses as a whole', () => {
  const patch = (value: unknown, bindings = {}) => applyShortcutBindingsPatch({ ...none, bindings }, value, 'other');
  // Binding a shortcut to its default and binding it to null both remove the stored entry, so the
  // result is empty.
  assert.deepEqual(patch({ 'app.search': 'CommandOrControl+F' }, { 'app.search': 'F9' }), {});
  assert.deepEqual(patch({ 'app.search': null }, { 'app.search': 'F9' }), {});
  // The search takes the palette's default keys while the palette moves to F8 in the same patch.
  // This passes because overlaps are judged on the final state.
  assert.deepEqual(patch({ 'app.search': 'CommandOrControl+K', 'app.commandPalette': 'F8' }), {
    'app.search': 'CommandOrControl+K',
    'app.commandPalette': 'F8',
  });
  // Each row stops at a different check, from the shape of the patch down to the overlap between
  // two shortcuts.
  for (const [value, message] of [
    [[], 'shortcuts.bindings must map shortcut ids to an accelerator or null.'],
    [{ nothing: 'F9' }, 'Unknown shortcut id: nothing'],
    [{ 'app.search': 5 }, 'shortcuts.bindings.app.search must be an accelerator or null.'],
    [{ 'app.search': 'K' }, 'shortcuts.bindings.app.search refused (needs-modifier): K'],
    [{ 'app.search': 'CommandOrControl+K' }, 'Shortcut bindings overlap.'],
    [{ 'composer.sendNow': 'Control+K' }, 'Shortcut bindings overlap.'], // the palette's keys reach the composer too
  ] as const) {
    assert.throws(() => patch(value), { name: 'ShortcutBindingError', message });
  }
});

test('an overlap that was there before does not block other changes', () => {
  // Both shortcuts hold F9 before and after the patch, so the pair is not a new overlap and F7 can
  // be bound.
  const bindings = { 'app.search': 'F9', 'app.commandPalette': 'F9' };
  assert.deepEqual(applyShortcutBindingsPatch({ ...none, bindings }, { 'app.viewBack': 'F7' }, 'other'), {
    ...bindings,
    'app.viewBack': 'F7',
  });
});
