import type { ComponentType } from 'react';
import type { IconName } from '../kit/icon.tsx';
import type { WindowServices } from './window-services.ts';

// The places of the window that features fill without touching the root. A feature adds one file `NAME.slot.ts`:
//
//   export default defineSlots({ overlays: [{ key: 'tour', order: 70, view: lazy(() => import('./tour.tsx')) }] });
//
// Within a list the lower order comes first; a key is unique in its list.
export interface Slot {
  key: string;
  order: number;
}

export interface ViewSlot<Props = object> extends Slot {
  view: ComponentType<Props>;
}

export interface MainViewProps {
  viewKey: string;
  paneId: string;
  focused: boolean;
}

// A view of the main area. `key` is the view key, or its first segment for keys that carry an id ("plugin:mail").
export interface MainViewSlot extends ViewSlot<MainViewProps> {
  titleKey: string;
  icon: IconName;
}

// A store of the page. A later one may read those of a lower order.
export interface ServiceSlot extends Slot {
  create: (services: WindowServices) => Partial<WindowServices>;
}

export interface ShellSlots {
  services: ServiceSlot;
  mainViews: MainViewSlot;
  toolbarStatus: ViewSlot;
  sidebarSections: ViewSlot<{ collapsed: boolean }>;
  overlays: ViewSlot;
}
