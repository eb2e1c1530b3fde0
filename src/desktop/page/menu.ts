/*
 * Draws a context menu in an overlay and answers through a promise with the id of the chosen
 * entry. The open panels stand in one array, the menu itself at index 0 and each submenu one
 * deeper, and pointer and keyboard both open and close them by cutting that array at a depth.
 * Every way out goes through finish, which takes the window's listeners away, closes the overlay
 * and resolves.
 */
import type { MenuEntry } from '../link-messages.ts';
import { element, openOverlay } from './overlay.ts';

type Place = Record<'left' | 'right' | 'top' | 'bottom', number>;

const EDGE = 4;

/** Where a panel of this size begins: after the one line, or before the other, and never at the very edge. */
function beside(after: number, before: number, size: number, room: number): number {
  if (after + size <= room - EDGE) return after;
  if (before - size >= EDGE) return before - size;
  return Math.max(EDGE, room - EDGE - size);
}

/** Shows a menu at a place of the page and answers the id of the chosen entry, or nothing. */
export function showMenu(entries: MenuEntry[], x: number, y: number): Promise<number | undefined> {
  const overlay = openOverlay();
  const panels: HTMLElement[] = [];
  // The overlay is zoomed with the document, while places are told in the window's pixels.
  const zoom = Number(getComputedStyle(document.documentElement).zoom) || 1;

  return new Promise((resolve) => {
    const finish = (id?: number) => {
      // The listeners sit on the window and would outlive the menu otherwise.
      removeEventListener('blur', cancel);
      removeEventListener('resize', cancel);
      overlay.close();
      resolve(id);
    };
    // Wrapped, so that the event is not taken for the id of an entry.
    const cancel = () => finish();
    addEventListener('blur', cancel); // a press in a guest or another window reaches us only as this
    addEventListener('resize', cancel);

    const backdrop = element('div');
    backdrop.style.cssText = 'position: fixed; inset: 0';
    backdrop.addEventListener('pointerdown', cancel);
    backdrop.addEventListener('contextmenu', (event) => event.preventDefault());
    overlay.root.append(backdrop);

    /** To the right and below the place where there is room, else on its other side. */
    const openPanel = (items: MenuEntry[], place: Place, depth: number): void => {
      // Cutting at the depth removes the panel that stood there and all those opened from it, so
      // each depth has one panel at most.
      for (const panel of panels.splice(depth)) panel.remove();
      const panel = element('div', { className: 'panel', role: 'menu' });
      panel.append(...items.map((item) => entryRow(item, depth)));
      panel.addEventListener('keydown', (event) => moveBy(event, panel, depth));
      // The panel has to be in the document before it is measured, or its size would be 0.
      overlay.root.append(panel);
      panels.push(panel);
      const { offsetWidth: width, offsetHeight: height } = panel;
      // Across, a submenu begins where its row ends, or ends where the row begins. Downwards, it
      // lines up with the row's top, or else with its bottom.
      panel.style.left = `${beside(place.right, place.left, width, innerWidth / zoom)}px`;
      panel.style.top = `${beside(place.top, place.bottom, height, innerHeight / zoom)}px`;
    };

    const entryRow = (item: MenuEntry, depth: number): HTMLElement => {
      // A separator lacks the class row, so the arrow keys pass over it.
      if (item.type === 'separator') return element('hr');
      const { label = '', sublabel, accelerator, submenu, enabled = true, type, checked } = item;
      const marked = type === 'radio' || type === 'checkbox';
      const row = element(
        'button',
        { className: 'row', disabled: !enabled, role: marked ? `menuitem${type}` : 'menuitem' },
        marked && element('span', { className: 'mark' }, checked ? '✓' : ''),
        element('span', { className: 'label' }, label),
        sublabel !== undefined && element('span', { className: 'quiet' }, sublabel),
        (accelerator || submenu) && element('span', { className: 'side quiet' }, submenu ? '›' : (accelerator ?? '')),
      );
      if (marked) row.ariaChecked = String(Boolean(checked));
      const openSubmenu = () => {
        if (!submenu) return;
        const { left, right, top, bottom } = row.getBoundingClientRect();
        const place = { left: left / zoom, right: right / zoom, top: top / zoom, bottom: bottom / zoom };
        openPanel(submenu, place, depth + 1);
      };
      row.addEventListener('pointerenter', () => {
        // The focus follows the pointer, so the keys go on from the row last touched. A row
        // without a submenu closes the panels deeper than its own.
        row.focus();
        if (submenu) openSubmenu();
        else for (const panel of panels.splice(depth + 1)) panel.remove();
      });
      row.addEventListener('click', () => (submenu ? openSubmenu() : finish(item.id)));
      return row;
    };

    const rowsOf = (panel: HTMLElement) => [...panel.querySelectorAll<HTMLButtonElement>('.row:enabled')];
    const moveBy = (event: KeyboardEvent, panel: HTMLElement, depth: number): void => {
      const rows = rowsOf(panel);
      const at = rows.indexOf(overlay.root.activeElement as HTMLButtonElement);
      // Wraps at both ends: of four rows, going down from 3 gives 4 % 4, the first, and -1 is the
      // last. Without an enabled row nothing happens.
      const focus = (index: number) => rows.at(index % rows.length)?.focus();
      if (event.key === 'ArrowDown') focus(at + 1);
      else if (event.key === 'ArrowUp') focus(at <= 0 ? -1 : at - 1);
      else if (event.key === 'Home') focus(0);
      else if (event.key === 'End') focus(-1);
      else if (event.key === 'Escape' || event.key === 'Tab') finish();
      else if (event.key === 'ArrowRight') {
        // Goes the pointer's way, so a submenu opens if the row has one. Otherwise the deeper
        // panels close and there is none to step into.
        rows[at]?.dispatchEvent(new PointerEvent('pointerenter'));
        const next = panels[depth + 1];
        if (next) rowsOf(next)[0]?.focus();
      } else if (event.key === 'ArrowLeft' && depth > 0) {
        for (const open of panels.splice(depth)) open.remove();
        panels[depth - 1]?.querySelector<HTMLElement>('[aria-expanded=true], .row')?.focus();
      } else return;
      // Other keys have returned by now, so Enter and Space still press the focused row.
      event.preventDefault();
      event.stopPropagation();
    };

    // A point is a place without width or height. At a zoom of 1.25, x = 500 becomes 400.
    openPanel(entries, { left: x / zoom, right: x / zoom, top: y / zoom, bottom: y / zoom }, 0);
    if (panels[0]) rowsOf(panels[0])[0]?.focus();
  });
}
