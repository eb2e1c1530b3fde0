import { useState } from 'react';

// A sign at the start of a word calls up a menu at the caret: "/" for what can be run or named, "@" for what can be
// attached.
export interface TriggerToken {
  /** Where the sign stands. */
  start: number;
  /** The caret. */
  end: number;
  query: string;
}

const SIGNS = { '/': /(?:^|\s)\/([^\s/]*)$/, '@': /(?:^|\s)@(\S*)$/ } as const;

export function triggerTokenAt(text: string, caret: number, sign: keyof typeof SIGNS): TriggerToken | undefined {
  const query = SIGNS[sign].exec(text.slice(0, caret))?.[1];
  return query === undefined ? undefined : { start: caret - query.length - 1, end: caret, query };
}

export interface TriggerMenu<Item> {
  open: boolean;
  items: readonly Item[];
  activeIndex: number;
  setActiveIndex: (index: number) => void;
  move: (delta: number) => void;
  accept: (index?: number) => void;
  /** Until the word changes. */
  close: () => void;
}

export function useTriggerMenu<Item>(
  token: TriggerToken | undefined,
  items: readonly Item[],
  apply: (item: Item, token: TriggerToken) => void,
): TriggerMenu<Item> {
  const identity = token ? `${token.start}:${token.end}:${token.query}` : '';
  const [active, setActive] = useState({ identity, index: 0 });
  const [closed, setClosed] = useState('');
  const activeIndex = active.identity === identity ? Math.min(active.index, Math.max(0, items.length - 1)) : 0;
  const setActiveIndex = (index: number) => setActive({ identity, index });
  return {
    open: token !== undefined && items.length > 0 && closed !== identity,
    items,
    activeIndex,
    setActiveIndex,
    move: (delta) => setActiveIndex(items.length === 0 ? 0 : (activeIndex + delta + items.length) % items.length),
    accept: (index = activeIndex) => {
      const item = items[index];
      if (token && item !== undefined) apply(item, token);
    },
    close: () => setClosed(identity),
  };
}

/** Candidates whose name or explanation holds what was typed, those that begin with it first. */
export function matching<Item>(
  items: readonly Item[],
  query: string,
  textsOf: (item: Item) => readonly (string | undefined)[],
): Item[] {
  const wanted = query.toLowerCase();
  const has = (item: Item) => textsOf(item).some((text) => text?.toLowerCase().includes(wanted));
  const begins = (item: Item) => textsOf(item)[0]?.toLowerCase().replace(/^\//, '').startsWith(wanted) ?? false;
  const found = items.filter(has);
  return [...found.filter(begins), ...found.filter((item) => !begins(item))];
}
