/*
 * Two hooks open context menus and dynamic menus through the optional `qor.ui` bridge and run the
 * handler of the chosen command or item. Each use of a hook keeps one `PendingMenu`, which is
 * filled before the request is sent and gives up its id on a choice or a refusal. The handlers
 * themselves stay in the page; what crosses the bridge is ids, item data and a position.
 */
import { type MouseEvent, useCallback, useEffect, useState } from 'react';
import type { IpcResult } from '../../../contract/ipc-result.ts';
import type { DynamicMenuItem, DynamicMenuRequest, NativeContextMenuRequest } from '../../../contract/types/ui.ts';

// Menus that the desktop draws. The page asks for one and hears of the choice later, by the id of its request; only the
// latest request of a view counts.
interface MenuBridge {
  /**
   * The members are optional: without a method to show a menu the hooks answer false instead of
   * throwing.
   */
  showNativeContextMenu?(request: NativeContextMenuRequest): Promise<IpcResult>;
  onNativeContextMenuAction?(handler: (action: { requestId: string; command: string }) => void): () => void;
  showDynamicMenu?(request: DynamicMenuRequest): Promise<IpcResult>;
  onDynamicMenuAction?(handler: (action: { requestId: string; id: string }) => void): () => void;
}

const menuBridge = (): MenuBridge | undefined => (globalThis as { qor?: { ui?: MenuBridge } }).qor?.ui;

type Choose = (requestId: string, choice: string) => void;

/**
 * An undefined id means that no menu is awaited.
 */
class PendingMenu {
  #id: string | undefined;
  #actions: ReadonlyMap<string, () => void> = new Map();

  expect(id: string, actions: ReadonlyMap<string, () => void>): void {
    this.#id = id;
    this.#actions = actions;
  }

  forget(id: string): void {
    // A late refusal of an older request must not cancel the newer one, hence the comparison.
    if (this.#id === id) this.#id = undefined;
  }

  /**
   * An arrow field keeps its `this` when it is handed to `subscribe` as a bare function.
   */
  choose: Choose = (id, choice) => {
    if (this.#id !== id) return;
    // Cleared before the action runs, so a repeated choice does nothing and an action that opens
    // another menu does not lose the new id.
    this.#id = undefined;
    this.#actions.get(choice)?.();
  };
}

/**
 * `subscribe` must stay the same function between renders, or the effect would subscribe anew;
 * both callers pass one from module level.
 */
function usePendingMenu(subscribe: (choose: Choose) => (() => void) | undefined): PendingMenu {
  const [pending] = useState(() => new PendingMenu());
  useEffect(() => subscribe(pending.choose), [subscribe, pending]);
  return pending;
}

const onContextAction = (choose: Choose) =>
  menuBridge()?.onNativeContextMenuAction?.(({ requestId, command }) => choose(requestId, command));

export type ContextMenuHandlers = Readonly<Record<string, () => void>>;

export function useNativeContextMenu() {
  const pending = usePendingMenu(onContextAction);
  return useCallback(
    (event: MouseEvent, kind: string, handlers: ContextMenuHandlers): boolean => {
      if (selectionTouches(event.currentTarget)) {
        event.stopPropagation(); // the selected text keeps its own menu
        return false;
      }
      const bridge = menuBridge();
      const commands = Object.keys(handlers);
      // The event is left untouched here, so the ordinary menu can still open.
      if (!bridge?.showNativeContextMenu || commands.length === 0) return false;
      event.stopPropagation();
      event.preventDefault();

      const box = event.currentTarget.getBoundingClientRect(); // opened from the keyboard, the event has no position
      const id = requestId();
      // Registered before the request goes out, so that no choice can arrive unexpected.
      pending.expect(id, new Map(Object.entries(handlers)));
      bridge
        .showNativeContextMenu({
          requestId: id,
          kind,
          commands,
          x: Math.round(event.clientX || box.left),
          y: Math.round(event.clientY || box.top),
        })
        .then(
          ({ ok }) => {
            if (!ok) pending.forget(id);
          },
          () => pending.forget(id),
        );
      // True means that a menu was asked for, not that it was shown: a refusal comes later and
      // just drops the pending id.
      return true;
    },
    [pending],
  );
}

/**
 * A mere caret or a selection of blanks does not count as selected text.
 */
function selectionTouches(element: Element): boolean {
  const selection = globalThis.getSelection?.();
  if (!selection || selection.isCollapsed || !selection.toString().trim()) return false;
  return Array.from({ length: selection.rangeCount }, (_, index) => index).some((index) => {
    try {
      return selection.getRangeAt(index).intersectsNode(element);
    } catch {
      return false; // the range's text left the page
    }
  });
}

function requestId(): string {
  return globalThis.crypto?.randomUUID?.() ?? `native-context-${Date.now()}-${Math.random().toString(36).slice(2)}`;
}

export interface DynamicMenuEntry extends Omit<DynamicMenuItem, 'submenu'> {
  onSelect?: () => void;
  submenu?: DynamicMenuEntry[];
}

const onDynamicAction = (choose: Choose) =>
  menuBridge()?.onDynamicMenuAction?.(({ requestId: id, id: item }) => choose(id, item));

export function useDynamicMenu() {
  const pending = usePendingMenu(onDynamicAction);
  return useCallback(
    async (point: { x: number; y: number }, sections: readonly { items: DynamicMenuEntry[] }[]): Promise<boolean> => {
      const bridge = menuBridge();
      if (!bridge?.showDynamicMenu) return false;
      const actions = new Map<string, () => void>();
      // Splits an entry in two: `onSelect` goes into `actions`, the rest into the request, and
      // submenus are treated likewise. Ids must be unique across the whole menu, because a later
      // item with the same id replaces the earlier action.
      const toItem = ({ onSelect, submenu, ...item }: DynamicMenuEntry): DynamicMenuItem => {
        if (onSelect && item.id) actions.set(item.id, onSelect);
        return submenu ? { ...item, submenu: submenu.map(toItem) } : item;
      };
      const request = sections.map(({ items }) => ({ items: items.map(toItem) }));
      const id = crypto.randomUUID();
      pending.expect(id, actions);
      const { ok } = await bridge.showDynamicMenu({
        requestId: id,
        x: Math.round(point.x),
        y: Math.round(point.y),
        sections: request,
      });
      if (!ok) pending.forget(id);
      return ok;
    },
    [pending],
  );
}
