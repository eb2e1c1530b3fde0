import { createContext, use } from 'react';

// The stores that live as long as the page. The module of a store adds its name here by declaration merging and offers
// the store through the `services` slot; the root makes each of them once.
//
//   declare module '../shell/window-services.ts' { interface WindowServices { tour: TourStore } }
export interface WindowServices {}

export const WindowServicesContext = createContext<Partial<WindowServices>>({});

export function useWindowService<Name extends keyof WindowServices>(name: Name): WindowServices[Name] {
  const service = use(WindowServicesContext)[name];
  if (service === undefined) throw new Error(`useWindowService: '${String(name)}' is not offered by any slot.`);
  return service as WindowServices[Name];
}
