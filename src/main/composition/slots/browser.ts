import type { BrowserNativeSurfaces, BrowserTabAuthority } from '../../browser/contracts.ts';
import { startTabAuthority } from '../../browser/tabs/start-tab-authority.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Absent on hosts without windows. */
    browserTabAuthority?: BrowserTabAuthority;
    browserNativeSurfaces?: BrowserNativeSurfaces;
  }
}

export const browser: CompositionModule = {
  name: 'browser',
  boot: (context) => (context.mode === 'desktop' ? { browserTabAuthority: startTabAuthority(context) } : undefined),
  shutdown: { 'browser-tab-bindings': ({ services }) => services?.browserTabAuthority?.flushBindingWrites() },
};
