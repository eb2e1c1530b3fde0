/*
 * Decides which accelerators may be bound to which shortcuts and applies that to stored settings
 * and to changes. One function, shortcutRefusalReason, holds the rules for a single binding and
 * serves both paths. Loading turns a refusal into a dropped entry with its reason, so one bad
 * entry does not cost the user the rest. A patch turns a refusal into an error, and only after its
 * last entry is the result compared pair by pair for overlaps. Inputs are not changed: both paths
 * return new objects.
 */
import {
  DEFAULT_SHORTCUT_SETTINGS,
  effectiveShortcutAccelerator,
  findShortcut,
  SHORTCUT_DEFINITIONS,
  type ShortcutDefinition,
  shortcutDefault,
  shortcutDefinition,
  type ShortcutId,
  type ShortcutPlatform,
  type ShortcutScope,
  type ShortcutSettings,
} from '../shortcuts.ts';
import {
  acceleratorParts,
  heldKeys,
  isWellFormed,
  parseAccelerator,
  sameKeys,
  sanitizeGlobalAccelerator,
} from './accelerator.ts';

// What a user may bind to what. Stored bindings that break a rule are dropped; a change that breaks one is refused.
export const OS_RESERVED_SHORTCUTS: Readonly<Record<ShortcutPlatform, readonly string[]>> = {
  darwin: [
    'CommandOrControl+H', 'CommandOrControl+Alt+H', 'CommandOrControl+M', 'CommandOrControl+Tab',
    'CommandOrControl+Shift+Tab', 'CommandOrControl+Space', 'Control+Space', 'CommandOrControl+Alt+Space',
    'CommandOrControl+`', 'CommandOrControl+Alt+Esc', 'CommandOrControl+Shift+3', 'CommandOrControl+Shift+4',
    'CommandOrControl+Shift+5', 'Control+Up', 'Control+Down', 'Control+Left', 'Control+Right',
    'CommandOrControl+Control+Q', 'CommandOrControl+Control+F', 'CommandOrControl+Control+Space',
  ], // prettier-ignore
  other: [
    'Alt+F4', 'Alt+Tab', 'Alt+Shift+Tab', 'Alt+Esc', 'Alt+Space', 'Control+Esc', 'Control+Shift+Esc',
    'Control+Alt+Delete',
  ], // prettier-ignore
};

/**
 * The ownerId is set with the reason fixed-key and names the shortcut that holds the keys.
 */
export interface ShortcutRefusal {
  reason: 'unknown-shortcut' | 'read-only' | 'fixed-key' | 'malformed' | 'needs-modifier' | 'os-reserved';
  ownerId?: ShortcutId;
}

export class ShortcutBindingError extends Error {
  override name = 'ShortcutBindingError';
}

/**
 * Finds the read-only shortcut whose default uses these keys. Layered shortcuts do not block
 * others. The window toggle is skipped because its keys come from the settings, not from its
 * default; shortcutRefusalReason checks it separately.
 */
export function fixedKeyOwner(
  accelerator: string,
  platform: ShortcutPlatform,
): ShortcutDefinition<ShortcutId> | undefined {
  return SHORTCUT_DEFINITIONS.find(
    ({ id, readOnly, layeredOn, defaults }) =>
      readOnly && !layeredOn && id !== 'system.toggleWindow' && sameKeys(defaults[platform], accelerator, platform),
  );
}

/**
 * The first broken rule is the one reported, so the order matters. Fixed keys come before the
 * check of the writing, which means that a different spelling of a fixed key is still reported
 * with its owner.
 */
export function shortcutRefusalReason(
  id: unknown,
  accelerator: string,
  platform: ShortcutPlatform,
  settings: ShortcutSettings,
): ShortcutRefusal | undefined {
  const definition = findShortcut(id);
  if (!definition) return { reason: 'unknown-shortcut' };
  if (definition.readOnly) return { reason: 'read-only' };
  const owner = fixedKeyOwner(accelerator, platform);
  if (owner) return { reason: 'fixed-key', ownerId: owner.id };
  const parts = acceleratorParts(accelerator);
  if (!parts || !isWellFormed(accelerator)) return { reason: 'malformed' };
  const { control, meta, alt } = heldKeys(parts, platform);
  // Shift alone is not enough, as Shift+J is how a capital J is typed. Function keys type nothing
  // and may stand alone.
  if (!control && !meta && !alt && !/^F\d+$/i.test(parts.key)) return { reason: 'needs-modifier' };
  // Outside macOS the meta key is left to the system, so any accelerator that holds it is refused
  // without a list.
  if (platform === 'other' && meta) return { reason: 'os-reserved' };
  if (OS_RESERVED_SHORTCUTS[platform].some((reserved) => sameKeys(reserved, accelerator, platform))) {
    return { reason: 'os-reserved' };
  }
  // The toggle can be changed by the user, so its current keys are looked up in the settings that
  // were passed in.
  const toggle = effectiveShortcutAccelerator('system.toggleWindow', settings, platform);
  if (sameKeys(toggle, accelerator, platform)) return { reason: 'fixed-key', ownerId: 'system.toggleWindow' };
  return undefined;
}

/**
 * Arrays need their own test, because typeof calls them objects too.
 */
const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export interface DroppedBinding {
  id: string;
  value: unknown;
  reason: string;
}

export function normalizeStoredShortcutBindings(
  stored: unknown,
  platform: ShortcutPlatform,
): { bindings: Record<string, string>; dropped: DroppedBinding[] } {
  const bindings: Record<string, string> = {};
  const dropped: DroppedBinding[] = [];
  // Nothing stored is the normal first start and reports no drop, unlike a value of the wrong
  // type.
  if (stored === undefined) return { bindings, dropped };
  if (!isPlainObject(stored)) return { bindings, dropped: [{ id: '*', value: stored, reason: 'not-an-object' }] };
  for (const [id, value] of Object.entries(stored)) {
    const reason = storedRefusal(id, value, platform);
    // The cast on the next line holds because storedRefusal gives a reason for every value that is
    // not a string.
    if (reason) dropped.push({ id, value, reason });
    else bindings[id] = value as string;
  }
  return { bindings, dropped };
}

function storedRefusal(id: string, value: unknown, platform: ShortcutPlatform): string | undefined {
  if (!findShortcut(id)) return 'unknown-id';
  if (typeof value !== 'string') return 'malformed';
  // Stored bindings are judged against the default settings, so the user's own window toggle plays
  // no part here.
  const refusal = shortcutRefusalReason(id, value, platform, DEFAULT_SHORTCUT_SETTINGS);
  // A refusal takes precedence over equals-default, which compares the text itself and not the
  // keys.
  return refusal?.reason ?? (value === shortcutDefault(id, platform) ? 'equals-default' : undefined);
}

/**
 * Each field falls back on its own: a bad toggle does not affect the bindings, nor the other way
 * round. The report callback runs at most once, and not at all when nothing was dropped.
 */
export function normalizeShortcutSettings(
  stored: unknown,
  defaults: ShortcutSettings,
  platform: ShortcutPlatform,
  report: (dropped: readonly DroppedBinding[]) => void,
): ShortcutSettings {
  // The bindings are copied so that a later change to the result does not reach the defaults.
  if (!isPlainObject(stored)) return { ...defaults, bindings: { ...defaults.bindings } };
  const { bindings, dropped } = normalizeStoredShortcutBindings(stored.bindings, platform);
  if (dropped.length > 0) report(dropped);
  return {
    bindings,
    toggleWindow:
      stored.toggleWindow === undefined ? defaults.toggleWindow : storedToggle(stored.toggleWindow, platform),
    enabled: typeof stored.enabled === 'boolean' ? stored.enabled : defaults.enabled,
  };
}

/**
 * Null means no toggle, and a missing value never gets here because the caller uses the default
 * for it. The cleaning does not know key names, so the text must also parse: Hyper+Q passes the
 * first step and fails the second.
 */
function storedToggle(value: unknown, platform: ShortcutPlatform): string | null {
  const accelerator = sanitizeGlobalAccelerator(value);
  const usable = accelerator && parseAccelerator(accelerator, platform) && !fixedKeyOwner(accelerator, platform);
  return usable ? accelerator : null;
}

// Key presses of these scopes are seen wherever the focus is.
const EVERYWHERE: ReadonlySet<ShortcutScope> = new Set(['app', 'menu', 'system']);

/**
 * Two different scopes overlap if at least one of them is seen everywhere; two narrow ones may
 * share keys.
 */
export function shortcutScopesOverlap(a: ShortcutScope, b: ShortcutScope): boolean {
  return a === b || EVERYWHERE.has(a) || EVERYWHERE.has(b);
}

export function resolvedShortcutBindings(settings: ShortcutSettings, platform: ShortcutPlatform) {
  return SHORTCUT_DEFINITIONS.map((definition: ShortcutDefinition<ShortcutId>) => ({
    id: definition.id,
    definition,
    accelerator: effectiveShortcutAccelerator(definition.id, settings, platform),
    rebindable: !definition.readOnly,
  }));
}

/**
 * Takes a partial change: null returns a shortcut to its default, text binds it, and ids that are
 * not mentioned keep their binding. The first bad entry throws before anything is returned, so a
 * patch takes effect as a whole or not at all.
 */
export function applyShortcutBindingsPatch(
  current: ShortcutSettings,
  patch: unknown,
  platform: ShortcutPlatform,
): Record<string, string> {
  if (!isPlainObject(patch)) {
    throw new ShortcutBindingError('shortcuts.bindings must map shortcut ids to an accelerator or null.');
  }
  const bindings: Record<string, string> = { ...current.bindings };
  for (const [id, value] of Object.entries(patch)) {
    if (!findShortcut(id)) throw new ShortcutBindingError(`Unknown shortcut id: ${id}`);
    if (value === null) {
      delete bindings[id];
      continue;
    }
    if (typeof value !== 'string') {
      throw new ShortcutBindingError(`shortcuts.bindings.${id} must be an accelerator or null.`);
    }
    const refusal = shortcutRefusalReason(id, value, platform, { ...current, bindings });
    if (refusal) throw new ShortcutBindingError(`shortcuts.bindings.${id} refused (${refusal.reason}): ${value}`);
    // Only differences from the default are kept, so choosing the default again removes the entry.
    if (value === shortcutDefault(id, platform)) delete bindings[id];
    else bindings[id] = value;
  }
  // This has to wait for the end of the loop. Checked entry by entry, a patch that swaps the keys
  // of two shortcuts would fail halfway.
  refuseNewOverlaps(current, { ...current, bindings }, platform);
  return bindings;
}

// Two shortcuts that already shared their keys may go on doing so: an update must not lock the user out of other changes.
function refuseNewOverlaps(before: ShortcutSettings, after: ShortcutSettings, platform: ShortcutPlatform): void {
  const keysOf = (id: string, settings: ShortcutSettings) =>
    parseAccelerator(effectiveShortcutAccelerator(id, settings, platform), platform);
  // Effective keys are compared, not just stored ones, so a new binding can also clash with the
  // default of a shortcut that the patch does not mention.
  const rebindable = resolvedShortcutBindings(after, platform)
    .filter((entry) => entry.rebindable)
    .map(({ id }) => ({ id, scope: shortcutDefinition(id).scope, keys: keysOf(id, after), had: keysOf(id, before) }));
  for (const [index, a] of rebindable.entries()) {
    for (const b of rebindable.slice(index + 1)) {
      const clash = a.keys !== null && a.keys === b.keys && shortcutScopesOverlap(a.scope, b.scope);
      // An old overlap is excused only if both sides had these same keys before. If both were on
      // F9 they may stay, but moving one from F9 to an F8 that is already taken throws.
      if (clash && !(a.had === a.keys && b.had === b.keys))
        throw new ShortcutBindingError('Shortcut bindings overlap.');
    }
  }
}
