import type { ComponentType, ReactNode } from 'react';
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
  /** The tab id of the terminal, page or folder that is shown. */
  surface?: string;
}

// A view of the main area. `key` is the view key, or its first segment for keys that carry an id ("plugin:mail"). The
// chat itself is no such view: see `chatPane`.
export interface MainViewSlot extends ViewSlot<MainViewProps> {
  titleKey: string;
  icon: IconName;
  /** The view draws its own `PaneFrame`, with a title and actions that only it knows. */
  ownFrame?: boolean;
}

// What the chat of a pane hands back to the frame around it.
export interface ChatPaneParts {
  /** The conversation's title. Without one the frame says "New chat". */
  title?: string | undefined;
  titleAccessory?: ReactNode;
  /** Buttons of the header, before those of the pane. */
  actions?: ReactNode;
  /** What stands at the end of the header. */
  trailing?: ReactNode;
  content: ReactNode;
  /** Called after the pane has changed its size or is shown again, so that the text stays where the user reads. */
  settle?: () => void;
  currentSessionId: string;
}

export interface MessageReveal {
  sessionId: string;
  messageId: string;
  /** New for each request, also for the same message. */
  token: number;
}

// A pane keeps its chat as long as it stands, also while it shows something else or is hidden.
export interface ChatPaneProps {
  chatGroupId: string;
  panelOpen: boolean;
  onSidePanelOpenChange: (open: boolean) => void;
  thumbnailOpen: boolean;
  onThumbnailOpenChange: (open: boolean) => void;
  focused: boolean;
  /** The chat is not on screen. */
  hidden: boolean;
  /** The whole pane is not on screen. */
  paneHidden: boolean;
  revealMessage: MessageReveal | undefined;
  onMessageRevealHandled: (token: number) => void;
  children: (parts: ChatPaneParts) => ReactNode;
}

// The sidebar lies beside the panes, over them where there is no room, or folded to a rail.
export interface SidebarSectionProps {
  collapsed: boolean;
  overlay: boolean;
  onToggle: () => void;
  /** Folds a sidebar that lies over the panes, once the user chose something in it. */
  onDone: () => void;
}

// A store of the page. A later one may read those of a lower order.
export interface ServiceSlot extends Slot {
  create: (services: WindowServices) => Partial<WindowServices>;
}

export interface ShellSlots {
  services: ServiceSlot;
  mainViews: MainViewSlot;
  /** One: the chat of a pane. */
  chatPane: ViewSlot<ChatPaneProps>;
  /** One: what fills the title band. */
  toolbar: ViewSlot;
  /** Controls at the end of the toolbar. In a narrow window they are rows of its menu, see `OverflowMenuContext`. */
  toolbarStatus: ViewSlot;
  /** What lies over the panes until its cause has gone. */
  banners: ViewSlot;
  footer: ViewSlot;
  sidebarSections: ViewSlot<SidebarSectionProps>;
  overlays: ViewSlot;
}
