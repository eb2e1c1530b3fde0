/*
 * Creates the observation history and the preview stream, and connects both to the bridge found on
 * globalThis. Incoming messages go to the accept method of each, while the history answers through
 * acknowledgeObservation and the stream asks through requestObservationPreview. The pagehide event
 * disposes both. The card overlay is registered beside them and loaded lazily.
 */
import { lazy } from 'react';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import type { BrowserObservationPreviewMessage } from '../../../../shared/browser-observation.ts';
import { defineSlots } from '../../shell/slot-lists.ts';
import { BrowserObservationHistory } from './browser-observation-history.ts';
import { ObservationPreviewStream } from './observation-preview-stream.ts';

/**
 * Adds the two services to the shared interface, so useWindowService knows their types. The names
 * must match the keys of the object that create returns.
 */
declare module '../../shell/window-services.ts' {
  interface WindowServices {
    browserObservations: BrowserObservationHistory;
    browserPreviews: ObservationPreviewStream;
  }
}

const page = globalThis as unknown as { qor: QorNamespace };

export default defineSlots({
  services: [
    {
      key: 'browser-observation',
      order: 5,
      create() {
        const { preview } = page.qor;
        const browserObservations = new BrowserObservationHistory(preview.acknowledgeObservation);
        const browserPreviews = new ObservationPreviewStream(preview.requestObservationPreview);
        preview.onAgentObservation(browserObservations.accept);
        preview.onObservationPreview((message) => browserPreviews.accept(message as BrowserObservationPreviewMessage));
        // Otherwise the main process would go on picturing pages for a window that has gone.
        window.addEventListener('pagehide', () => {
          browserPreviews.dispose();
          browserObservations.dispose();
        });
        return { browserObservations, browserPreviews };
      },
    },
  ],
  overlays: [{ key: 'agent-browser-cards', order: 20, view: lazy(() => import('./pip-cards.tsx')) }],
});
