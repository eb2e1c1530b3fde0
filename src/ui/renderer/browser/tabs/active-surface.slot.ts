/*
 * Starts the watcher that reports to the main process which page or terminal is in view; a failed
 * report is only logged.
 */
import { defineSlots } from '../../shell/slot-lists.ts';
import { ActiveSurface } from './active-surface.ts';

export default defineSlots({
  services: [
    {
      key: 'active-surface',
      order: 40,
      create(services) {
        const tell = (shown: Parameters<typeof services.api.setActiveSurface>[0]) => {
          services.api.setActiveSurface(shown).catch((error: unknown) => {
            console.warn('[qor] agents do not know which page or terminal is in view:', error);
          });
        };
        // Creating it is enough: the constructor subscribes and reports the first state at once,
        // so no service is handed out.
        new ActiveSurface(services, tell);
        return {};
      },
    },
  ],
});
