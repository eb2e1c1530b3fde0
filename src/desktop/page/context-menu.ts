// What a right click meets. The browser's own menu has entries that only make sense in a browser window, so it never shows.
import type { ContextMenuRequest } from '../link-messages.ts';

const NOT_TYPED = /^(button|submit|reset|checkbox|radio|range|color|file|image)$/;

export const takesText = (node: Element): boolean =>
  (node as HTMLElement).isContentEditable ||
  node instanceof HTMLTextAreaElement ||
  (node instanceof HTMLInputElement && !NOT_TYPED.test(node.type));

export function followContextMenu(tell: (menu: ContextMenuRequest) => void): void {
  addEventListener('contextmenu', (event) => {
    if (event.defaultPrevented || !event.isTrusted) return; // the page shows a menu of its own
    const target = event.composedPath()[0];
    if (!(target instanceof Element)) return;
    event.preventDefault();
    const isEditable = takesText(target);
    tell({
      x: event.clientX,
      y: event.clientY,
      isEditable,
      selectionText: String(getSelection()),
      linkURL: target.closest<HTMLAnchorElement>('a[href]')?.href ?? '',
      srcURL: target instanceof HTMLImageElement || target instanceof HTMLMediaElement ? target.currentSrc : '',
      canCut: document.queryCommandEnabled('cut'),
      canCopy: document.queryCommandEnabled('copy'),
      canPaste: isEditable,
    });
  });
}
