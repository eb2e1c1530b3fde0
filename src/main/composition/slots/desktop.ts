import type { DesktopHostServices } from '../host-services.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    // For what needs a window: dialogs, the user's browser, notifications. Absent where none can be shown.
    desktop?: DesktopHostServices;
  }
}

export const desktop: CompositionModule = {
  name: 'desktop',
  boot: ({ host }) => (host.desktop ? { desktop: host.desktop } : undefined),
};
