import { collectSlots, type SlotLists } from './slot-lists.ts';

// The only module that asks the bundler for files: tests and views take their lists from the context instead.
const files = import.meta.glob<Partial<SlotLists>>('../**/*.slot.ts', { eager: true, import: 'default' });

export const foundSlots = collectSlots(Object.values(files));
