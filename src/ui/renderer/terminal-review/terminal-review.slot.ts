import { defineSlots } from '../shell/slot-lists.ts';
import type { WindowServices } from '../shell/window-services.ts';
import { FileReviewPolling } from './file-review-polling.ts';
import { TerminalFileReviews } from './terminal-file-reviews.ts';

function createFileReviews({ mainSurfaces, sideTabSinks, paneLayout }: WindowServices): Partial<WindowServices> {
  const reviews = new TerminalFileReviews();
  const isInSidePanel = (tabId: string) =>
    paneLayout.getSnapshot().groups.some(({ id }) =>
      sideTabSinks
        .get(id)
        ?.snapshot()
        .some((tab) => tab.tabId === tabId),
    );
  const isOpen = (tabId: string) => mainSurfaces.get(tabId) !== undefined || isInSidePanel(tabId);
  return { terminalFileReviews: reviews, fileReviewPolling: new FileReviewPolling({ reviews, isOpen }) };
}

export default defineSlots({ services: [{ key: 'terminal-file-reviews', order: 30, create: createFileReviews }] });
