/*
 * Keeps the page's shortcut settings in module state and answers from them whether a key press
 * matches a shortcut and how its binding reads as text. Both answers work out the accelerator anew
 * on each call, so nothing has to be rebuilt when the settings are replaced. The hook redraws its
 * component through the emitter; plain callers get the answer of the moment.
 */
import { useSyncExternalStore } from 'react';
import { Emitter } from '../../../shared/event.ts';
import {
  DEFAULT_SHORTCUT_SETTINGS,
  effectiveShortcutAccelerator,
  type ShortcutId,
  shortcutPlatform,
  type ShortcutSettings,
} from '../../../shared/shortcuts.ts';
import { acceleratorLabel } from '../../../shared/shortcuts/accelerator.ts';
import { type KeyPress, pressMatches } from '../../../shared/shortcuts/key-press.ts';
import { isDarwinPlatform } from '../qor-api.ts';

// The shortcuts in force in this page. The root feeds it from the settings.
const changed = new Emitter<void>();
let current: ShortcutSettings = DEFAULT_SHORTCUT_SETTINGS;
let capturing = false;

const platform = () => shortcutPlatform(isDarwinPlatform());
const acceleratorOf = (id: ShortcutId) => effectiveShortcutAccelerator(id, current, platform());

export function setShortcutSettings(settings: ShortcutSettings): void {
  // Compared by identity: an object changed in place and handed in again would tell no listener.
  if (settings === current) return;
  current = settings;
  changed.fire();
}

// While a view records a new binding, no shortcut of the window fires.
export function setShortcutCapture(on: boolean): void {
  capturing = on;
}

export function matchesShortcut(id: ShortcutId, press: KeyPress): boolean {
  return !capturing && pressMatches(acceleratorOf(id), press, platform());
}

export function shortcutLabel(id: ShortcutId): string | null {
  const accelerator = acceleratorOf(id);
  return accelerator === null ? null : acceleratorLabel(accelerator, platform());
}

export function useShortcutLabel(id: ShortcutId): string | null {
  // The snapshot is a string or null, so new settings that leave this label alike cause no redraw.
  return useSyncExternalStore(changed.event, () => shortcutLabel(id));
}

export function labelWithShortcut(text: string, id: ShortcutId): string {
  const label = shortcutLabel(id);
  return label === null ? text : `${text}  ${label}`;
}
