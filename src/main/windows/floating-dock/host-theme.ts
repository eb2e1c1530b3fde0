import { Emitter } from '../../../shared/event.ts';
import { onHostEvent } from '../../host-events/host-events.ts';
import type { ThemePayload } from '../theme-payload.ts';

/** The look that the main window reported last, for whoever opens later than that. */
export interface HostThemeSource {
  readonly currentTheme: ThemePayload | null;
  onThemeChanged(listener: (theme: ThemePayload) => void): () => void;
}

export function followHostTheme(): HostThemeSource {
  const changed = new Emitter<ThemePayload>();
  let current: ThemePayload | null = null;
  onHostEvent('host.theme.changed', (theme) => {
    current = theme;
    changed.fire(theme);
  });
  return {
    get currentTheme() {
      return current;
    },
    onThemeChanged: changed.event,
  };
}
