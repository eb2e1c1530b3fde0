import { matchesShortcut } from '../hooks/shortcut-store.ts';
import { blockingOverlaySelector } from '../kit/test-ids.ts';
import type { QorApi } from '../qor-api.ts';
import { FIRST_BOOT_SCENARIO_ID } from '../../../contract/types/onboarding.ts';

/** The user can see the tour again at any time, except while something else waits for an answer. */
export function followTourKey(tour: Pick<QorApi['tour'], 'start'>, showChat: () => void): () => void {
  const press = (event: KeyboardEvent) => {
    if (event.isComposing || !matchesShortcut('app.startTour', event)) return;
    if (document.querySelector(blockingOverlaySelector)) return;
    event.preventDefault();
    showChat(); // the tour waits for it
    tour.start(FIRST_BOOT_SCENARIO_ID).catch((error: unknown) => console.warn('[qor] the tour did not start:', error));
  };
  window.addEventListener('keydown', press);
  return () => window.removeEventListener('keydown', press);
}
