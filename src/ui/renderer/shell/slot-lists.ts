/*
 * Merges what features contribute into one sorted list for each slot name and offers the lists
 * through a context. `collectSlots` does the merging, and `useSlots` reads one list by its name.
 */
import { createContext, use } from 'react';
import type { ChatSlots } from '../chat/slots.ts';
import type { ShellSlots } from './slots.ts';

type Slots = ShellSlots & ChatSlots;
export type SlotLists = { readonly [Name in keyof Slots]: readonly Slots[Name][] };

export const noSlots: SlotLists = {
  services: [],
  mainViews: [],
  chatPane: [],
  toolbar: [],
  toolbarStatus: [],
  banners: [],
  footer: [],
  sidebarSections: [],
  overlays: [],
  toolViews: [],
  questionDock: [],
  approvalDock: [],
  composerAbove: [],
  composerMenus: [],
  statusRow: [],
  sidePanel: [],
};

export function defineSlots(slots: Partial<SlotLists>): Partial<SlotLists> {
  return slots;
}

export function collectSlots(contributions: readonly Partial<SlotLists>[]): SlotLists {
  // The names come from `noSlots`, so a slot nobody fills still gets an empty list, and a name
  // missing there would be dropped.
  const names = Object.keys(noSlots) as (keyof SlotLists)[];
  return Object.fromEntries(names.map((name) => [name, collectList(name, contributions)])) as unknown as SlotLists;
}

function collectList(name: keyof SlotLists, contributions: readonly Partial<SlotLists>[]) {
  const list = contributions.flatMap((contribution) => [...(contribution[name] ?? [])]);
  const keys = new Set<string>();
  for (const { key } of list) {
    if (keys.has(key)) throw new Error(`Two slots of '${name}' are called '${key}'.`);
    keys.add(key);
  }
  // Equal orders fall back to the key, with a fixed locale so that the result does not vary by
  // machine. `flatMap` made a new array, so sorting in place leaves the contributions alone.
  return list.sort((a, b) => a.order - b.order || a.key.localeCompare(b.key, 'en'));
}

export const SlotListsContext = createContext<SlotLists>(noSlots);

export function useSlots<Name extends keyof SlotLists>(name: Name): SlotLists[Name] {
  return use(SlotListsContext)[name];
}
