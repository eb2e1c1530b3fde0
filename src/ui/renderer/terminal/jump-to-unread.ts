import { matchesShortcut } from '../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../kit/test-ids.ts';
import type { TerminalTabs } from './terminal-tabs.ts';

/** The key that leads to a terminal which rang while the user looked elsewhere. */
export function followJumpToUnread(tabs: Pick<TerminalTabs, 'getSnapshot'>, open: (tabId: string) => void): void {
  window.addEventListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing || !matchesShortcut('terminal.jumpToUnread', event)) return;
    const [tabId] = tabs.getSnapshot().attention;
    if (tabId === undefined || document.querySelector(blockingOverlaySelector)) return;
    event.preventDefault();
    open(tabId);
  });
}
