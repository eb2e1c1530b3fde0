/*
 * Registers the store for the open state of the search, and the lazily loaded dialog that reads
 * it.
 */
import { lazy } from 'react';
import { defineSlots } from '../shell/slot-lists.ts';
import { SearchWindow } from './search-window.ts';

export default defineSlots({
  services: [{ key: 'unified-search', order: 30, create: () => ({ unifiedSearch: new SearchWindow() }) }],
  overlays: [{ key: 'unified-search', order: 45, view: lazy(() => import('./unified-search-panel.tsx')) }],
});
