/*
 * Creates the review store and the polling for a window and registers both as services. One
 * factory makes the two, because the polling needs the very store that the views read.
 */
import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { openTerminals } from '../terminal/open-tabs.ts';
import { FileReviewPolling } from './file-review-polling.ts';
import { TerminalFileReviews } from './terminal-file-reviews.ts';

function createFileReviews(services: WindowServices): Partial<WindowServices> {
  const reviews = new TerminalFileReviews();
  // Open tabs are looked up at each call, not once at creation.
  const fileReviewPolling = new FileReviewPolling({ reviews, isOpen: (tabId) => openTerminals(services).has(tabId) });
  return { terminalFileReviews: reviews, fileReviewPolling };
}

export default defineSlots({ services: [{ key: 'terminal-file-reviews', order: 30, create: createFileReviews }] });
