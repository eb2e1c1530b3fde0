/*
 * Checks a page's request for a menu of its own making and turns it into menu items with click
 * handlers. `parseDynamicMenuRequest` settles the place first, then builds the sections through
 * `buildDynamicMenuItems`, which calls `buildItem` for an entry and is called back by it for a
 * submenu. One budget object travels through that recursion and is counted down there, so the
 * sections and their submenus draw on the same 500 items.
 */
import type { MenuItem } from '../../../desktop/dialogs.ts';
import { displaySafeLabel } from '../../../shared/display-safe-text.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { shortcutPlatform } from '../../../shared/shortcuts.ts';
import { acceleratorLabel, acceleratorParts } from '../../../shared/shortcuts/accelerator.ts';
import { type MenuPlace, parseMenuPlace } from './native-context-menu.ts';

// A menu whose items the page makes up: its labels come from titles of conversations and pages, so they are cleaned, and
// no menu is larger than a screen can use.
const MAX_DEPTH = 4;
const MAX_ITEMS = 500;
const MAX_LABEL = 200;

interface DynamicMenu extends MenuPlace {
  readonly items: MenuItem[];
}

/** How many items the whole menu may still get. */
interface ItemBudget {
  left: number;
}

type Choose = (requestId: string, id: string) => void;

export function parseDynamicMenuRequest(value: unknown, choose: Choose): DynamicMenu | undefined {
  if (!isRecord(value) || !Array.isArray(value.sections)) return undefined;
  const place = parseMenuPlace(value);
  if (!place) return undefined;
  // The sections use this up in order. Once nothing is left, later sections come out empty and are
  // filtered out before the separators go in, so no separator stands first, last or twice in a
  // row. Separators themselves are not counted.
  const budget = { left: MAX_ITEMS };
  const sections = value.sections
    .map((section: unknown) =>
      isRecord(section) ? buildDynamicMenuItems(section.items, (id) => choose(place.requestId, id), 1, budget) : [],
    )
    .filter((items) => items.length > 0);
  const items = sections.flatMap((section, index) =>
    index > 0 ? [{ type: 'separator' } as const, ...section] : section,
  );
  return items.length > 0 ? { ...place, items } : undefined;
}

export function buildDynamicMenuItems(
  entries: unknown,
  choose: (id: string) => void,
  depth: number,
  budget: ItemBudget,
): MenuItem[] {
  if (!Array.isArray(entries) || depth > MAX_DEPTH) return [];
  const items: MenuItem[] = [];
  for (const entry of entries as unknown[]) {
    // Children are counted while their parent is being built, before the parent itself. With one
    // left, a parent with one child brings the count to -1, hence `<= 0`.
    if (budget.left <= 0) break;
    const item = isRecord(entry) && buildItem(entry, choose, depth, budget);
    if (!item) continue;
    budget.left--;
    items.push(item);
  }
  return items;
}

function buildItem(
  entry: Record<string, unknown>,
  choose: (id: string) => void,
  depth: number,
  budget: ItemBudget,
): MenuItem | undefined {
  const { id, enabled, checked, submenu, accelerator } = entry;
  const label = displaySafeLabel(entry.label, MAX_LABEL);
  // The id is what the page hears back on a click, so an entry without one is dropped, as is one
  // whose label has nothing left after cleaning.
  if (typeof id !== 'string' || !id || !label) return undefined;
  const sublabel = displaySafeLabel(entry.sublabel, MAX_LABEL);
  const shown = {
    label,
    ...(sublabel && { sublabel }),
    ...(acceleratorParts(accelerator) && {
      accelerator: acceleratorLabel(accelerator as string, shortcutPlatform(process.platform === 'darwin')),
    }),
    enabled: enabled !== false,
  };
  // An empty `submenu` makes a plain item, but one whose entries are all refused drops its parent
  // too, which would otherwise open onto nothing. Level five comes back empty, so a bare chain of
  // five levels vanishes whole.
  if (Array.isArray(submenu) && submenu.length > 0) {
    const inner = buildDynamicMenuItems(submenu, choose, depth + 1, budget);
    return inner.length > 0 ? { ...shown, submenu: inner } : undefined;
  }
  return { ...shown, ...(typeof checked === 'boolean' && { type: 'radio', checked }), click: () => choose(id) };
}
