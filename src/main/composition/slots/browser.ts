import type { BrowserTabAuthority } from '../../browser/contracts.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** Absent on hosts without windows. */
    browserTabAuthority?: BrowserTabAuthority;
  }
}

export const browser: CompositionModule = { name: 'browser' };
