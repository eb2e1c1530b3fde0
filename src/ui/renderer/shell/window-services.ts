import { createContext, use } from 'react';
import type { AppSettings } from '../../../shared/app-settings.ts';
import type { QorApi } from '../qor-api.ts';
import type { ServiceSlot } from './slots.ts';

// The stores that live as long as the page. The module of a store adds its name here by declaration merging and offers
// the store through the `services` slot; the root makes each of them once.
//
//   declare module '../shell/window-services.ts' { interface WindowServices { tour: TourStore } }
export interface WindowServices {
  api: QorApi;
  /** The settings that were read before the interface was drawn. */
  startSettings: AppSettings;
}

export const WindowServicesContext = createContext<Partial<WindowServices>>({});

export function useWindowService<Name extends keyof WindowServices>(name: Name): WindowServices[Name] {
  const service = use(WindowServicesContext)[name];
  if (service === undefined) throw new Error(`useWindowService: '${String(name)}' is not offered by any slot.`);
  return service;
}

export function createWindowServices(
  given: Pick<WindowServices, 'api' | 'startSettings'>,
  slots: readonly ServiceSlot[],
): WindowServices {
  const services = { ...given } as WindowServices; // whole once the last slot has added its own
  for (const { create } of slots) Object.assign(services, create(services));
  return services;
}
