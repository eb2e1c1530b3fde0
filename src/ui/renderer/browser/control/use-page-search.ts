import { type RefObject, useEffect, useEffectEvent } from 'react';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../../kit/test-ids.ts';
import { useWindowService } from '../../shell/window-services.ts';

/** The keys that search elsewhere in the window search the page while the user is in it. */
export function usePageSearch(bar: RefObject<HTMLElement | null>, tabId: string, onSearch: () => void): void {
  const registry = useWindowService('browserTabs')!;
  const isInUse = useEffectEvent(() => {
    const { activeElement } = document;
    const panel = bar.current?.closest('[data-testid="web-panel"]');
    // Pages of agents lie outside of the document's own elements; only one that is shown can have the keyboard.
    const isInPage = activeElement === registry.guest(tabId) || activeElement?.closest('[data-qor-view]');
    return Boolean(isInPage) || panel?.contains(activeElement) === true;
  });
  const search = useEffectEvent(onSearch);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      if (event.isComposing || !matchesShortcut('app.search', event) || !isInUse()) return;
      if (document.querySelector(blockingOverlaySelector)) return;
      event.preventDefault();
      event.stopPropagation();
      search();
    };
    window.addEventListener('keydown', press, { capture: true });
    return () => window.removeEventListener('keydown', press, { capture: true });
  }, []);
}
